import { createDeletionRecordPruner } from './accounts/deletion/deletion-record-pruner.ts'
import { createOrvaneTavraServer } from './server.ts'
import { authFromEnv } from './settings/auth.ts'
import type { Environment } from './settings/environment.ts'
import { localStore } from './settings/local-store.ts'
import { serverSettingsFromEnv } from './settings/server-settings.ts'

/**
 * Opens everything of a vault server but its listener, so that a wrong setting never leaves half a server running.
 * Whoever listens also stops the workers.
 */
export async function openVaultServer(env: Environment) {
  const { port, bindAddress, webOrigin, allowInsecureTestKdf } = serverSettingsFromEnv(env)
  const auth = await authFromEnv(env)
  const store = localStore(env)
  const pruner = createDeletionRecordPruner({ db: store.db }).start()
  const server = createOrvaneTavraServer(store, { auth, webOrigin, allowInsecureTestKdf })
  return { server, workers: [pruner], auth, port, bindAddress }
}
