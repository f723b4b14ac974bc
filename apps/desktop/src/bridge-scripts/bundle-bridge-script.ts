import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { build } from 'vite'
import { type BridgeScript, bridgeScriptPath } from './bridge-script-path.ts'

const SOURCES: Record<BridgeScript, string> = {
  'vault-bridge': 'vault-bridge.ts',
  'unlock-bridge': 'unlock-bridge.ts',
  'in-page-controller': '../agent-browser/page/in-page/in-page-controller.ts',
}

/**
 * A sandboxed window runs no modules, and its script can `require` nothing of ours. So everything that the script imports is
 * put into it. It is a classic script that takes two things of its window: `require`, for `electron` alone, and `process`.
 * What it exports, it puts into `exports`.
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
      lib: { entry: join(import.meta.dirname, SOURCES[name]), formats: ['cjs'] },
      rolldownOptions: { external: ['electron'] },
    },
  })
  const [bundle] = [result].flat()
  if (!bundle || !('output' in bundle)) throw new Error('Vite watches instead of building')
  return bundle.output[0].code
}

/** Builds all scripts where the app looks for them. */
export async function writeBridgeScripts(): Promise<void> {
  for (const name of Object.keys(SOURCES) as BridgeScript[]) {
    const path = bridgeScriptPath(name)
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, await bundleBridgeScript(name))
  }
}
