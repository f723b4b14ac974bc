import { webVaultCsp } from '@orvane-tavra/web-core'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import webVault from './package.json' with { type: 'json' }

/** The built page calls its API on its own origin. The development page needs inline styles and goes without a policy. */
const contentSecurityPolicy: Plugin = {
  name: 'content-security-policy',
  apply: 'build',
  transformIndexHtml: () => [
    {
      tag: 'meta',
      attrs: { 'http-equiv': 'Content-Security-Policy', content: webVaultCsp({ apiOrigin: null }) },
      injectTo: 'head-prepend',
    },
  ],
}

export default defineConfig({
  plugins: [react(), contentSecurityPolicy],
  define: { 'import.meta.env.VITE_APP_VERSION': JSON.stringify(webVault.version) },
  build: {
    target: 'baseline-widely-available',
    // The policy takes scripts, styles and fonts only from files of the site, never from data: addresses.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
  },
})
