/*
 * Runs a relay on this machine, with a small vault server behind it and WebSocket clients in
 * front. A route begins at the vault server, which keeps the hash of its token; the PC then sends
 * the token itself when it connects. Both servers take a free port, so several relays can run side
 * by side, but they share one identity, made as the module loads. Whoever starts a relay must
 * close it.
 */
import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { SOCKET_OPTIONS } from '@orvane-tavra/tavra-agent/relay-stream'
import { WebSocket } from 'ws'
import { aCertificateAuthority } from '../../server/test/certificates.ts'
import { createRegistrations } from '../src/registrations.ts'
import { createRelay } from '../src/relay.ts'

const authority = await aCertificateAuthority()
/** Relay, vault server and their certificates are on this machine. */
export const identity = await authority.issue({ type: 'ip', value: '127.0.0.1' })

export interface PcRoute {
  routeId: string
  token: string
}

/** Plays the vault server's verification listener. */
export async function aVaultServer() {
  const known = new Map<string, { routeId: string; expiresAt: string }>()
  // Node refuses clients without a certificate of this authority, since `rejectUnauthorized` is on
  // by default.
  const server = createServer({ ...identity, requestCert: true }, async (request, response) => {
    const { version, tokenHash } = (await json(request)) as { version: number; tokenHash: string }
    const isRight = request.method === 'POST' && request.url === '/internal/relay/verify' && version === 1
    // `valid` says only that the hash is known. A route past its `expiresAt` is still answered
    // with that date, so a negative `lifetimeMs` gives one that has already expired.
    const route = known.get(tokenHash)
    const answer = route ? { ...route, valid: true } : { routeId: null, valid: false, expiresAt: null }
    response.writeHead(isRight ? 200 : 404, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')

  function aRoute(lifetimeMs = 60 * 60_000): PcRoute {
    // The ID becomes 32 hex digits, and the token 43 base64url characters.
    const route = { routeId: randomBytes(16).toString('hex'), token: randomBytes(32).toString('base64url') }
    const expiresAt = new Date(Date.now() + lifetimeMs).toISOString()
    known.set(createHash('sha256').update(route.token).digest('hex'), { routeId: route.routeId, expiresAt })
    return route
  }

  async function close() {
    // `close` alone would leave connections in use open, and they would keep the server alive.
    server.close()
    server.closeAllConnections()
  }
  return { url: `https://127.0.0.1:${portOf(server)}`, aRoute, close }
}

/** A relay in front of a vault server, with a PC's and an agent's way to connect. */
export async function aRelay({ maxHeldBytes }: { maxHeldBytes?: number } = {}) {
  // Comes first, because the registrations need its URL, and with it the port that it got.
  const vault = await aVaultServer()
  const registrations = createRegistrations({ url: vault.url, ...identity }, () => {})
  const relay = createRelay({ tls: identity, registrations, maxHeldBytes })
  await once(relay.server.listen(0, '127.0.0.1'), 'listening')
  const port = portOf(relay.server)
  const { connect, pc, agent, disconnect } = clientsOf(`wss://127.0.0.1:${port}`)

  async function close() {
    // Goes from the outside in: the clients leave first, and the vault server stays until nothing
    // in front of it can ask any more.
    disconnect()
    await relay.close()
    registrations.close()
    await vault.close()
  }
  return { port, relay, vault, aRoute: vault.aRoute, connect, pc, agent, close }
}

export function clientsOf(address: string) {
  const clients: WebSocket[] = []
  function connect(path: string, headers: Record<string, string> = {}) {
    const socket = new WebSocket(`${address}${path}`, { ca: identity.ca, headers, ...SOCKET_OPTIONS })
    clients.push(socket)
    // An 'error' event without a listener would throw and end the test run. `on` returns the
    // socket, which may not be open yet.
    return socket.on('error', () => {})
  }
  async function opened(socket: WebSocket) {
    // `once` rejects if an 'error' comes first, so a refused connection fails the test instead of
    // leaving it waiting.
    await once(socket, 'open')
    return socket
  }
  return {
    connect,
    // A PC proves itself with its token, while an agent needs only the route's ID.
    pc: ({ routeId, token }: PcRoute) => opened(connect(`/v1/pc/${routeId}`, { authorization: `Bearer ${token}` })),
    agent: ({ routeId }: { routeId: string }) => opened(connect(`/v1/agent/${routeId}`)),
    disconnect() {
      for (const client of clients) client.terminate()
    },
  }
}

/**
 * Call it only once the server listens: before that, `address()` is null.
 */
function portOf(server: { address(): unknown }): number {
  return (server.address() as AddressInfo).port
}
