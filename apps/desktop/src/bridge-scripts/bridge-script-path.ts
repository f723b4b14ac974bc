import { join } from 'node:path'

/**
 * The scripts that the app puts into pages: those through which the pages of its two windows reach the main process, and the
 * one that works the pages of websites for agents.
 */
export type BridgeScript = 'vault-bridge' | 'unlock-bridge' | 'in-page-controller'

/** Where the built script lies. A window takes that for its `preload`. */
export function bridgeScriptPath(name: BridgeScript): string {
  return join(import.meta.dirname, '../../dist', `${name}.cjs`)
}
