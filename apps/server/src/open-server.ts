import { once } from 'node:events'
import type { RequestListener, Server } from 'node:http'
import { createBackchannelServer } from './accounts-site/back-channel/back-channel-server.ts'
import { assembleDeletion, type DeletionAssemblyOptions } from './accounts-site/deletion/assemble-deletion.ts'
import { createDeletionRecordPruner } from './accounts-site/deletion/deletion-record-pruner.ts'
import type { AuthConfig } from './api/auth-config.ts'
import { closeServers, installGracefulShutdown, type Worker } from './http/shutdown.ts'
import type { Environment } from './lib/environment.ts'
import { RelayRoutes } from './relay/relay-routes.ts'
import { createRelayVerifyServer } from './relay/relay-verify-server.ts'
import { createOrvaneTavraServer } from './server.ts'
import { authSettingsFromEnv, createAuth } from './settings/auth-settings.ts'
import { lookAtDatabase, openLocalStore } from './settings/local-store.ts'
import { assertKnownSigner, receiptSignerFromEnv } from './settings/receipt-settings.ts'
import { cloudTicketsEnabled, relayVerifyFromEnv } from './settings/relay-settings.ts'
import { serverSettingsFromEnv } from './settings/server-settings.ts'
import { privacyPassIssuerFromEnv } from './settings/token-issuer-settings.ts'
import type { CiphertextStore } from './store/ciphertext-store.ts'

const DEV_TOKEN_WARNING =
  'Orvane Tavra is using the shared development token (ORVANE_TAVRA_AUTH=dev-token). Do not expose this server publicly.'

export interface OpenOptions {
  /** The settings, under the names that they have in the environment. */
  env: Environment
  /**
   * By default the database file that the settings name. The opened server's `close` also closes a store that was passed
   * in. If opening fails, that store stays open.
   */
  store?: CiphertextStore
  /**
   * Keeps the secrets that are made when none are set: by default the database's own folder. Back it up with the database,
   * since both are needed to sign in.
   */
  folder?: string
  /** Turns deletion across applications on. Needs the accounts site. */
  deletion?: Omit<DeletionAssemblyOptions, 'store' | 'accounts' | 'issuer' | 'now'>
  /** Whether a relay can ask this server about the routes of cloud tickets. Once these are on, that needs settings. */
  relayVerify?: boolean
  now?: () => number
}

export interface VaultServer {
  /** The HTTP server for all clients. The caller makes it listen. */
  server: Server
  /** The servers that other applications and the relay call. */
  peerServers: readonly Server[]
  /** Lets the other applications in. The host calls this once all else is ready, and lets people in after that. */
  letPeersIn: () => Promise<void>
  /** Takes the applications' receipts when `deletion` is on. The host serves it over mutual TLS. */
  receipts?: RequestListener
  auth: AuthConfig
  port: number
  bindAddress: string
  /** Begins no more work that nobody asks for, such as deliveries. Requests are still answered. */
  stopWorkers: () => void
  /**
   * Stops the workers, then closes the servers once their open requests are answered, and last the store. What is still
   * open after 8 seconds is broken off. A host whose own server hands requests over closes that server first.
   */
  close: () => Promise<void>
}

interface PeerServer {
  name: string
  server: Server
  host: string
  port: number
}

/**
 * Opens a whole vault server, except that it lets nobody in yet. Several can be open in one process, each with its own
 * store. If a step fails, everything that was opened before it is closed again.
 */
export async function openVaultServer({
  env,
  store: given,
  folder,
  deletion,
  relayVerify = true,
  now,
}: OpenOptions): Promise<VaultServer> {
  await using opened = new AsyncDisposableStack()
  const { port, bindAddress, webOrigin, allowInsecureTestKdf } = serverSettingsFromEnv(env)
  const authSettings = await lookAtDatabase(env, given, (db) => authSettingsFromEnv(env, { db, folder }))
  const cloudTickets = cloudTicketsEnabled(env)
  const relaySettings = relayVerify ? relayVerifyFromEnv(env, authSettings) : null
  const privacyPassIssuer = privacyPassIssuerFromEnv(env)
  const receiptSigner = receiptSignerFromEnv(env)
  await lookAtDatabase(env, given, (db) => assertKnownSigner(db, receiptSigner))
  if (authSettings.mode === 'dev-token') console.warn(DEV_TOKEN_WARNING)

  // Opened only after all settings are checked, so that a wrong setting never creates a database.
  const store = given ?? opened.adopt(openLocalStore(env), (own) => own.close())
  let auth = createAuth(authSettings, store, now)
  if (auth.mode === 'accounts') opened.adopt(auth.accounts, (accounts) => accounts.close())
  const pruner = createDeletionRecordPruner({ db: store.db, now }).start()
  const workers: Worker[] = [pruner]
  opened.defer(() => pruner.stop())

  let receipts: RequestListener | undefined
  if (deletion) {
    if (auth.mode !== 'accounts' || !auth.v1) throw new Error('deletion across applications needs the accounts site')
    const { accounts, v1 } = auth
    const assembly = assembleDeletion({ store, accounts, issuer: v1.origin, now: accounts.now, ...deletion })
    workers.push({ stop: () => void assembly.delivery.close() })
    opened.defer(() => assembly.delivery.close())
    receipts = assembly.receipts
    auth = { ...auth, deletion: assembly.deletion }
  }

  const server = createOrvaneTavraServer(store, {
    auth,
    webOrigin,
    allowInsecureTestKdf,
    privacyPassIssuer,
    receiptSigner,
    cloudTickets,
  })
  const servers = [server]
  opened.defer(() => closeServers(servers))
  const peers: PeerServer[] = []
  if (auth.mode === 'accounts' && auth.delegation) {
    const backchannel = createBackchannelServer(store, { auth })
    servers.push(backchannel)
    peers.push({ name: 'back channel', server: backchannel, ...auth.delegation.listen })
  }
  if (auth.mode === 'accounts' && relaySettings) {
    const { host, port, identity, tls } = relaySettings
    const relayRoutes = new RelayRoutes({ db: store.db, now: auth.accounts.now })
    const server = createRelayVerifyServer({ relayRoutes, tls, relayIdentity: identity })
    servers.push(server)
    peers.push({ name: 'relay verify', server, host, port })
  }

  async function letPeersIn() {
    for (const { name, server, host, port } of peers) {
      await once(server.listen(port, host), 'listening')
      console.log(`Orvane Tavra ${name} (mTLS) listening on https://${host}:${port}`)
    }
  }

  function stopWorkers() {
    for (const worker of workers) worker.stop()
  }

  const all = opened.move()
  let closed: Promise<void> | undefined
  function close() {
    closed ??= closeAll()
    return closed
  }

  async function closeAll() {
    stopWorkers()
    await all.disposeAsync().finally(() => given?.close())
  }

  const peerServers = peers.map(({ server }) => server)
  return { server, peerServers, letPeersIn, receipts, auth, port, bindAddress, stopWorkers, close }
}

/**
 * Stops a vault server when the process gets SIGTERM or SIGINT. `front` is the server that people connect to: the
 * vault's own, or one that hands it the requests.
 */
export function stopWithProcess({ server, peerServers, stopWorkers, close }: VaultServer, front: Server) {
  const servers = new Set([front, server, ...peerServers])
  installGracefulShutdown({ servers: [...servers], workers: [{ stop: stopWorkers, drain: close }] })
}
