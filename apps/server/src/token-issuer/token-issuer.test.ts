/*
 * Runs the token issuer over HTTP, with a real client for blinded tokens and a clock that the
 * tests move. One server, one account and one RSA key serve most tests; the last two start a
 * server of their own. A test usually gets a request from `aTokenClient`, posts it with `send`,
 * and checks either the token or the refusal. Each test begins on a new day, so it has the whole
 * cap to spend.
 */
import { createPublicKey, generateKeyPairSync, randomBytes, verify } from 'node:crypto'
import { once } from 'node:events'
import { request as openRequest } from 'node:http'
import { publicVerif, TokenChallenge } from '@cloudflare/privacypass-ts'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../test/test-server.ts'
import { anAccountService } from '../accounts/test/an-account-service.ts'

const DIRECTORY = '/.well-known/private-token-issuer-directory'
const REQUEST = '/api/privacy-pass/token-request'
const DAY = 24 * 60 * 60_000
const CAP = 3

/**
 * Node's default public exponent is 65537, the one that `isIssuerKey` demands.
 */
const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
const accounts = anAccountService()
const auth = { mode: 'accounts', accounts: accounts.service } as const

let server: TestServer
let bearer: string
beforeAll(async () => {
  const privacyPassIssuer = { issuerName: 'vault.example', privateKey, cap: CAP }
  // The server shares the store and the service with `accounts`, so a session made directly
  // through `accounts` is valid over HTTP as well.
  server = await startTestServer({ store: accounts.store, auth, privacyPassIssuer })
  const { sessionToken } = await accounts.signUp('ada@example.org')
  bearer = `Bearer ${sessionToken}`
})
// A whole day, so the tokens of earlier tests no longer count, and the time of day stays the same.
beforeEach(() => accounts.clock.advance(DAY))
afterAll(async () => {
  accounts.service.close()
  await server.stop()
})

/** Asks for a token as a person's client does. */
async function send(body: Uint8Array<ArrayBuffer>, headers: Record<string, string> = {}) {
  const response = await fetch(server.url + REQUEST, {
    method: 'POST',
    headers: {
      authorization: bearer,
      'content-type': 'application/private-token-request',
      'x-ot-presence': '1',
      ...headers,
    },
    body,
  })
  const bytes = new Uint8Array(await response.arrayBuffer())
  return { status: response.status, headers: response.headers, bytes }
}
type Sent = Awaited<ReturnType<typeof send>>
const refusalOf = ({ status, bytes }: Sent) => [status, JSON.parse(new TextDecoder().decode(bytes))]

/** The client's part in getting one token: its blinded request, and `finalize`, which makes the token of the answer. */
async function aTokenClient() {
  const { body } = await server.send('GET', DIRECTORY, { as: null })
  const tokenKey = Buffer.from(body['token-keys'][0]['token-key'], 'base64url')
  const client = new publicVerif.Client(publicVerif.BlindRSAMode.PSS)
  const challenge = new TokenChallenge(2, 'vault.example', randomBytes(32), ['shop.example'])
  const request = new Uint8Array((await client.createTokenRequest(challenge, new Uint8Array(tokenKey))).serialize())
  const finalize = (bytes: Uint8Array) => client.finalize(client.deserializeTokenResponse(bytes))
  return { tokenKey, request, finalize }
}

it('issues tokens that anybody can verify against the published key', async () => {
  const { tokenKey, request, finalize } = await aTokenClient()
  const answer = await send(request)
  expect(answer.status).toBe(200)
  expect(answer.headers.get('content-type')).toBe('application/private-token-response')
  expect(answer.headers.get('cache-control')).toBe('no-store')

  const { authInput, authenticator } = await finalize(answer.bytes)
  const publicKey = createPublicKey({ key: tokenKey, format: 'der', type: 'spki' })
  // These settings come from the header in front of the published key. Node reads them from there,
  // so `verify` needs no padding option.
  expect(publicKey.asymmetricKeyDetails).toMatchObject({ hashAlgorithm: 'sha384', saltLength: 48 })
  expect(verify('sha384', authInput.serialize(), publicKey, authenticator)).toBe(true)
})

it('publishes its key for everybody', async () => {
  const { status, headers, body } = await server.send('GET', DIRECTORY, { as: null })
  expect(status).toBe(200)
  expect(headers.get('content-type')).toBe('application/private-token-issuer-directory')
  expect(headers.get('cache-control')).toBe('no-store')
  expect(headers.has('access-control-allow-origin')).toBe(false)
  // A key id is a SHA-256 hash: 32 bytes make 43 characters of base64url without padding.
  const tokenKeys = [
    {
      'token-type': 2,
      'token-key': expect.stringMatching(/^[\w-]+$/),
      'token-key-id': expect.stringMatching(/^[\w-]{43}$/),
      'not-before': 0,
    },
  ]
  expect(body).toEqual({ 'issuer-request-uri': REQUEST, 'token-keys': tokenKeys })
})

it('gives each account as many tokens a day as the cap allows, and counts no request that it refuses', async () => {
  // The same request is sent each time, since the cap counts tokens given and not different
  // requests.
  const { request } = await aTokenClient()
  expect(refusalOf(await send(request.slice(1)))).toEqual([400, { error: 'invalid_request' }])
  expect(refusalOf(await send(request, { 'content-type': 'text/plain' }))).toEqual([415, { error: 'invalid_request' }])

  const answers = await Promise.all(Array.from({ length: CAP + 2 }, () => send(request)))
  // Five requests at once give three tokens and two refusals. Their order isn't fixed, hence the
  // sort. Had the two bad requests above been counted, fewer than three would succeed.
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 200, 200, 429, 429])
  expect(refusalOf(await send(request))).toEqual([429, { error: 'daily_cap' }])

  // The clock of the tests stands at noon.
  accounts.clock.advance(DAY / 2 - 1)
  // One millisecond before midnight the cap still holds; the next millisecond begins a new day.
  expect(await send(request)).toMatchObject({ status: 429 })
  accounts.clock.advance(1)
  expect(await send(request)).toMatchObject({ status: 200 })
  // Brings the clock back to noon: the steps of this test add up to exactly one day.
  accounts.clock.advance(DAY / 2)
})

describe('a request', () => {
  // Flips the lowest bit of one byte in a copy, so the length stays right and only that field is
  // wrong.
  const changed = (request: Uint8Array, at: number) => request.with(at, request[at]! ^ 1)

  // A request starts with two bytes for the token type and one byte of the key id; the blinded
  // message follows. Changing byte 1 turns type 2 into 3, and changing byte 2 names another key.
  // Filling from byte 3 with 0xff makes a number too large for any 2048-bit key.
  it.each<[string, (request: Uint8Array<ArrayBuffer>) => Uint8Array]>([
    ['with a byte too many', (request) => Buffer.concat([request, Buffer.alloc(1)])],
    ['far too long', () => new Uint8Array(1_000_000)],
    ['for another type of token', (request) => changed(request, 1)],
    ['for another key', (request) => changed(request, 2)],
    ['with a message beyond the key', (request) => request.fill(0xff, 3)],
  ])('%s is refused', async (_about, change) => {
    const { request } = await aTokenClient()
    expect(refusalOf(await send(new Uint8Array(change(request))))).toEqual([400, { error: 'invalid_request' }])
  })

  // Each case sends a well-formed request, so the refusal comes from the headers alone. The
  // presence header must be "1"; "true" isn't accepted.
  it.each([
    ['of nobody', { authorization: '' }, 401, 'unauthorised'],
    [
      'of an agent from the hosted endpoint',
      { authorization: 'Bearer ota_oauth_1' },
      403,
      'a user session is required',
    ],
    ['without a person there', { 'x-ot-presence': 'true' }, 403, 'user presence is required'],
  ])('%s is refused', async (_about, headers, status, message) => {
    const { request } = await aTokenClient()
    expect(refusalOf(await send(request, headers))).toMatchObject([status, { message }])
  })
})

it('gives no token to somebody who signed out while the request was on its way', async () => {
  // A session of its own, so that signing out here doesn't end the one behind `bearer`.
  const issued = accounts.signIn('ada@example.org')
  const authorization = `Bearer ${'sessionToken' in issued && issued.sessionToken}`
  const { request } = await aTokenClient()
  const slow = openRequest(server.url + REQUEST, {
    method: 'POST',
    headers: {
      authorization,
      'content-type': 'application/private-token-request',
      'x-ot-presence': '1',
      expect: '100-continue',
    },
  })
  slow.flushHeaders()
  // The server has now seen the headers while the session was valid, but not the body. Signing out
  // before `slow.end` means that 401 can only come from a check made after that point.
  await once(slow, 'continue')
  accounts.service.logout(accounts.sessionOf(issued))
  slow.end(request)
  const [response] = await once(slow, 'response')
  // `resume` throws the body away, so that the response can end.
  expect(response.resume().statusCode).toBe(401)
})

it('needs accounts', async () => {
  const privacyPassIssuer = { issuerName: 'vault.example', privateKey, cap: CAP }
  // Without `auth` there are no user sessions, so even a working issuer key gives no tokens.
  const server = await startTestServer({ privacyPassIssuer })
  const message = 'a user session is required'
  expect(await server.send('POST', REQUEST)).toMatchObject({ status: 403, body: { message } })
  await server.stop()
})

it('with an unusable key fails only the requests for tokens and for the key', async () => {
  // `isIssuerKey` rejects an elliptic curve key, so `prepareIssuerKey` throws. The server must
  // start all the same and answer its health check.
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  const server = await startTestServer({ privacyPassIssuer: { issuerName: 'vault.example', privateKey, cap: CAP } })
  // Gives Node time to end the process, as it does when nothing handles a rejected promise.
  await new Promise((resolve) => setTimeout(resolve, 10))
  expect(await server.send('GET', DIRECTORY)).toMatchObject({ status: 500, body: { error: 'internal_error' } })
  expect(await server.send('GET', '/healthz')).toMatchObject({ status: 204 })
  await server.stop()
})
