/*
 * Drives the session endpoints of a running accounts site over HTTP: turning a sign-in into the
 * cookie, reading the session, and signing out. One site and one person, ada, are set up once and
 * shared, and the clock of the site only moves forward, so tests that depend on the age of a
 * sign-in make a new one first. Tests that end sessions sign up people of their own, and those
 * that break the database or change the origin start a server of their own. Refusals are compared
 * through one helper, which fixes the status, the error code and the form of the request id.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { startTestServer } from '../../../test/test-server.ts'
import { anAccountService } from '../../accounts/test/an-account-service.ts'
import { createClientRegistry } from '../clients/client-registry.ts'
import { type AccountsSite, ORIGIN, startAccountsSite } from '../test/accounts-site.ts'

let site: AccountsSite
let ada: Awaited<ReturnType<AccountsSite['person']>>
beforeAll(async () => {
  // Establishing a session writes a line to the console, which would clutter the test output.
  vi.spyOn(console, 'info').mockReturnValue()
  site = await startAccountsSite()
  ada = await site.person('ada@example.org')
})
afterAll(() => site.stop())

const refused = (status: number, error: string) => ({
  status,
  body: { version: 1, error, requestId: expect.stringMatching(/^[0-9a-f-]{36}$/) },
})
const signIn = () => (site.signIn('ada@example.org') as { sessionToken: string }).sessionToken
/**
 * The extra headers are spread last, so a test can replace the valid origin or authorization and
 * leave the rest of the request correct.
 */
const establish = (token: string, headers = {}) =>
  site.send('POST', '/v1/session/establish', {
    body: { version: 1 },
    headers: { origin: ORIGIN, authorization: `Bearer ${token}`, ...headers },
  })

describe('a sign-in becomes the cookie of the site', () => {
  it('once, with attributes that keep the cookie on this site', async () => {
    const token = signIn()
    // The half second shows the rounding. 30 days are 2_592_000 seconds; less 60.5 that is
    // 2_591_939.5, which is rounded down to 2_591_939, hence the 61 below.
    site.clock.advance(60_500)
    const answer = await establish(token)
    expect(answer).toMatchObject({ status: 204, body: '' })
    expect(answer.headers.get('set-cookie')).toBe(
      `__Host-orvane_account=${token}; Path=/; Secure; HttpOnly; SameSite=Lax; Max-Age=${30 * 24 * 3600 - 61}`,
    )
    // The sign-in is still only 60.5 seconds old here, so it is refused for having been used and
    // not for its age.
    expect(await establish(token)).toMatchObject(refused(409, 'already_established'))
  })

  it("within two minutes, from the site's own pages and with a session token", async () => {
    const token = signIn()
    expect(await establish(token, { origin: 'https://elsewhere.example' })).toMatchObject(refused(403, 'csrf_failed'))
    expect(await establish(token, { authorization: token })).toMatchObject(refused(401, 'unauthorised'))
    // One millisecond past the limit of 120_000.
    site.clock.advance(120_001)
    expect(await establish(token)).toMatchObject(refused(403, 'stale_session'))
  })
})

describe('the session', () => {
  it('says who is signed in, and where they are enrolled', async () => {
    // This enrolment stays in the shared store for the tests that follow. The other two apps are
    // still listed, with null, so a page can tell "not enrolled" from "not offered".
    site.store.enrolApp(ada.accountId, 'kol', 1)
    const { status, body, headers } = await ada.read('/v1/session')
    // The answer holds a CSRF token, so it must not be cached, and without the allow-origin header
    // a browser keeps scripts of other origins from reading it.
    expect([status, headers.get('cache-control'), headers.get('access-control-allow-origin')]).toEqual([
      200,
      'no-store',
      null,
    ])
    expect(body).toEqual({
      version: 1,
      accountId: ada.accountId,
      memberships: { mirel: null, tavra: null, kol: { generation: 1, state: 'active' } },
      csrfToken: expect.stringMatching(/^[\w-]{43}$/),
    })
  })

  it('is found among other cookies, and nowhere else', async () => {
    const cookie = (text: string) => site.send('GET', '/v1/session', { headers: { cookie: text } })
    // Stray spaces, an empty name and neighbouring cookies must not hide the session. The next
    // case puts letters before the name, which a plain search for the name within the header would
    // wrongly accept.
    expect(await cookie(`a=b; =c; ${ada.headers.cookie} ;d=e`)).toMatchObject({ status: 200 })
    expect(await cookie(`not${ada.headers.cookie}`)).toMatchObject(refused(401, 'unauthorised'))
    expect(await site.send('GET', '/v1/session')).toMatchObject(refused(401, 'unauthorised'))
  })
})

describe('a change', () => {
  // The scope is one that signing out refuses with 400. The 403 below therefore shows that the
  // CSRF checks come before the scope is looked at, and ada's shared session survives in any case.
  const signOut = { version: 1, scope: 'all' }

  // Each row spoils one header of a request that is otherwise valid. The last token has the right
  // length, so only its value can give it away.
  it.each([
    ['from another site', { origin: 'https://elsewhere.example' }],
    ['that the browser marks as coming from another site', { 'sec-fetch-site': 'cross-site' }],
    ['that a form could send', { 'content-type': 'text/plain' }],
    ['without its CSRF token', { 'x-csrf-token': '' }],
    ['with the CSRF token of another session', { 'x-csrf-token': 'a'.repeat(43) }],
  ])('%s is refused', async (_about, headers) => {
    expect(await ada.change('POST', '/v1/logout', signOut, headers)).toMatchObject(refused(403, 'csrf_failed'))
  })

  // These requests carry a valid session and CSRF token, so what is refused is the body or the
  // path. The lone brace is a string, which the helper sends as it stands, without turning it into
  // JSON.
  it.each([
    ['an unknown scope', '/v1/logout', signOut, 400, 'invalid_request'],
    ['a member too many', '/v1/logout', { version: 1, scope: 'parent', all: true }, 400, 'invalid_request'],
    ['another version', '/v1/logout', { version: 2, scope: 'parent' }, 400, 'invalid_request'],
    ['a list', '/v1/logout', [1], 400, 'invalid_request'],
    ['no JSON', '/v1/logout', '{', 400, 'invalid_request'],
    ['too long a body', '/v1/logout', { version: 1, scope: 'a'.repeat(16_384) }, 413, 'payload_too_large'],
    ['an unknown path', '/v1/unknown', { version: 1 }, 404, 'not_found'],
    ['a path of the back channel', '/v1/token', { version: 1 }, 404, 'not_found'],
  ])('with %s is refused', async (_about, path, body, status, error) => {
    expect(await ada.change('POST', path, body)).toMatchObject(refused(status, error))
  })

  it('without a session is refused with 401 on every path except those of the back channel', async () => {
    // The body is broken JSON on purpose: a 401 in place of a 400 shows that the session is
    // checked before the body is parsed.
    const post = (path: string) => site.send('POST', path, { body: '{' })
    expect(await post('/v1/unknown')).toMatchObject(refused(401, 'unauthorised'))
    for (const path of ['/v1/token', '/v1/introspect', '/v1/revoke']) {
      expect(await post(path)).toMatchObject(refused(404, 'not_found'))
    }
  })
})

// The number is the status that a second session of the same person gets afterwards: 'parent' ends
// just the session that asked, 'account' ends the other one too. The address is built from the
// scope, so each row has an account of its own.
it.each([
  ['parent', 200],
  ['account', 401],
])('signing out with scope %s leaves other sessions at %i', async (scope, others) => {
  const eve = await site.person(`${scope}@example.org`)
  const { sessionToken } = site.signIn(`${scope}@example.org`) as { sessionToken: string }
  const answer = await eve.change('POST', '/v1/logout', { version: 1, scope })
  expect(answer.status).toBe(204)
  expect(answer.headers.get('set-cookie')).toBe(
    '__Host-orvane_account=; Path=/; Secure; HttpOnly; SameSite=Lax; Max-Age=0',
  )
  expect(await eve.read('/v1/session')).toMatchObject({ status: 401 })
  const cookie = `__Host-orvane_account=${sessionToken}`
  expect(await site.send('GET', '/v1/session', { headers: { cookie } })).toMatchObject({ status: others })
})

it('a failure of the database is answered without a detail', async () => {
  const complaints = vi.spyOn(console, 'error').mockReturnValue()
  const broken = await startAccountsSite(createClientRegistry({}))
  // Has to come before the table is dropped, since signing a person up here also reads the
  // session, and that reads the memberships.
  const eve = await broken.person('eve@example.org')
  broken.db.exec('DROP TABLE account_app_memberships')
  expect(await eve.read('/v1/session')).toMatchObject(refused(503, 'storage_unavailable'))
  expect(complaints).toHaveBeenCalledWith(expect.stringMatching(/^authority v1: unexpected failure \(Error/))
  await broken.stop()
})

it('a site with an https origin answers over HTTPS only', async () => {
  const { service: accounts, store } = anAccountService()
  const v1 = { ...site.auth.v1, origin: 'https://accounts.example' }
  // With trustProxy the forwarded protocol counts as that of the request, so both protocols can be
  // tried over one plain connection. The 401 for https means that the request got as far as the
  // session check.
  const server = await startTestServer({ store, auth: { mode: 'accounts', accounts, v1, trustProxy: true } })
  const ask = (protocol: string) => server.send('GET', '/v1/session', { headers: { 'x-forwarded-proto': protocol } })
  expect(await ask('http')).toMatchObject({ status: 403, body: { version: 1, error: 'forbidden' } })
  expect(await ask('https')).toMatchObject(refused(401, 'unauthorised'))
  accounts.close()
  await server.stop()
})
