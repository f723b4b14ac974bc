import { once } from 'node:events'
import type { RequestListener } from 'node:http'
import { createServer, request } from 'node:https'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import { aCertificateAuthority, type Identity } from '../../../../test/certificates.ts'
import { COORDINATOR } from './deletions.ts'

const LOCAL = { type: 'ip', value: '127.0.0.1' } as const

/** The servers that talk about deletions, each with a certificate of the one authority. */
export const authority = await aCertificateAuthority()
export const coordinator = await authority.issueTo(COORDINATOR, LOCAL)
export const mirel = await authority.issueTo('mirel.example', LOCAL)

/** Starts a server of theirs with the TLS options that a host has to set. `more` lets a test replace some. */
export async function startPeerServer(handler: RequestListener, identity: Identity, more = {}) {
  const server = createServer({ ...identity, requestCert: true, rejectUnauthorized: true, ...more }, handler)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return `https://127.0.0.1:${(server.address() as AddressInfo).port}`
}

interface PeerRequest {
  method?: string
  headers?: Record<string, string>
}

/** Sends a request with the certificate of `peer`. An empty `peer` sends one without. */
export async function send(
  peer: Partial<Identity>,
  url: string,
  body: unknown,
  { headers, ...more }: PeerRequest = {},
) {
  const asked = request(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    ca: coordinator.ca,
    ...peer,
    ...more,
  })
  asked.end(typeof body === 'string' ? body : JSON.stringify(body))
  const [response] = await once(asked, 'response')
  return { status: response.statusCode, headers: response.headers, body: JSON.parse(await text(response)) }
}
