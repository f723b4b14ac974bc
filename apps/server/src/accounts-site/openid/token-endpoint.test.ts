/*
 * Drives the token and userinfo endpoints with handmade requests, down to exact errors and
 * headers. The helpers form a chain: newCode gets a code from the authorization address with a
 * session cookie, exchange posts it to the token endpoint, and userinfo presents the access token
 * that comes back. The tests share one site, one account and one clock that some of them push
 * forward, so a test that needs a real code fetches a fresh one. The test of the request limits
 * starts a site of its own, because it needs very small limits.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { runSteps } from '../../accounts/account-steps.ts'
import { accountSteps } from '../../api/all-account-steps.ts'
import { query } from '../../database/query.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import {
  authorizePath,
  CALLBACK,
  ISSUER,
  type OpenIdSite,
  SECRET,
  startOpenIdSite,
  VERIFIER,
} from '../test/openid-site.ts'

let site: OpenIdSite
let ada: { accountId: string; sessionToken: string }
beforeAll(async () => {
  site = await startOpenIdSite()
  ada = await site.signUp('ada@example.org')
})
afterAll(() => site.stop())

const IN_FORM = { client_id: 'party', client_secret: SECRET }
/**
 * Takes the id and secret already joined by a colon, so that tests can also pass malformed pairs
 * such as "party:%2".
 */
const basic = (credentials: string) => `Basic ${Buffer.from(credentials).toString('base64')}`
/**
 * OAuth wants the secret form-encoded before it goes into a Basic header, hence "+" for a space
 * where encodeURIComponent writes "%20".
 */
const IN_HEADER = { authorization: basic(`party:${encodeURIComponent(SECRET).replaceAll('%20', '+')}`) }

/**
 * The code is read from the query of the redirect. `more` changes parameters of the authorization
 * request, and ISSUER is the base in case the location is relative.
 */
async function newCode(person: object = ada, more = {}) {
  const response = await site.visit(authorizePath(more), { headers: { cookie: site.cookieOf(person) } })
  return new URL(response.headers.get('location')!, ISSUER).searchParams.get('code')!
}

async function post(form: Record<string, string> | string, headers: Record<string, string> = {}) {
  const response = await site.visit('/oidc/token', { method: 'POST', body: new URLSearchParams(form), headers })
  return { status: response.status, headers: response.headers, body: await response.json() }
}

const grantOf = (code: string) => ({
  grant_type: 'authorization_code',
  code,
  redirect_uri: CALLBACK,
  code_verifier: VERIFIER,
})
/**
 * `more` is spread last, so a test can spoil a single field, such as client_id, of an otherwise
 * valid exchange.
 */
const exchange = (code: string, more = {}) => post({ ...grantOf(code), ...IN_FORM, ...more })

async function userinfo(authorization?: string) {
  const response = await site.visit('/oidc/userinfo', { headers: authorization ? { authorization } : {} })
  return { status: response.status, headers: response.headers, body: await response.json() }
}

/**
 * A wrong verifier, an expired code and an ended session are all expected to give this same
 * answer, so a relying party can't tell from it which check failed.
 */
const invalidGrant = {
  status: 400,
  body: {
    error: 'invalid_grant',
    error_description: 'the code is invalid, expired, used or not bound to this request',
  },
}
/**
 * Meant for toMatchObject, which ignores the headers that a real answer also carries.
 */
const refusal = (status: number, error: string, description: string) => ({
  status,
  body: { error, error_description: description },
})

describe('a code', () => {
  it('yields tokens that no cache keeps', async () => {
    const { status, headers, body } = await post(grantOf(await newCode()), IN_HEADER)
    expect([status, headers.get('cache-control'), headers.get('pragma')]).toEqual([200, 'no-store', 'no-cache'])
    // Comparing the list of keys also shows that no refresh_token is handed out here.
    expect(Object.keys(body)).toEqual(['access_token', 'token_type', 'expires_in', 'id_token', 'scope'])
  })

  it('yields no address to a relying party that has not asked for it', async () => {
    const { body } = await exchange(await newCode(ada, { scope: 'openid', nonce: 'a-nonce!' }))
    // The middle one of the token's three parts is the payload. The signature plays no role in
    // this test.
    const claims = JSON.parse(Buffer.from(body.id_token.split('.')[1], 'base64url').toString())
    const iat = Math.floor(site.clock.now() / 1000)
    // Unlike toMatchObject, toEqual fails on an extra claim, so this proves that neither email nor
    // email_verified is there when only openid was asked for.
    expect(claims).toEqual({
      iss: ISSUER,
      sub: ada.accountId,
      aud: 'party',
      exp: iat + 300,
      iat,
      auth_time: expect.any(Number),
      nonce: 'a-nonce!',
    })
    expect((await userinfo(`Bearer ${body.access_token}`)).body).toEqual({ sub: ada.accountId })
  })

  // In the last case "other" must get past authentication with the same SECRET, or else the answer
  // would be invalid_client and the code would stay untouched.
  it.each([
    ['with another verifier', { code_verifier: 'w'.repeat(43) }],
    ['with another address', { redirect_uri: `${CALLBACK}?from=sign-in&state=old` }],
    ['by another relying party', { client_id: 'other' }],
  ])('is spent by an attempt %s', async (_about, wrong) => {
    const code = await newCode()
    expect(await exchange(code, wrong)).toMatchObject(invalidGrant)
    // The same exchange without the mistake fails too: the wrong attempt has used the code up, so
    // nobody gets a second try with it.
    expect(await exchange(code)).toMatchObject(invalidGrant)
  })

  it('is worthless after a minute, and when its session has ended', async () => {
    const late = await newCode()
    // The code is refused at exactly 60,000 ms, so the last moment of the minute no longer counts.
    site.clock.advance(60_000)
    expect(await exchange(late)).toMatchObject(invalidGrant)

    // A separate session of the same account, so that logging it out leaves ada's first session
    // alive for the tests that follow. The logout names the session by the hash of its token.
    const signedIn = site.signIn('ada@example.org') as typeof ada
    const code = await newCode(signedIn)
    site.accounts.logout({ accountId: ada.accountId, tokenHash: sha256Hex(signedIn.sessionToken) })
    expect(await exchange(code)).toMatchObject(invalidGrant)
  })
})

describe('an access token', () => {
  const invalid = refusal(401, 'invalid_token', 'the access token is invalid or expired')
  // Without a person, undefined reaches newCode and its default, ada, applies.
  const newToken = async (person?: object): Promise<string> => (await exchange(await newCode(person))).body.access_token

  it('is accepted only in the header, after a single space', async () => {
    const token = await newToken()
    // The case of the scheme doesn't matter, but a second space becomes part of the token and
    // spoils it.
    expect(await userinfo(`bearer ${token}`)).toMatchObject({ status: 200 })
    expect(await userinfo(`Bearer  ${token}`)).toMatchObject(invalid)
    const none = await userinfo()
    expect(none).toMatchObject(refusal(401, 'invalid_token', 'a Bearer access token is required'))
    expect(none.headers.get('www-authenticate')).toBe('Bearer realm="oidc"')
    // The body says invalid_token in both cases, but the challenge in the header names an error
    // only when the request brought a token.
    const unknown = await userinfo(`Bearer ${'x'.repeat(43)}`)
    expect(unknown.headers.get('www-authenticate')).toBe('Bearer realm="oidc", error="invalid_token"')
  })

  it('is good for five minutes, and no longer than its session', async () => {
    const late = await newToken()
    // These are the 300 seconds that the token endpoint announces as expires_in, and again the
    // very end is already too late.
    site.clock.advance(300_000)
    expect(await userinfo(`Bearer ${late}`)).toMatchObject(invalid)

    const signedIn = site.signIn('ada@example.org') as typeof ada
    const token = await newToken(signedIn)
    site.accounts.logout({ accountId: ada.accountId, tokenHash: sha256Hex(signedIn.sessionToken) })
    expect(await userinfo(`Bearer ${token}`)).toMatchObject(invalid)
  })

  it('says nothing of an account that is being deleted', async () => {
    const eve = await site.signUp('eve@example.org')
    // Both are issued before the deletion begins, so the refusals below come from the state of the
    // account and not from a failed authorization.
    const [token, code] = [await newToken(eve), await newCode(eve)]
    site.beginDeletion(eve.accountId)
    expect(await userinfo(`Bearer ${token}`)).toMatchObject(invalid)
    expect(await exchange(code)).toMatchObject(invalidGrant)
  })
})

it('keeps nothing of a deleted account', async () => {
  const { accountId, ...eve } = await site.signUp('gone@example.org')
  await exchange(await newCode(eve))
  // SQL can't bind a table name as a parameter, so it is put into the text. The names come from
  // the fixed list below.
  const rowsOf = (table: string) => query(site.db, `SELECT 1 FROM ${table} WHERE account_id = ?`).all(accountId).length
  const tables = ['oidc_codes', 'oidc_access_tokens']
  // The code has been exchanged by now and still has its row: spending a code doesn't delete it,
  // so the deletion steps have to clear both tables.
  expect(tables.map(rowsOf)).toEqual([1, 1])
  runSteps(accountSteps.deletion, site.db, accountId, site.clock.now())
  expect(tables.map(rowsOf)).toEqual([0, 0])
})

describe('a relying party that', () => {
  // This code was never issued. That is enough here, because these requests are to be refused
  // before any code is looked up.
  const CODE = 'c'.repeat(43)
  const unauthenticated = refusal(401, 'invalid_client', 'client authentication failed')

  it.each([
    ['proves itself twice', { client_secret: SECRET }, IN_HEADER, 'use one client authentication method'],
    ['sends two client ids', { client_id: 'other' }, IN_HEADER, 'client_id does not match the credentials'],
  ])('%s is told what is wrong', async (_about, more, headers, description) => {
    expect(await post({ ...grantOf(CODE), ...more }, headers)).toMatchObject(
      refusal(400, 'invalid_request', description),
    )
  })

  it.each(['code', 'redirect_uri', 'code_verifier'])('sends no %s is told what is needed', async (name) => {
    // Takes the field under test out of a complete request and keeps the others.
    const { [name]: _, ...form } = { ...grantOf(CODE), ...IN_FORM } as Record<string, string>
    const description = 'code, redirect_uri and code_verifier are required'
    expect(await post(form)).toMatchObject(refusal(400, 'invalid_request', description))
  })

  // The last column is the expected www-authenticate header: null when the credentials came in the
  // form, a Basic challenge when an authorization header was sent. The broken header comes with
  // valid credentials in the form, which don't rescue it.
  it.each([
    ['sends a wrong secret', { ...IN_FORM, client_secret: 'wrong' }, {}, null],
    ['sends an empty secret', { ...IN_FORM, client_secret: '' }, {}, null],
    ['is not known', { ...IN_FORM, client_id: 'nobody' }, {}, null],
    ['sends no client id', { client_secret: SECRET }, {}, null],
    ['sends a wrong secret in the header', {}, { authorization: basic('party:wrong') }, 'Basic realm="oidc"'],
    ['sends no client id in the header', {}, { authorization: basic(`:${SECRET}`) }, 'Basic realm="oidc"'],
    ['sends a broken header', IN_FORM, { authorization: 'Basic party:secret' }, 'Basic realm="oidc"'],
    ['sends half a percent-encoded character', {}, { authorization: basic('party:%2') }, 'Basic realm="oidc"'],
  ])('%s gets nothing', async (_about, more, given, scheme) => {
    const answer = await post({ ...grantOf(CODE), ...more }, { ...given } as Record<string, string>)
    expect(answer).toMatchObject(unauthenticated)
    expect(answer.headers.get('www-authenticate')).toBe(scheme)
  })

  it('wants another kind of grant gets none', async () => {
    const more = { ...IN_FORM, grant_type: 'refresh_token' }
    const unsupported = refusal(400, 'unsupported_grant_type', 'only authorization_code is supported')
    expect(await post({ ...grantOf(CODE), ...more })).toMatchObject(unsupported)
  })

  // JSON is turned down for its content type before the body is read. The other two fail during
  // the reading and share one message.
  it.each([
    ['JSON', '{}', 'application/json', 'the body must be application/x-www-form-urlencoded'],
    ['a code twice', 'code=a&code=b', 'application/x-www-form-urlencoded', 'the body could not be read'],
    ['too much', 'a'.repeat(64_001), 'application/x-www-form-urlencoded; charset=utf-8', 'the body could not be read'],
  ])('sends %s is refused', async (_about, body, type, description) => {
    // Doesn't go through post, which would turn the body into a well-formed form.
    const response = await site.visit('/oidc/token', { method: 'POST', body, headers: { 'content-type': type } })
    expect([response.status, await response.json()]).toEqual([
      400,
      { error: 'invalid_request', error_description: description },
    ])
  })
})

// The address may ask 3 times in 90.5 seconds, a client id twice in 60. The third request for "a"
// fails although it comes from a new address. The first address then has its third request
// admitted, for "b", and its fourth refused, with 90.5 seconds rounded up to 91.
it('counts requests by address and by relying party', async () => {
  const twice = { max: 2, windowMs: 60_000 }
  const limited = await startOpenIdSite({ limits: { tokenPerIp: { max: 3, windowMs: 90_500 }, tokenPerClient: twice } })
  async function ask(address: string, clientId: string) {
    // No secret is sent, so an admitted request ends in 401. It counts all the same, because
    // counting comes before authentication.
    const body = new URLSearchParams({ client_id: clientId })
    const headers = { 'x-forwarded-for': address }
    const { status, headers: answered } = await limited.visit('/oidc/token', { method: 'POST', body, headers })
    return [status, answered.get('retry-after')]
  }
  expect([await ask('192.0.2.1', 'a'), await ask('192.0.2.1', 'a')]).toEqual(Array(2).fill([401, null]))
  expect(await ask('192.0.2.2', 'a')).toEqual([429, '60'])
  expect(await ask('192.0.2.1', 'b')).toEqual([401, null])
  expect(await ask('192.0.2.1', 'b')).toEqual([429, '91'])
  // Ends the window of client "a", so its next request gets as far as authentication again.
  limited.clock.advance(60_000)
  expect(await ask('192.0.2.2', 'a')).toEqual([401, null])
  await limited.stop()
})
