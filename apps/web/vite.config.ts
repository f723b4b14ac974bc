import { randomBytes } from 'node:crypto'
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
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

/**
 * Gives every script and style a name that no earlier build had.
 *
 * Browsers keep such files for a year. While somebody else has the server, they can put a changed script into that
 * cache under each name of the time. No page of a later build asks for one of those names. A new query in place of a
 * new name wouldn't do: an answer may tell the browser to ignore queries.
 */
function newNames(): Plugin {
  const build = randomBytes(8).toString('hex')
  const names = `assets/[name]-${build}`
  return {
    name: 'new-names',
    apply: 'build',
    config: () => ({
      build: {
        rolldownOptions: {
          output: {
            entryFileNames: `${names}.js`,
            chunkFileNames: `${names}.js`,
            assetFileNames: `${names}[extname]`,
          },
        },
      },
    }),
    // The bundler copies the files of public/ as they are. These two are loaded by pages, and kept like the others.
    writeBundle({ dir = '' }) {
      const pages = readdirSync(dir).filter((name) => name.endsWith('.html'))
      for (const name of ['boot-prefs.js', 'pages.css']) {
        const newName = `assets/${name.replace('.', `-${build}.`)}`
        renameSync(join(dir, name), join(dir, newName))
        for (const page of pages.map((file) => join(dir, file))) {
          writeFileSync(page, readFileSync(page, 'utf8').replaceAll(name, newName))
        }
      }
    },
  }
}

export default defineConfig(() => ({
  plugins: [react(), contentSecurityPolicy, newNames()],
  define: { 'import.meta.env.VITE_APP_VERSION': JSON.stringify(webVault.version) },
  build: {
    target: 'baseline-widely-available',
    // The policy takes scripts, styles and fonts only from files of the site, never from data: addresses.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
  },
}))
