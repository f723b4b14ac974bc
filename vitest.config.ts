import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { findChromium } from './scripts/chromium.js'

/** The one way to wait in tests is `expect.poll`. It gives up after a second by default, and a busy machine needs longer. */
const PATIENT = { poll: { timeout: 60_000 } }

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          include: ['{apps,packages,bench,scripts}/**/*.test.ts'],
          setupFiles: './vitest.setup.ts',
          // For a whole test. What it waits for has less time: see `PATIENT`, and `once` in vitest.setup.ts.
          testTimeout: 300_000,
          hookTimeout: 120_000,
          expect: PATIENT,
        },
      },
      {
        optimizeDeps: {
          // Found late, one of them would make the page reload in the middle of a test.
          include: [
            'argon2id/lib/setup.js',
            '@noble/ciphers/aes.js',
            '@noble/hashes/argon2.js',
            '@noble/hashes/sha2.js',
            '@noble/hashes/utils.js',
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
          testTimeout: 300_000,
          expect: PATIENT,
          // One kind after the other: they would slow each other down until their waits run out.
          sequence: { groupOrder: 1 },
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
          setupFiles: './vitest.setup.ts',
          testTimeout: 300_000,
          expect: PATIENT,
          hookTimeout: 120_000,
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
