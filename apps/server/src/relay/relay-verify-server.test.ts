/*
 * Asks the verify listener over real mutual TLS, with certificates made for the test and a stub in
 * place of the route store. The cases follow a request inwards: the handshake checks the
 * certificate's authority, then the listener checks the name, the path and method, and last the
 * body. One server serves the whole file, and `ask` opens a request to it as whichever peer it is
 * given.
 */
import { once } from 'node:events'
import { request } from 'node:https'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { aCertificateAuthority, type Identity } from '../../test/certificates.ts'
import { closeServer } from '../http/shutdown.ts'
import { ValidationError } from '../validate/checks.ts'
import { createRelayVerifyServer } from './relay-verify-server.ts'

const authority = await aCertificateAuthority()
/**
 * The client connects to this address and checks it against the server's certificate.
 */
const tls = await authority.issue({ type: 'ip', value: '127.0.0.1' })
/**
 * The expected name comes second, so the listener has to look at all names and not just the first.
 */
const relay = await authority.issue({ type: 'dns', value: 'other.example' }, { type: 'dns', value: 'relay.example' })
const relayIdentity = 'DNS:relay.example'

const GOOD = 'a'.repeat(64)
const answer = { routeId: '0'.repeat(32), valid: true, expiresAt: '2027-01-01T12:00:00.000Z' }
/**
 * Stands for three outcomes: a good token, a failure that nobody foresaw, and a malformed digest.
 */
const relayRoutes = {
  verify(hash: unknown) {
    if (hash === GOOD) return answer
    if (hash === 'broken') throw new Error('no such table')
    throw new ValidationError('tokenHash must be 64 hex characters')
  },
}
const server = createRelayVerifyServer({ relayRoutes, tls, relayIdentity })
// Port 0 lets the system choose a free port, which `ask` reads from the server afterwards.
beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'))
afterAll(() => closeServer(server))

const PATH = '/internal/relay/verify'
const JSON_TYPE = { 'content-type': 'application/json' }

/**
 * An empty `peer` sends no client certificate. A string body goes out as it is, which allows
 * broken JSON and exact lengths.
 */
async function ask(peer: Partial<Identity>, body: unknown, path = PATH, method = 'POST', headers: object = JSON_TYPE) {
  const { port } = server.address() as AddressInfo
  const asked = request({ host: '127.0.0.1', port, path, method, headers: { ...headers }, ca: tls.ca, ...peer })
  asked.end(typeof body === 'string' ? body : JSON.stringify(body))
  const [response] = await once(asked, 'response')
  return { status: response.statusCode, headers: response.headers, body: JSON.parse(await text(response)) }
}

const question = { version: 1, tokenHash: GOOD }
const invalid = [400, 'invalid_request'] as const

it('tells the relay how a token stands', async () => {
  // The query is cut off before the path is compared.
  const { status, headers, body } = await ask(relay, question, `${PATH}?again`)
  expect([status, body]).toEqual([200, answer])
  expect(headers).toMatchObject({
    'content-type': 'application/json; charset=utf-8',
    'cache-control': 'no-store',
  })
})

// Where a row leaves out path, method or headers, the defaults of `ask` apply. The long body is
// valid JSON padded with blanks to 1025 bytes, so only its length is wrong.
it.each<[string, unknown, readonly [number, string], string?, string?, object?]>([
  ['another path', question, [404, 'not_found'], '/api/sync'],
  ['another method', question, [404, 'not_found'], PATH, 'PUT'],
  ['a text', question, invalid, PATH, 'POST', { 'content-type': 'text/plain' }],
  ['what is no JSON', '{', invalid],
  ['another version', { ...question, version: 2 }, invalid],
  ['a member too many', { ...question, routeId: '' }, invalid],
  ['a malformed digest', { ...question, tokenHash: 'A' }, invalid],
  ['a body that is too long', JSON.stringify(question).padEnd(1025), [413, 'payload_too_large']],
  ['a question while the database fails', { ...question, tokenHash: 'broken' }, [500, 'internal_error']],
])('refuses %s', async (_about, body, [status, error], path, method, headers) => {
  expect(await ask(relay, body, path, method, headers)).toMatchObject({ status, body: { error } })
})

it('takes a body of exactly 1024 bytes', async () => {
  expect(await ask(relay, JSON.stringify(question).padEnd(1024))).toMatchObject({ status: 200 })
})

describe('lets in', () => {
  it('nobody without a certificate of its authority', async () => {
    // The connection itself fails, so there is no status to check.
    await expect(ask({}, question)).rejects.toThrow()
    const elsewhere = await (await aCertificateAuthority()).issue({ type: 'dns', value: 'relay.example' })
    // The name is right and the client still trusts the server, so only the foreign authority can
    // be the cause.
    await expect(ask({ ...elsewhere, ca: tls.ca }, question)).rejects.toThrow()
  })

  it('nobody under another name, whatever the path', async () => {
    // Names are compared whole and with their kind: neither a subdomain nor the same text as a URL
    // will do.
    for (const name of [
      { type: 'dns', value: 'a.relay.example' },
      { type: 'url', value: 'relay.example' },
    ] as const) {
      const peer = await authority.issue(name)
      // The name is checked before the path, so a wrong peer gets 403 even where the relay would
      // get 404.
      for (const path of [PATH, '/']) {
        expect(await ask(peer, question, path)).toMatchObject({ status: 403, body: { error: 'forbidden' } })
      }
    }
  })
})

it.each([
  ['an empty authority', { tls: { ...tls, ca: '' } }],
  ['a name without its kind', { relayIdentity: 'relay.example' }],
])('is not made with %s', (_about, wrong) => {
  // `wrong` is spread last, so it replaces one good option and leaves the others valid.
  expect(() => createRelayVerifyServer({ relayRoutes, tls, relayIdentity, ...wrong })).toThrow(
    "the relay verify listener needs routes, a TLS cert, key and CA, and the relay's exact SAN identity",
  )
})
