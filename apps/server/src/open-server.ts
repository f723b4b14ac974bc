import { createDeletionRecordPruner } from './accounts/deletion/deletion-record-pruner.ts'
import { openBackchannel } from './accounts-site/back-channel/server.ts'
import { createOrvaneTavraServer } from './server.ts'
import { authFromEnv } from './settings/auth.ts'
import type { Environment } from './settings/environment.ts'
import { localStore } from './settings/local-store.ts'
import { serverSettingsFromEnv } from './settings/server-settings.ts'
import { privacyPassIssuerFromEnv } from './settings/token-issuer.ts'

const DEV_TOKEN_WARNING =
  'Orvane Tavra is using the shared development token (ORVANE_TAVRA_AUTH=dev-token). Do not expose this server publicly.'

/**
 * Opens everything of a vault server but its listener, so that a wrong setting never leaves half a server running.
 * Whoever listens also stops the workers.
 */
export async function openVaultServer(env: Environment) {
  const { port, bindAddress, webOrigin, allowInsecureTestKdf } = serverSettingsFromEnv(env)
  const auth = await authFromEnv(env)
  const privacyPassIssuer = privacyPassIssuerFromEnv(env)
  if (auth.mode === 'dev-token') console.warn(DEV_TOKEN_WARNING)
  const store = localStore(env)
  const pruner = createDeletionRecordPruner({ db: store.db }).start()
  const server = createOrvaneTavraServer(store, { auth, webOrigin, allowInsecureTestKdf, privacyPassIssuer })
  /** Where other servers reach this one; to be opened first, so that people are let in last. */
  const openPeerServers = () => openBackchannel(store, auth)
  return { server, openPeerServers, workers: [pruner], auth, port, bindAddress }
}
