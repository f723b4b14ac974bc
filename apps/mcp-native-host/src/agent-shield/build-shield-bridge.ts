/**
 * Builds the programs that the signed host of Agent Shield starts, each into one file that runs where there are no packages.
 *
 * The host runs only files whose digests stand in `release.json`. Whatever else stands there stays.
 */
import { createHash } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { build } from 'vite'

const PROGRAMS = ['isolated-owner-worker', 'shield-mcp-agent', 'shield-compat-shutdown']

export async function buildShieldBridge(payload: string): Promise<void> {
  const bridge = join(payload, 'bridge')
  const bridgeBundleSha256: Record<string, string> = {}
  for (const program of PROGRAMS) {
    const file = `${program}.mjs`
    await buildProgram(program, bridge, file)
    const content = await readFile(join(bridge, file))
    bridgeBundleSha256[file] = createHash('sha256').update(content).digest('hex')
  }
  const releaseFile = join(payload, 'release.json')
  const release = { ...(await readRelease(releaseFile)), bridgeBundleSha256 }
  await writeFile(releaseFile, `${JSON.stringify(release, null, 2)}\n`)
}

async function buildProgram(program: string, folder: string, file: string) {
  await build({
    root: join(import.meta.dirname, '../../bin'),
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    ssr: { noExternal: true },
    build: {
      ssr: `${program}.ts`,
      outDir: folder,
      emptyOutDir: false,
      target: 'node24',
      rolldownOptions: { output: { entryFileNames: file, codeSplitting: false } },
    },
  })
}

async function readRelease(file: string): Promise<object> {
  const text = await readFile(file, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return '{}'
    throw error
  })
  const release: unknown = JSON.parse(text)
  if (!isPlainObject(release)) throw new Error(`${file} holds no JSON object`)
  return release
}
