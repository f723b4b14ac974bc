import { join } from 'node:path'

/** The scripts through which the pages of the two windows reach the main process. */
export type BridgeScript = 'vault-bridge' | 'unlock-bridge'

/** Where the built script lies, for a window's `preload`. */
export function bridgeScriptPath(name: BridgeScript): string {
  return join(import.meta.dirname, '../../dist', `${name}.cjs`)
}
