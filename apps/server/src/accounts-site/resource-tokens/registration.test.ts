/*
 * Tests client registration over HTTP, from the defaults that are filled in to the limits on
 * addresses and on stored clients. The tests share one site with one database and one clock that
 * only moves when a test advances it, so time and rows carry over from one test to the next. The
 * refusals are tables of cases, and the last test fills the client table almost to its limit with
 * direct SQL.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { query } from '../../database/query.ts'
import { authorizePath, CALLBACK, type ResourceSite, startResourceSite } from './test/resource-site.ts'

const HOUR = 60 * 60_000
const DAY = 24 * HOUR

let site: ResourceSite
beforeAll(async () => {
  site = await startResourceSite()
})
afterAll(() => site.stop())

it('registers what a client says about itself, and fills in the rest', async () => {
  // The logo_uri is sent on purpose: the exact comparison of the body below shows that a field the
  // server does not keep is left out of the answer instead of being refused.
  const { status, headers, body } = await site.register({
    redirect_uris: [CALLBACK, 'https://app.example/cb'],
    client_name: 'Note taker',
    logo_uri: 'https://app.example/logo.png',
  })
  expect([status, headers.get('cache-control'), headers.get('pragma')]).toEqual([201, 'no-store', 'no-cache'])
  expect(body).toEqual({
    client_id: expect.stringMatching(/^[\w-]{43}$/),
    client_id_issued_at: Math.floor(site.clock.now() / 1000),
    redirect_uris: [CALLBACK, 'https://app.example/cb'],
    token_endpoint_auth_method: 'none',
    grant_types: ['authorization_code'],
    response_types: ['code'],
    scope: 'read write plan',
    client_name: 'Note taker',
  })
  // Both lists are in another order than the defaults, and the answer must keep the order the
  // client chose.
  const chosen = { scope: 'plan read', grant_types: ['refresh_token', 'authorization_code'], response_types: ['code'] }
  // A token_endpoint_auth_method of null counts as left out and becomes "none". That does not hold
  // for every field: response_types of null is refused below.
  const noName = await site.register({ redirect_uris: [CALLBACK], token_endpoint_auth_method: null, ...chosen })
  expect(noName.body).toMatchObject({ ...chosen, token_endpoint_auth_method: 'none' })
  expect(noName.body).not.toHaveProperty('client_name')
})

describe('refuses', () => {
  // Each comes from an address of its own, since an address may register 20 clients an hour.
  let addresses = 0
  // The caller's headers are spread last, so a test can replace the generated address with a fixed
  // one.
  const registerFromElsewhere = (body: object | string, headers = {}) =>
    site.register(body, { 'x-forwarded-for': `192.0.2.${++addresses}`, ...headers })

  // Each case changes one field of an otherwise valid registration. U+202E turns the direction of
  // the text after it, so a name could disguise what a person reads. The 101 emoji are 101 code
  // points but 202 UTF-16 units, too long by either count.
  it.each([
    ['a secret', { token_endpoint_auth_method: 'client_secret_basic' }, 'only public clients are registered'],
    ['unknown grants', { grant_types: ['authorization_code', 'password'] }, 'grant_types must be authorization_code'],
    ['refreshing alone', { grant_types: ['refresh_token'] }, 'grant_types must be authorization_code'],
    ['response types that are null', { response_types: null }, 'response_types must be ["code"]'],
    ['a scope of relying parties', { scope: 'openid' }, 'scope must be a non-empty list of scopes this issuer offers'],
    ['two blanks between scopes', { scope: 'read  write' }, 'scope must be a non-empty list'],
    ['scopes as a list', { scope: ['read'] }, 'scope must be a non-empty list'],
    [
      'a name that reverses the text after it',
      { client_name: 'Notes\u202e' },
      'client_name must be 1 to 100 printable',
    ],
    ['a name of 101 letters', { client_name: '😀'.repeat(101) }, 'client_name must be 1 to 100 printable'],
  ])('%s', async (_about, change, description) => {
    const { status, body } = await registerFromElsewhere({ redirect_uris: [CALLBACK], ...change })
    expect([status, body.error]).toEqual([400, 'invalid_client_metadata'])
    expect(body.error_description).toContain(description)
  })

  // Faults in redirect_uris have an error code of their own, unlike the other metadata above.
  it.each([
    ['no address', [], 'redirect_uris must hold 1 to 5 URIs'],
    ['an address twice', [CALLBACK, CALLBACK], 'redirect_uris contains a duplicate'],
    ['an address without encryption', ['http://app.example/cb'], 'each redirect URI must be a canonical https or'],
  ])('%s', async (_about, redirect_uris, description) => {
    const { status, body } = await registerFromElsewhere({ redirect_uris })
    expect([status, body.error]).toEqual([400, 'invalid_redirect_uri'])
    expect(body.error_description).toContain(description)
  })

  // These fail before any metadata is looked at. The 8193 blanks are one byte over the limit of
  // 8192. Here error_description must match in full, not just contain the text.
  it.each([
    ['a form', '{}', { 'content-type': 'text/plain' }, 400, 'the body must be application/json'],
    ['half a body', '{', {}, 400, 'the body is not valid JSON'],
    ['null', 'null', {}, 400, 'the body must be a JSON object'],
    ['too much', ' '.repeat(8193), {}, 413, 'the body is too large'],
    ['the page of another site', '{}', { origin: 'https://evil.example' }, 403, 'request origin is not allowed'],
  ])('%s', async (_about, text, headers, status, error_description) => {
    expect(await registerFromElsewhere(text, headers)).toMatchObject({ status, body: { error_description } })
  })

  it('the twenty-first client of an address within an hour', async () => {
    // A fixed address that no other case uses, so exactly the registrations of this test count
    // towards its limit.
    const register = () => registerFromElsewhere({ redirect_uris: [CALLBACK] }, { 'x-forwarded-for': '198.51.100.1' })
    for (let count = 0; count < 20; count++) expect(await register()).toMatchObject({ status: 201 })
    const { status, headers, body } = await register()
    expect([status, headers.get('retry-after'), body.error]).toEqual([429, '3600', 'rate_limited'])
    // The 3600 seconds of retry-after are this same hour, and a client that waits exactly that
    // long must get through.
    site.clock.advance(HOUR)
    expect(await register()).toMatchObject({ status: 201 })
  })
})

it('forgets a client that nobody has used for 30 days, or that nobody has allowed when there are 10,000', async () => {
  const old = await site.client()
  const used = await site.client()
  // Counting from the registration of both clients, the used one is allowed on day 1 and both are
  // looked up on day 30. By then the old one has been idle for 30 days and is unknown, the used
  // one for only 29.
  site.clock.advance(DAY)
  const ada = await site.person('ada@example.org')
  await ada.codeFor(used)
  site.clock.advance(29 * DAY)
  const eve = await site.person('eve@example.org')
  expect(await eve.read(authorizePath(used))).toMatchObject({ status: 200 })
  expect(await eve.read(authorizePath(old))).toMatchObject({
    status: 400,
    body: { error: 'invalid_request', error_description: 'unknown client_id' },
  })

  // Adds 9,999 clients with the ids 1 to 9999. Together with the used client that makes 10,000, so
  // the next registration finds the table full.
  const fill = `
    WITH RECURSIVE ids (id) AS (SELECT 1 UNION ALL SELECT id + 1 FROM ids WHERE id < 9999)
    INSERT INTO oauth_dynamic_clients SELECT id, '[]', '', '[]', NULL, ?1, ?1 FROM ids`
  query(site.db, fill).run(site.clock.now())
  const clients = () => query<{ count: number }>(site.db, 'SELECT count(*) AS count FROM oauth_dynamic_clients').get()
  const newest = await site.client()
  // Allowing the newest client shows that it was not the one removed to make room. The used client
  // must survive too, so the place came from a client that nobody had allowed, and the count stays
  // at 10,000.
  await eve.codeFor(newest)
  expect(await eve.read(authorizePath(used))).toMatchObject({ status: 200 })
  expect(clients()).toEqual({ count: 10_000 })

  // Equal times mark a client that nobody has allowed. Moving last_used_at on by one leaves no
  // such client to remove, so the next registration gets 503.
  site.db.exec('UPDATE oauth_dynamic_clients SET last_used_at = created_at + 1 WHERE last_used_at = created_at')
  const { status, headers, body } = await site.register({ redirect_uris: [CALLBACK] })
  expect([status, headers.get('retry-after'), body.error]).toEqual([503, '3600', 'temporarily_unavailable'])
  // Now it is day 60, and the used client was last allowed on day 1, so its place at least can be
  // freed.
  site.clock.advance(30 * DAY)
  expect(await site.register({ redirect_uris: [CALLBACK] })).toMatchObject({ status: 201 })
})
