import { once } from 'node:events'
import { createServer, type Server } from 'node:https'
import type { AccountService } from '../../accounts/account-service.ts'
import { tendConnections } from '../../http/connections.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import type { AccountsSiteSettings } from '../authority-v1.ts'
import type { ClientRegistry } from '../clients/client-registry.ts'
import { createDelegations } from '../delegation/delegations.ts'
import { createBackchannelHandler } from './back-channel-routes.ts'

/** What the operator sets. */
export interface DelegationSettings {
  /** Where the backends of the applications reach this server. */
  listen: { host: string; port: number }
  /** PEM texts. Only client certificates of this CA are let in. */
  tls: { cert: string; key: string; ca: string }
  registry: ClientRegistry
  /** Whether Mirel is the only application, with one redirect URI and no clients file. */
  mirelOnly: boolean
}

/** What the back channel needs of the server's auth configuration. */
interface BackchannelAuth {
  mode: string
  accounts?: AccountService
  v1?: AccountsSiteSettings | null
  delegation?: DelegationSettings | null
}

/** Returns the HTTPS server of the back channel, not listening yet. Only peers with a certificate of its CA get in. */
export function createBackchannelServer(store: CiphertextStore, { auth }: { auth: BackchannelAuth }): Server {
  if (auth.mode !== 'accounts' || !auth.accounts || !auth.v1 || !auth.delegation) {
    throw new Error('the back channel needs accounts mode with the v1 routes and delegation configured')
  }
  const { registry, mirelOnly, tls } = auth.delegation
  const delegations = createDelegations({
    accounts: auth.accounts,
    store,
    clients: registry.clients,
    issuer: auth.v1.origin,
  })
  const handler = createBackchannelHandler({ delegations, registry, mirelOnly })
  const server = createServer({ ...tls, requestCert: true, rejectUnauthorized: true }, handler)
  tendConnections(server)
  return server
}

/** Opens the back channel if one is configured. Returns the servers that the caller has to stop with its others. */
export async function openBackchannel(store: CiphertextStore, auth: BackchannelAuth): Promise<Server[]> {
  if (!auth.delegation) return []
  const { host, port } = auth.delegation.listen
  const server = createBackchannelServer(store, { auth })
  await once(server.listen(port, host), 'listening')
  console.log(`Orvane Tavra back channel (mTLS) listening on https://${host}:${port}`)
  return [server]
}
