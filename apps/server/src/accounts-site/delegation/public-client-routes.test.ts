/*
 * Sends requests to the public token and revoke routes of a running accounts site, as a page or as
 * a command-line program would. One site and one signed-in person serve all the tests, so
 * sessions, request counts and the clock carry over from one test to the next. Most tests get a
 * code under the person's session, exchange it and then look at the handle or at the list of
 * sessions. Tests that open a device session also end it, because others compare the list. The
 * last test moves the clock to get past the counts of those before it.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import {
  type AccountsSite,
  authorisePath,
  LOOPBACK_CALLBACK,
  NONCE,
  PAGE_CALLBACK,
  startAccountsSite,
  VERIFIER,
} from '../test/accounts-site.ts'

const PAGE = { origin: 'https://page.example' }

let site: AccountsSite
let ada: Awaited<ReturnType<AccountsSite['person']>>
beforeAll(async () => {
  site = await startAccountsSite()
  ada = await site.person('ada@example.org')
})
afterAll(() => site.stop())

/**
 * Asks under Ada's session and takes the code from the redirect's location header without
 * following it.
 */
async function codeFor(clientId: string, redirectUri: string) {
  const { headers } = await ada.read(authorisePath(clientId, redirectUri))
  return new URL(headers.get('location')!).searchParams.get('code')!
}
/**
 * The default code was never issued. The refusals can use it because they happen before any code
 * is looked up.
 */
const exchangeBody = (clientId: string, redirectUri: string, code = 'c'.repeat(43)) => ({
  version: 1,
  grant_type: 'authorization_code',
  client_id: clientId,
  code,
  redirect_uri: redirectUri,
  code_verifier: VERIFIER,
  nonce: NONCE,
})
const exchange = (body: unknown, headers: Record<string, string> = PAGE) =>
  site.send('POST', '/v1/public/token', { body, headers })
const revoke = (clientId: string, handle: string, headers: Record<string, string> = PAGE) =>
  site.send('POST', '/v1/public/revoke', { body: { version: 1, client_id: clientId, handle }, headers })
const sessionLabels = () =>
  site.service.listSessions(site.service.authenticate(ada.sessionToken)).sessions.map(({ label }) => label)

it('a page exchanges its code, reads the answer and revokes the handle', async () => {
  const body = exchangeBody('page', PAGE_CALLBACK, await codeFor('page', PAGE_CALLBACK))
  const answer = await exchange(body)
  expect(answer).toMatchObject({ status: 200, body: { aud: 'page', iss: 'http://accounts.example', scope: [] } })
  expect(answer.headers.get('access-control-allow-origin')).toBe(PAGE.origin)
  expect(answer.headers.get('vary')).toBe('Origin')
  // The first exchange spent the code, so the same body is now refused.
  expect(await exchange(body)).toMatchObject({ status: 400, body: { error: 'invalid_grant' } })

  const { handle } = answer.body
  const delegations = site.delegations()
  // Revoking matches the handle together with the client id. Another client gets no error, but the
  // handle stays active.
  await revoke('other', handle, { origin: 'https://other.example' })
  expect(delegations.introspect(handle, 'page')).toMatchObject({ active: true })
  expect(await revoke('page', handle)).toMatchObject({ status: 204 })
  expect(delegations.introspect(handle, 'page')).toMatchObject({ active: false, reason: 'revoked' })
  // A second revocation finds no unrevoked row, changes nothing and gives the same answer.
  expect(await revoke('page', handle)).toMatchObject({ status: 204 })
  // A page's handle hangs under Ada's own session, which must survive when the handle is revoked.
  expect(await ada.read('/v1/session')).toMatchObject({ status: 200 })
})

it('a command-line program gets a session of its own, which ends with its handle', async () => {
  const body = exchangeBody('cli', LOOPBACK_CALLBACK, await codeFor('cli', LOOPBACK_CALLBACK))
  // The empty headers matter: with an origin, a request in the name of a command-line program is
  // refused.
  const { status, headers, body: delegation } = await exchange({ ...body, device_name: "Ada's laptop" }, {})
  expect([status, headers.get('access-control-allow-origin')]).toEqual([200, null])
  expect(sessionLabels()).toContain("orvane-cli on Ada's laptop")
  expect(await revoke('cli', delegation.handle, {})).toMatchObject({ status: 204 })
  // The exact list shows two things: the program's session is gone, and the one Ada signed in with
  // is still there.
  expect(sessionLabels()).toEqual(['Unknown device'])
})

// None of these is an error. A missing name becomes null, 65 characters are one more than the
// pattern allows, a line feed lies outside its range from space to tilde, and 7 isn't a string.
it.each([
  ['no name', undefined],
  ['a name that is too long', 'a'.repeat(65)],
  ['a name with a control character', 'a\nb'],
  ['a number for a name', 7],
])('a device with %s is listed without a name', async (_about, device_name) => {
  const body = exchangeBody('cli', LOOPBACK_CALLBACK, await codeFor('cli', LOOPBACK_CALLBACK))
  const { handle } = (await exchange({ ...body, device_name }, {})).body
  expect(sessionLabels()).toContain('orvane-cli')
  // Ends the device session, or its label would still be listed and satisfy the check of the next
  // case.
  await revoke('cli', handle, {})
})

describe('refuses', () => {
  const page = exchangeBody('page', PAGE_CALLBACK)
  it.each([
    ['a page at the address of another', page, { origin: 'https://other.example' }, 403, 'forbidden'],
    ['a page without an origin', page, {}, 403, 'forbidden'],
    ['a page that claims to be a program', exchangeBody('cli', LOOPBACK_CALLBACK), PAGE, 403, 'forbidden'],
    ['a client with a backend', exchangeBody('mirel', PAGE_CALLBACK), PAGE, 400, 'invalid_client'],
    ['a page with a device', { ...page, device_name: 'a' }, PAGE, 400, 'invalid_request'],
    ['a missing nonce', { ...page, nonce: undefined }, PAGE, 400, 'invalid_request'],
    ['another kind of grant', { ...page, grant_type: 'password' }, PAGE, 400, 'invalid_request'],
    ['a form', page, { ...PAGE, 'content-type': 'text/plain' }, 415, 'unsupported_media_type'],
  ])('%s', async (_about, body, headers: Record<string, string>, status, error) => {
    const answer = await exchange(body, headers)
    expect(answer).toMatchObject({ status, body: { error } })
    // The header depends on whether the origin belongs to any registered page, not on whether the
    // request was allowed. So the page at other.example can read its 403.
    expect(answer.headers.get('access-control-allow-origin')).toBe(headers.origin ?? null)
  })
})

it('a browser gets a preflight answer only for the origins of registered pages', async () => {
  const ask = (origin: string) => site.send('OPTIONS', '/v1/public/token', { headers: { origin } })
  const { status, headers } = await ask(PAGE.origin)
  expect(status).toBe(204)
  expect(headers.get('access-control-allow-origin')).toBe(PAGE.origin)
  expect(headers.get('access-control-allow-methods')).toBe('POST')
  expect(headers.get('access-control-allow-headers')).toBe('content-type')
  // Neither origin belongs to a client of the kind 'public', and only those count for a preflight.
  for (const origin of ['https://mirel.example', 'http://127.0.0.1']) {
    const refusal = await ask(origin)
    expect([refusal.status, refusal.headers.get('access-control-allow-origin')]).toEqual([403, null])
  }
})

it('takes thirty requests a minute', async () => {
  // Earlier tests have already revoked handles from the same address. A full window has to pass
  // before the count starts afresh.
  site.clock.advance(60_000)
  const statuses = []
  // The handle was never issued, yet each request counts, because the limit is applied before the
  // handle is looked up. Requests 1 to 30 get 204 and the 31st gets 429.
  for (let count = 0; count < 31; count++) statuses.push((await revoke('page', 'h'.repeat(43))).status)
  expect(statuses).toEqual([...Array(30).fill(204), 429])
  site.clock.advance(60_000)
  expect(await revoke('page', 'h'.repeat(43))).toMatchObject({ status: 204 })
})
