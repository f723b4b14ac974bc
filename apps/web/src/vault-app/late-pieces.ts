/**
 * The pieces of the app that aren't in the page from the start. The page fetches them before they are needed: a server
 * that is started again has only the pieces of its newer build.
 */
import { loadAgentsPanel, loadApprovals, loadConsent } from './agents/load-agent-pages.ts'
import { loadEntryFlows } from './entry/load-entry-flows.ts'
import { loadOpenVault } from './open-vault/load-open-vault.ts'

const PIECES = {
  unlock: [
    async () => (await loadEntryFlows()).loadVaultCoreWasm(),
    loadOpenVault,
    () => import('./entry/complete-account.ts'),
  ],
  // The open vault loads the estimator of password strength by itself.
  openVault: [loadAgentsPanel, loadApprovals, loadConsent, () => import('qr'), () => import('qr/decode.js')],
}

/** Waits until the page has nothing else to do. A piece that can't be fetched is fetched again when it is needed. */
export async function fetchLatePieces(place: keyof typeof PIECES): Promise<void> {
  await new Promise<void>((resolve) => {
    // Not every browser has `requestIdleCallback`.
    const whenIdle = globalThis.requestIdleCallback ?? setTimeout
    whenIdle(() => resolve())
  })
  await Promise.allSettled(PIECES[place].map((fetchPiece) => fetchPiece()))
}
