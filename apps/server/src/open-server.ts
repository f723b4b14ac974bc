import type { RequestListener, Server } from 'node:http'
import { openBackchannel } from './accounts-site/back-channel/back-channel-server.ts'
import { assembleDeletion, type DeletionAssemblyOptions } from './accounts-site/deletion/assemble-deletion.ts'
import { createDeletionRecordPruner } from './accounts-site/deletion/deletion-record-pruner.ts'
import type { AuthConfig } from './api/auth-config.ts'
import { closeServer, installGracefulShutdown } from './http/shutdown.ts'
import type { Environment } from './lib/environment.ts'
import { createOrvaneTavraServer } from './server.ts'
import { authSettingsFromEnv, createAuth } from './settings/auth-settings.ts'
import { openLocalStore } from './settings/local-store.ts'
import { DATA_FOLDER, serverSettingsFromEnv } from './settings/server-settings.ts'
import { privacyPassIssuerFromEnv } from './settings/token-issuer-settings.ts'
import type { CiphertextStore } from './store/ciphertext-store.ts'

const DEV_TOKEN_WARNING =
  'Orvane Tavra is using the shared development token (ORVANE_TAVRA_AUTH=dev-token). Do not expose this server publicly.'

export interface OpenOptions {
  /** The settings, under the names that they have in the environment. */
  env: Environment
  /** By default the database file that the settings name. Closing the server also closes the store. */
  store?: CiphertextStore
  /**
   * Keeps the secrets that are generated when none are set. Back it up with the database: both are needed to sign in.
   */
  folder?: string
  /** Turns deletion across applications on. Needs the accounts site. */
  deletion?: Omit<DeletionAssemblyOptions, 'store' | 'accounts' | 'issuer'>
}

export interface VaultServer {
  /** The HTTP server for all clients. The caller makes it listen. */
  server: Server
  /** The servers that other applications call. They already listen, so that people are let in last. */
  peerServers: readonly Server[]
  /** Takes the applications' receipts when `deletion` is on. The host serves it over mutual TLS. */
  receipts?: RequestListener
  auth: AuthConfig
  port: number
  bindAddress: string
  /** Closes everything in reverse order: first the servers, once their requests are answered, and last the store. */
  close: () => Promise<void>
}

/**
 * Opens a whole vault server, except that it doesn't listen to people yet. Several can be open in one process, each
 * with its own store. If a step fails, everything that was opened before it is closed again.
 */
export async function openVaultServer({
  env,
  store: given,
  folder = DATA_FOLDER,
  deletion,
}: OpenOptions): Promise<VaultServer> {
  await using opened = new AsyncDisposableStack()
  if (given) opened.defer(() => given.close())
  const { port, bindAddress, webOrigin, allowInsecureTestKdf } = serverSettingsFromEnv(env)
  const authSettings = await authSettingsFromEnv(env, folder)
  const privacyPassIssuer = privacyPassIssuerFromEnv(env)
  if (authSettings.mode === 'dev-token') console.warn(DEV_TOKEN_WARNING)

  // Opened only after all settings are checked, so that a wrong setting never creates a database.
  const store = given ?? opened.adopt(openLocalStore(env), (own) => own.close())
  let auth = createAuth(authSettings, store)
  if (auth.mode === 'accounts') opened.adopt(auth.accounts, (accounts) => accounts.close())
  const pruner = createDeletionRecordPruner({ db: store.db }).start()
  opened.defer(() => pruner.stop())

  let receipts: RequestListener | undefined
  if (deletion) {
    if (auth.mode !== 'accounts' || !auth.v1) throw new Error('deletion across applications needs the accounts site')
    const { accounts, v1 } = auth
    const assembly = assembleDeletion({ store, accounts, issuer: v1.origin, now: accounts.now, ...deletion })
    opened.defer(() => assembly.delivery.close())
    receipts = assembly.receipts
    auth = { ...auth, deletion: assembly.deletion }
  }

  const peerServers = await openBackchannel(store, auth)
  for (const peerServer of peerServers) opened.defer(() => closeServer(peerServer))
  const server = createOrvaneTavraServer(store, { auth, webOrigin, allowInsecureTestKdf, privacyPassIssuer })
  opened.defer(() => closeServer(server))

  const all = opened.move()
  return {
    server,
    peerServers,
    receipts,
    auth,
    port,
    bindAddress,
    close: () => all.disposeAsync(),
  }
}

/**
 * Stops a vault server when the process gets SIGTERM or SIGINT. `front` is the server that people connect to: the
 * vault's own, or one that hands it the requests.
 */
export function stopWithProcess({ peerServers, close }: VaultServer, front: Server) {
  installGracefulShutdown({ servers: [front, ...peerServers], workers: [{ stop() {}, drain: close }] })
}
