import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { build } from 'vite'
import { CHECKSUM_FILE, CONNECTOR_FILE, checksumLine } from './release-files.ts'

/** Builds the connector with everything that it imports into one file, which runs alone, and its checksum beside it. */
export async function buildConnector(folder: string): Promise<void> {
  await build({
    root: join(import.meta.dirname, '..'),
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    ssr: { noExternal: true },
    build: {
      ssr: 'connect-main.ts',
      outDir: folder,
      emptyOutDir: false,
      target: 'node24',
      rolldownOptions: { output: { entryFileNames: CONNECTOR_FILE, codeSplitting: false } },
    },
  })
  await writeFile(join(folder, CHECKSUM_FILE), checksumLine(await readFile(join(folder, CONNECTOR_FILE))))
}
