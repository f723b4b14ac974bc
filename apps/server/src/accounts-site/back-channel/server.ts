import { once } from 'node:events'
import { createServer, type Server } from 'node:https'
import { tendConnections } from '../../http/connections.ts'
import type { AuthConfig } from '../../settings/auth.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import { createDelegations } from '../delegation/delegations.ts'
import { createBackchannelHandler } from './handler.ts'

/** The HTTPS server of the back channel. It listens to nothing yet, and lets in only peers with a certificate of its CA. */
export function createBackchannelServer(store: CiphertextStore, { auth }: { auth: AuthConfig }): Server {
  if (auth.mode !== 'accounts' || !auth.v1 || !auth.delegation) {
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

/** Opens the back channel where one is configured, and answers the servers that have to be stopped with the others. */
export async function openBackchannel(store: CiphertextStore, auth: AuthConfig): Promise<Server[]> {
  if (auth.mode !== 'accounts' || !auth.delegation) return []
  const { host, port } = auth.delegation.listen
  const server = createBackchannelServer(store, { auth })
  await once(server.listen(port, host), 'listening')
  console.log(`Orvane Tavra back channel (mTLS) listening on https://${host}:${port}`)
  return [server]
}
