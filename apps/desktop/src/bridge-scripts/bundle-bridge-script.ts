import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { build } from 'vite'
import { type BridgeScript, bridgeScriptPath } from './bridge-script-path.ts'

/**
 * A sandboxed window runs no modules, and its script can `require` nothing of ours. So everything that the script imports is
 * put into it. It is a classic script that takes two things of its window: `require`, for `electron` alone, and `process`.
 */
export async function bundleBridgeScript(name: BridgeScript): Promise<string> {
  const result = await build({
    root: import.meta.dirname,
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: {
      write: false,
      minify: false,
      lib: { entry: join(import.meta.dirname, `${name}.ts`), formats: ['cjs'] },
      rolldownOptions: { external: ['electron'] },
    },
  })
  const [bundle] = [result].flat()
  if (!bundle || !('output' in bundle)) throw new Error('Vite watches instead of building')
  return bundle.output[0].code
}

/** Builds both scripts where the windows look for them. */
export async function writeBridgeScripts(): Promise<void> {
  for (const name of ['vault-bridge', 'unlock-bridge'] as const) {
    const path = bridgeScriptPath(name)
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, await bundleBridgeScript(name))
  }
}
