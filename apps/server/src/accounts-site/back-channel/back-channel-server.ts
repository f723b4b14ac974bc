import { createServer, type Server } from 'node:https'
import type { AccountService } from '../../accounts/account-service.ts'
import { tendConnections } from '../../http/connections.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import type { AccountsSiteSettings } from '../authority-v1.ts'
import { type ClientRegistry, createClientRegistry } from '../clients/client-registry.ts'
import { createDelegations } from '../delegation/delegations.ts'
import { createBackchannelHandler } from './back-channel-routes.ts'

/** What the operator sets. */
export interface DelegationSettings {
  /** Where the backends of the applications reach this server. */
  listen: { host: string; port: number }
  /** PEM texts. Only client certificates of this CA are let in. */
  tls: { cert: string; key: string; ca: string }
  /** The name in the certificate of Mirel's backend. */
  mirelIdentity: string
  /** Where Mirel's web front end takes people back after a sign-in. */
  redirectUri: string
  /** The applications. Left out when Mirel is the only one, with the one redirect URI above. */
  registry?: ClientRegistry
}

/** What the back channel needs of the server's auth configuration. */
interface BackchannelAuth {
  mode: string
  accounts?: AccountService
  v1?: AccountsSiteSettings | null
  delegation?: DelegationSettings | null
}

/** Returns the applications that may act for people. */
export function delegationRegistry({ registry, mirelIdentity, redirectUri }: DelegationSettings): ClientRegistry {
  return registry ?? createClientRegistry({ mirelRedirectUris: [redirectUri], mirelIdentity })
}

/** Returns the HTTPS server of the back channel, not listening yet. Only peers with a certificate of its CA get in. */
export function createBackchannelServer(store: CiphertextStore, { auth }: { auth: BackchannelAuth }): Server {
  if (auth.mode !== 'accounts' || !auth.accounts || !auth.v1 || !auth.delegation) {
    throw new Error('the back channel needs accounts mode with the v1 routes and delegation configured')
  }
  const { tls } = auth.delegation
  const registry = delegationRegistry(auth.delegation)
  const delegations = createDelegations({
    accounts: auth.accounts,
    store,
    clients: registry.clients,
    issuer: auth.v1.origin,
  })
  const handler = createBackchannelHandler({ delegations, registry, mirelOnly: !auth.delegation.registry })
  const server = createServer({ ...tls, requestCert: true, rejectUnauthorized: true }, handler)
  tendConnections(server)
  return server
}
