import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { findChromium } from './scripts/chromium.js'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          include: ['{apps,packages,bench}/**/*.test.ts'],
        },
      },
      {
        optimizeDeps: {
          // Found late, one of them would make the page reload in the middle of a test.
          include: [
            'argon2id/lib/setup.js',
            '@noble/ciphers/aes.js',
            '@noble/hashes/argon2.js',
            '@zxcvbn-ts/core',
            '@zxcvbn-ts/language-common',
            '@hpke/core',
            'simple-icons',
            'tldts',
          ],
        },
        test: {
          name: 'browser',
          include: ['{apps,packages}/**/*.test.tsx'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findChromium() } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['journeys/**/*.test.ts'],
          globalSetup: './journeys/support/built-site.ts',
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
})
