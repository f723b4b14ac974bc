import { defineConfig } from 'vite'

/** Builds one file that needs nothing else, since that file alone is copied to an agent's machine. */
export default defineConfig({
  ssr: { noExternal: true },
  build: {
    ssr: 'src/tavra-agent.ts',
    target: 'node20',
    rolldownOptions: {
      // Without a package.json beside it, Node takes a file for a module by this ending.
      output: { entryFileNames: '[name].mjs', codeSplitting: false },
    },
  },
})
