/*
 * Checks over HTTP which account routes answer, to whom, and with what refusal. One server and one
 * signed-up person, ada, serve nearly all tests, and her bearer has to stay valid to the end, so
 * the test that signs out uses a session of its own. The cases go from what anybody may read,
 * through malformed bodies and the rules for a bearer, to the origin checks on deleting an
 * account. The last test starts a second server with the default settings, where these routes do
 * not exist.
 */
import { request } from 'node:http'
import { json } from 'node:stream/consumers'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../test/test-server.ts'
import { anAccountService } from './test/an-account-service.ts'

const accounts = anAccountService()
let server: TestServer
let bearer: { authorization: string }
let accountId: string
beforeAll(async () => {
  // The outbox lets the tests read mail over HTTP. The web origin is the one that the deletion
  // tests count as our page.
  const auth = { mode: 'accounts', accounts: accounts.service, devOutbox: accounts.outbox } as const
  server = await startTestServer({ store: accounts.store, auth, webOrigin: 'http://vault.example' })
  // Signing up also leaves a mail to ada in the outbox, which the first table of tests looks for.
  const issued = await accounts.signUp('ada@example.org')
  bearer = { authorization: `Bearer ${issued.sessionToken}` }
  accountId = issued.accountId
})
afterAll(async () => {
  accounts.service.close()
  await server.stop()
})

const invalid = (message: string) => ({ error: 'invalid_request', message })
const unauthorised = { error: 'unauthorised', message: 'unauthorised' }
const notFound = { error: 'not_found' }

// The outbox is asked for ADA and finds the mail to ada, so the case of an address does not
// matter. The other address has had no mail and gets null, not an error.
it.each([
  [
    'how people sign in',
    '/api/auth/config',
    { mode: 'accounts', opaque: { suite: 'ristretto255', keyStretching: 'memory-constrained' } },
  ],
  ['an empty outbox', '/api/dev/outbox?email=nobody%40example.org', { message: null }],
  ['the newest mail to an address', '/api/dev/outbox?email=ADA%40example.org', { message: { to: 'ada@example.org' } }],
])('anybody may read %s', async (_about, path, body) => {
  expect(await server.send('GET', path, { as: null })).toMatchObject({ status: 200, body })
})

describe('before anybody is signed in', () => {
  // All of these are valid JSON but not plain objects. null and lists matter most, since `typeof`
  // calls them objects too.
  it.each([
    ['signup/start', 'null'],
    ['signup/register', '[]'],
    ['signup/finish', 'null'],
    ['login/start', '"text"'],
    ['login/finish', '7'],
    ['login/two-step', 'null'],
  ])('%s refuses %s as a body', async (path, body) => {
    const answer = await server.send('POST', `/api/auth/${path}`, { as: null, body })
    expect(answer).toMatchObject({ status: 400, body: invalid('invalid request body') })
  })

  it('the outbox needs an address', async () => {
    const answer = await server.send('GET', '/api/dev/outbox', { as: null })
    expect(answer).toMatchObject({ status: 400, body: invalid('enter a valid email address') })
  })
})

describe('a session', () => {
  // The header values are functions because the table is built before beforeAll has run, when the
  // account id and the bearer are not yet set. They are called inside the test.
  it.each([
    ['its own bearer', {}, 200],
    ['its own account named as well', { 'x-orvane-tavra-user': () => accountId }, 200],
    ['another account named', { 'x-orvane-tavra-user': () => 'acct-eve' }, 401],
    ["an agent's bearer", { authorization: () => `Bearer ota_${'a'.repeat(43)}` }, 401],
    ["a machine's bearer", { authorization: () => `Bearer ot_tok_${'a'.repeat(43)}` }, 401],
    ['another scheme', { authorization: () => bearer.authorization.replace('Bearer', 'bearer') }, 401],
  ])('with %s', async (_about, changes, status) => {
    const changed = Object.entries(changes).map(([name, value]) => [name, value()])
    const headers = { ...bearer, ...Object.fromEntries(changed) }
    expect((await server.send('GET', '/api/auth/session', { as: null, headers })).status).toBe(status)
  })

  // The same request gets 404 with a session and 401 without one, so somebody who is not signed in
  // cannot find out which routes exist.
  it.each([
    ['POST', '/api/auth/session'],
    ['GET', '/api/auth/logout'],
    ['GET', '/api/auth/login/start'],
    ['POST', '/api/auth/deletions'],
  ])('finds nothing under %s %s', async (method, path) => {
    expect(await server.send(method, path, { as: null, headers: bearer })).toMatchObject({
      status: 404,
      body: notFound,
    })
    expect(await server.send(method, path, { as: null })).toMatchObject({ status: 401, body: unauthorised })
  })

  // The order of steps is the point here: the headers arrive with a valid session, the session
  // ends, and only then is the body sent. An answer of 401 shows that the session is looked at
  // after the body has arrived.
  it.each([
    ['POST', '/api/auth/credentials/start'],
    ['PUT', '/api/key-bundle'],
    ['PUT', '/api/items/bank'],
    ['PUT', '/api/sharing/vaults/home/rotate'],
  ])('is checked again after a body that took its time: %s %s', async (method, path) => {
    // A second session, so that ending it leaves the shared bearer alone.
    const issued = accounts.signIn('ada@example.org')
    const token = 'sessionToken' in issued ? issued.sessionToken : ''
    const headers = { authorization: `Bearer ${token}`, expect: '100-continue' }
    const slow = request(server.url + path, { method, headers })
    // Node would otherwise hold the headers back until the body is written, and the wait for
    // 'continue' would never end.
    slow.flushHeaders()
    await new Promise((resolve) => slow.once('continue', resolve))
    accounts.service.logout(accounts.sessionOf(issued))
    slow.end('{}')
    const response = await new Promise<import('node:http').IncomingMessage>((resolve) => slow.once('response', resolve))
    expect([response.statusCode, await json(response)]).toEqual([401, unauthorised])
  })
})

describe('the deletion of an account', () => {
  const foreign = { status: 403, body: { error: 'forbidden', message: 'request origin is not allowed' } }
  const refused = (message: string) => ({ status: 400, body: invalid(message) })
  // An empty body passes the checks of origin and fields and fails at the first OPAQUE message.
  // This answer therefore means that the request was let through, without a real sign-in being
  // needed.
  const reached = refused('startLoginRequest is not a valid OPAQUE message')

  // A matching origin is not enough when the browser marks the request as cross-site, while
  // same-site is accepted. A request with neither header does not come from a page and is let
  // through to the checks of the body.
  it.each([
    ["another site's page", { origin: 'http://elsewhere.example' }, {}, foreign],
    [
      'a cross-site request that names our page',
      { origin: 'http://vault.example', 'sec-fetch-site': 'cross-site' },
      {},
      foreign,
    ],
    ['our page', { origin: 'http://vault.example', 'sec-fetch-site': 'same-site' }, {}, reached],
    ['a program that is no browser', {}, {}, reached],
    ['a list', {}, [], refused('invalid request body')],
    ['an unknown field', {}, { all: '' }, refused('account deletion request contains an unsupported field')],
  ])('answers %s', async (_about, headers, body, answer) => {
    const sent = { as: null, headers: { ...bearer, ...headers }, body }
    expect(await server.send('POST', '/api/auth/account/delete/start', sent)).toMatchObject(answer)
  })
})

it('with the development token there are no accounts', async () => {
  const developing = await startTestServer()
  for (const [method, path] of [
    ['POST', '/api/auth/signup/start'],
    ['GET', '/api/auth/session'],
    ['GET', '/api/dev/outbox'],
  ] as const) {
    // With the default credentials the routes are unknown; without any, the refusal comes first
    // and says nothing about the route.
    expect(await developing.send(method, path)).toMatchObject({ status: 404, body: notFound })
    expect(await developing.send(method, path, { as: null })).toMatchObject({ status: 401, body: unauthorised })
  }
  await developing.stop()
})
