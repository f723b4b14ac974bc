import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  plugins: [react()],
  build: {
    target: 'baseline-widely-available',
    // The page's policy takes scripts, styles and fonts only from files of the site, never from data: addresses.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
  },
})
