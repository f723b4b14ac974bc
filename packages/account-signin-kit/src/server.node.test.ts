/*
 * Tests the kit's server half against an authority that is started once for the whole file. A test
 * sets `authority.answer` before it calls the kit, and reads in `authority.received` what arrived.
 * `aTransaction` and `aCallback` make the two ends of a sign-in, `answerDelegation` the
 * authority's reply to a code, and `ask` an introspection. The requests received are emptied
 * before each test but the answer isn't, so a test that gets as far as the authority sets its own.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { aCertificateAuthority } from '../../../apps/server/test/certificates.ts'
import { startAuthority } from '../test/authority.ts'
import {
  type CallbackOptions,
  createBffTransaction,
  exchangeCode,
  handleCallback,
  type Introspection,
  introspect,
  requireScope,
} from './server.node.ts'

const HANDLE = 'h'.repeat(43)
const CODE = 'c'.repeat(43)
const NOW = Date.parse('2026-01-15T12:00:00.000Z')
const CLIENT = { clientId: 'kol-web', redirectUri: 'https://kol.example/auth/callback' }
const now = () => NOW

let authority: Awaited<ReturnType<typeof startAuthority>>
/**
 * Filled in by `beforeAll`, once the authority's address is known. The `it.each` tables are built
 * earlier, when this is still undefined, so their rows can use the constants and `aCallback` but
 * not these options.
 */
let options: CallbackOptions

beforeAll(async () => {
  authority = await startAuthority()
  // The two issuers differ on purpose: requests go to the test authority's address, while its
  // delegations name the public accounts site.
  options = { ...CLIENT, issuer: authority.url, expectedIssuer: 'https://accounts.example', tls: authority.tls, now }
})
afterAll(() => authority.stop())
beforeEach(() => {
  authority.received.length = 0
})

/**
 * The answer is built from the request, so that the audience and nonce match whichever transaction
 * is being exchanged. `changes` come last and can break either of them.
 */
function answerDelegation(changes: object = {}) {
  authority.answer = ({ body }) => [
    200,
    {
      version: 1,
      iss: 'https://accounts.example',
      aud: body.client_id,
      handle: HANDLE,
      accountId: 'ada',
      parentSessionId: 'a-session',
      scope: ['kol:read'],
      nonce: body.nonce,
      issuedAt: '2026-01-15T12:00:00.000Z',
      expiresAt: '2026-02-14T12:00:00.000Z',
      ...changes,
    },
  ]
}

/**
 * `createdAt` is the clock at the start of the sign-in; `options` keep the one at its end fixed at
 * `NOW`. The age of a transaction is therefore exactly `NOW - createdAt`. The issuer's trailing
 * slash must not show up twice in the address.
 */
function aTransaction(createdAt = NOW) {
  const request = { issuer: 'https://accounts.example/', ...CLIENT, scopes: ['kol:read'], now: () => createdAt }
  return createBffTransaction(request)
}

/** What the browser brings back from a sign-in. */
function aCallback(createdAt?: number) {
  const { transaction } = aTransaction(createdAt)
  return { code: CODE, state: transaction.state, transaction }
}

it('sends the browser away with a digest, and exchanges the code with the secret behind it for a cookie', async () => {
  answerDelegation()
  const { authorizationUrl, transaction } = aTransaction()
  expect(transaction).toEqual({
    version: 1,
    state: expect.stringMatching(/^[\w-]{43}$/),
    nonce: expect.stringMatching(/^[\w-]{43}$/),
    verifier: expect.stringMatching(/^[\w-]{43}$/),
    createdAt: NOW,
  })
  const challenge = createHash('sha256').update(transaction.verifier).digest('base64url')
  expect(authorizationUrl).toBe(
    'https://accounts.example/v1/authorise?client_id=kol-web' +
      '&redirect_uri=https%3A%2F%2Fkol.example%2Fauth%2Fcallback&response_type=code' +
      `&state=${transaction.state}&nonce=${transaction.nonce}` +
      `&code_challenge=${challenge}&code_challenge_method=S256&scope=kol%3Aread`,
  )

  const signedIn = await handleCallback({ code: CODE, state: transaction.state, transaction }, options)
  // The delegation runs for 30 days, but the cookie stops at 43,200 seconds, which is twelve
  // hours. The handle appears in the cookie alone: a separate field for it would fail this
  // comparison.
  expect(signedIn).toEqual({
    setCookie: `__Host-orvane_kol_account=${HANDLE}; Path=/; Secure; HttpOnly; SameSite=Lax; Max-Age=43200`,
    accountId: 'ada',
    expiresAt: '2026-02-14T12:00:00.000Z',
    scope: ['kol:read'],
  })
  expect(authority.received).toEqual([
    {
      path: '/v1/token',
      peer: 'DNS:backend.kol.example',
      headers: expect.objectContaining({ 'content-type': 'application/json', 'content-length': expect.any(String) }),
      body: {
        version: 1,
        grant_type: 'authorization_code',
        client_id: 'kol-web',
        code: CODE,
        redirect_uri: CLIENT.redirectUri,
        code_verifier: transaction.verifier,
        nonce: transaction.nonce,
      },
    },
  ])
})

// Part of a second is cut off, so 90.9 becomes 90 and the cookie doesn't outlive the handle. A
// negative rest becomes 0, which makes a browser drop the cookie at once.
it.each([
  ['valid for 90.9 more seconds', 90_900, 90],
  ['that has expired', -5_000, 0],
])('gives the cookie of a delegation %s its lifetime', async (_case, lifetimeMs, seconds) => {
  answerDelegation({ expiresAt: new Date(NOW + lifetimeMs).toISOString() })
  const { setCookie } = await handleCallback(aCallback(), options)
  expect(setCookie).toMatch(new RegExp(`; Max-Age=${seconds}$`))
})

// The last two rows bring a whole callback, so that state and transaction still match and just the
// age is wrong: 300,001 ms is one more than the limit, and `NOW + 1` lies in the future. An empty
// code is reported as `invalid_state` here, unlike in the browser half.
it.each([
  ['without a transaction', { transaction: undefined as never }, 'invalid_callback'],
  ['without a code', { code: '' }, 'invalid_state'],
  ['with the state of another sign-in', { state: 's'.repeat(43) }, 'invalid_state'],
  ['a moment after five minutes', aCallback(NOW - 300_001), 'expired_transaction'],
  ['before its own sign-in', aCallback(NOW + 1), 'expired_transaction'],
])('refuses a callback %s and sends its code nowhere', async (_case, changes, code) => {
  const refused = handleCallback({ ...aCallback(), ...changes }, options)
  await expect(refused).rejects.toMatchObject({ name: 'OrvaneAccountServerError', code, status: 400 })
  expect(authority.received).toEqual([])
})

it('takes a transaction only once, even when two callbacks come together or the first one failed', async () => {
  answerDelegation()
  const callback = aCallback()
  // Both calls start before an answer can arrive, so the transaction has to be taken before the
  // request is sent. If it were taken afterwards, both could succeed.
  const [first, second] = await Promise.allSettled([
    handleCallback(callback, options),
    handleCallback(callback, options),
  ])
  expect(first.status).toBe('fulfilled')
  expect(second).toMatchObject({ reason: { code: 'invalid_callback', status: 400 } })

  const failing = aCallback()
  // The spread copies the callback but keeps the same transaction object, so the wrong state uses
  // it up and the correct callback on the next line comes too late.
  await expect(handleCallback({ ...failing, state: 'other' }, options)).rejects.toThrow('invalid_state')
  await expect(handleCallback(failing, options)).rejects.toThrow('invalid_callback')
})

// The handle is written into a `Set-Cookie` header, where a semicolon would begin a new attribute.
// These failures have status 502 because the authority's answer is at fault, whereas a bad
// callback gives 400.
it.each([
  ['by another authority', { iss: 'https://localhost' }],
  ['for another client', { aud: 'mirel' }],
  ['for another sign-in', { nonce: 'n'.repeat(43) }],
  ['whose handle would break out of the cookie', { handle: `${HANDLE}; Domain=example` }],
  ['whose expiry is no date', { expiresAt: 'soon' }],
  ['with a scope in one text', { scope: 'kol:read' }],
])('refuses a delegation %s', async (_case, changes) => {
  answerDelegation(changes)
  await expect(handleCallback(aCallback(), options)).rejects.toMatchObject({ code: 'invalid_delegation', status: 502 })
})

it('expects the issuer of the back channel unless told otherwise, and reads a missing scope as none', async () => {
  answerDelegation({ iss: authority.url, scope: undefined })
  // Leaves out `expectedIssuer`, so the delegation must name the back channel's own address. The
  // same answer is refused below, where `options` expect the public site.
  const { expectedIssuer, ...atOneOrigin } = options
  const grant = { code: CODE, verifier: 'v'.repeat(43), nonce: 'n'.repeat(43) }
  expect(await exchangeCode(grant, atOneOrigin)).toMatchObject({ accountId: 'ada', scope: [], aud: 'kol-web' })
  await expect(exchangeCode(grant, options)).rejects.toThrow('invalid_delegation')
})

// Browsers take a `__Host-` cookie only with `Secure`, `Path=/` and no `Domain`, which ties it to
// one host. A name without the prefix has no such guarantee.
it('refuses a cookie that other hosts could set', async () => {
  answerDelegation()
  const refused = handleCallback(aCallback(), { ...options, cookieName: 'kol_account' })
  await expect(refused).rejects.toThrow(new TypeError('invalid cookie name'))
})

const ask = (changes: object = {}) =>
  introspect(HANDLE, { issuer: authority.url, aud: 'kol-web', tls: authority.tls, ...changes })
const ACTIVE = { version: 1, active: true, aud: 'kol-web', accountId: 'ada', scope: ['kol:read'] }

it('lets a live handle do what it was given, and nothing else', async () => {
  authority.answer = () => [200, ACTIVE]
  const live = await ask()
  expect(authority.received).toMatchObject([
    { path: '/v1/introspect', body: { version: 1, handle: HANDLE, aud: 'kol-web' } },
  ])
  expect(requireScope(live, 'kol:read')).toBe(live)
  expect(() => requireScope(live, 'kol:run')).toThrow(
    expect.objectContaining({ code: 'insufficient_scope', status: 403 }),
  )

  authority.answer = () => [200, { version: 1, active: false, reason: 'revoked' }]
  const ended = await ask()
  expect(ended).toEqual({ version: 1, active: false, reason: 'revoked' })
  // A caller may have no introspection at all. That must end in the same 401 as a revoked handle,
  // not in an error about reading a property of undefined.
  for (const refused of [ended, undefined as unknown as Introspection]) {
    expect(() => requireScope(refused, 'kol:read')).toThrow(expect.objectContaining({ code: 'inactive', status: 401 }))
  }
})

// A failure has to reject, or an outage would look like a sign-out. The proxy's page fails as JSON
// before its status is looked at, so its 503 becomes 502, while the empty refusal keeps its own
// status. The last answer is one character over the limit of 65,536.
it.each<[string, [number, unknown?], object]>([
  ['a refusal', [403, { version: 1, error: 'wrong_audience' }], { code: 'wrong_audience', status: 403 }],
  ['an empty refusal', [503], { code: 'account_request_failed', status: 503 }],
  ["a proxy's page", [503, '<h1>Bad gateway</h1>'], { code: 'invalid_account_response', status: 502 }],
  ['no body', [200], { code: 'invalid_account_response', status: 502 }],
  ['another audience', [200, { ...ACTIVE, aud: 'mirel' }], { code: 'invalid_account_response' }],
  ['no scopes', [200, { ...ACTIVE, scope: undefined }], { code: 'invalid_account_response' }],
  ['neither yes nor no', [200, { version: 1 }], { code: 'invalid_account_response' }],
  ['more than it should', [200, 'x'.repeat(65_537)], { message: 'account response is too large' }],
])('never takes %s for an inactive session', async (_case, answer, failure) => {
  authority.answer = () => answer
  await expect(ask()).rejects.toMatchObject(failure)
})

it('does not wait for ever for the authority', async () => {
  // Made before the spy replaces `AbortSignal.timeout`. It stands in for the ten-second deadline,
  // so the request to an authority that doesn't answer ends after 50 ms.
  const aMoment = AbortSignal.timeout(50)
  const deadline = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(aMoment)
  authority.answer = () => new Promise(() => {})
  await expect(ask()).rejects.toMatchObject({ name: 'AbortError' })
  deadline.mockRestore()
})

it('asks nobody whose certificate another authority signed, and nobody over plain HTTP', async () => {
  // Just the `ca` is exchanged; the backend's certificate and key stay valid, so it is the
  // server's certificate that gets refused. The pattern is loose because OpenSSL has several codes
  // for a chain it can't verify.
  const { ca } = await (await aCertificateAuthority()).issue()
  await expect(ask({ tls: { ...authority.tls, ca } })).rejects.toMatchObject({
    code: expect.stringMatching(/CERT|SIGNATURE/),
  })
  await expect(ask({ issuer: 'http://localhost' })).rejects.toThrow(
    new TypeError('the Orvane Account back channel must use HTTPS'),
  )
  await expect(ask({ tls: { ...authority.tls, key: undefined } })).rejects.toThrow(
    new TypeError('mTLS cert, key and CA are required'),
  )
  await expect(introspect('short', { issuer: authority.url, aud: 'kol-web', tls: authority.tls })).rejects.toThrow(
    new TypeError('invalid introspection input'),
  )
  expect(authority.received).toEqual([])
})
