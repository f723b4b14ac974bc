/*
 * Starts real servers and checks, from outside, which gate answers a request and in what order the
 * gates stand. Most tests share one server, started before the first of them and stopped after the
 * last. Tests that need other settings start a server of their own under a local name and stop it
 * themselves. Ordinary requests go through `send`, while `exchange` writes raw text to a socket,
 * for targets and headers that an HTTP client would tidy up or refuse.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { proofOf, startTestServer, type TestServer } from '../../test/test-server.ts'
import { anAccountService } from '../accounts/test/an-account-service.ts'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

/** Sends text as it is and returns everything that comes back until the server closes the connection. */
async function exchange(text: string, port = server.port) {
  const socket = connect(port, '127.0.0.1')
  let answer = ''
  socket.on('data', (chunk) => {
    answer += chunk
  })
  // Ends only the writing half, so the answer can still arrive. The wait that follows rejects when
  // the socket reports an error, such as a reset.
  socket.end(text)
  await once(socket, 'close')
  return answer
}

/**
 * The target goes in without any escaping. `connection: close` makes the server hang up after its
 * answer, which `exchange` waits for.
 */
const requestFor = (target: string, method = 'GET') =>
  `${method} ${target} HTTP/1.1\r\nhost: vault\r\nconnection: close\r\n\r\n`

const notFound = { error: 'not_found' }
const unauthorised = { error: 'unauthorised', message: 'unauthorised' }

// `trustProxy` lets the forwarded header set the address; otherwise every attempt would count for
// the local one. After 20 rounds, 2001:db8::ffff:1 is refused because it shares the groups
// 2001:db8:0:0 with the earlier addresses, while 2001:db8:1::1 differs in the third group. The
// IPv4 addresses are written as IPv6 and would fall into one network if they were not told apart.
// Each attempt has a new email, so repeating one can't explain the 429.
it('counts attempts from all addresses of an IPv6 network together, and those from each IPv4 address alone', async () => {
  const accounts = anAccountService()
  const auth = { mode: 'accounts', accounts: accounts.service, trustProxy: true } as const
  const { send, stop } = await startTestServer({ store: accounts.store, auth })
  let people = 0
  const signUpFrom = async (address: string) => {
    const body = { email: `person-${++people}@example.org` }
    return (await send('POST', '/api/auth/signup/start', { headers: { 'x-forwarded-for': address }, body })).status
  }
  for (let count = 1; count <= 20; count++) {
    expect(await signUpFrom(`2001:db8::${count}`)).toBe(200)
    expect(await signUpFrom(`::ffff:192.0.2.${count}`)).toBe(200)
  }
  expect(await signUpFrom('2001:db8::ffff:1')).toBe(429)
  expect(await signUpFrom('2001:db8:1::1')).toBe(200)
  expect(await signUpFrom('::ffff:192.0.2.21')).toBe(200)
  accounts.service.close()
  await stop()
})

describe('the gates', () => {
  // In dev-token mode the whole header is compared with the one development token, so this one
  // fails with 401 before the route policy is asked.
  const machine = { authorization: 'Bearer ot_tok_ci_aaaa' }

  // Nobody proves who they are here, so the status shows which gate answered. Services that are
  // off give 404 before the proof is asked for, but an unknown path gets as far as the proof and
  // gives 401, which doesn't tell strangers whether a route exists.
  it.each([
    ['the health probe', 'GET', '/healthz', {}, 204, ''],
    ['another method on the health probe', 'POST', '/healthz', {}, 401, unauthorised],
    ["the relay's own path", 'POST', '/internal/relay/verify', {}, 404, notFound],
    ['the token issuer while it is off', 'POST', '/api/privacy-pass/token-request', {}, 404, notFound],
    ['the hosted MCP endpoint while it is off', 'POST', '/mcp', {}, 404, notFound],
    ['a cloud path while tickets are off', 'GET', '/api/agent/v1/stop-epoch', {}, 404, notFound],
    ['the accounts site while it is off', 'GET', '/v1/session', {}, 404, { version: 1, error: 'not_found' }],
    ['how people sign in here', 'GET', '/api/auth/config', {}, 200, { mode: 'dev-token' }],
    ['an unknown path without a proof', 'GET', '/api/nothing', {}, 401, unauthorised],
    ['a machine token, even on a public path', 'GET', '/healthz', machine, 401, unauthorised],
    ['a machine token on a preflight', 'OPTIONS', '/api/sync', machine, 401, unauthorised],
  ])('%s', async (_about, method, path, headers, status, body) => {
    expect(await server.send(method, path, { as: null, headers })).toMatchObject({ status, body })
  })

  it.each([
    ['an unknown path', 'GET', '/api/nothing'],
    ['a known path under another method', 'DELETE', '/api/key-bundle'],
    ['a trailing slash', 'GET', '/api/sync/'],
    ['another letter case', 'GET', '/api/Sync'],
    ['a path value with a character that ids have not', 'PUT', '/api/items/a%20b'],
    ['a path value that is too long', 'PUT', `/api/items/${'a'.repeat(129)}`],
  ])('for a known user, %s is not found', async (_about, method, path) => {
    expect(await server.send(method, path)).toMatchObject({ status: 404, body: notFound })
  })

  // The token is compared before the user is looked at, hence 400 and not 401.
  it.each([
    ['no user', { authorization: proofOf('ada').authorization }],
    ['no possible user', proofOf('ada lovelace')],
  ])('the right token with %s is a bad request', async (_about, headers) => {
    const message = 'x-orvane-tavra-user must be an opaque id'
    const answer = await server.send('GET', '/api/sync', { as: null, headers })
    expect(answer).toMatchObject({ status: 400, body: { error: 'invalid_request', message } })
  })

  // A parser would turn the second target into /healthz and answer 204. Taken literally, it
  // matches no route and needs a proof, and the third still begins with the relay's prefix.
  it('takes the path as it was received', async () => {
    expect(await exchange(requestFor('/healthz?probe=1'))).toMatch(/^HTTP\/1.1 204 /)
    expect(await exchange(requestFor('/api/../healthz'))).toMatch(/^HTTP\/1.1 401 /)
    expect(await exchange(requestFor('/internal/relay/../../healthz'))).toMatch(/^HTTP\/1.1 404 /)
  })
})

describe('with an https web origin', () => {
  const webOrigin = 'https://vault.example'

  // The forwarded protocol counts for nothing here, as `trustProxy` isn't set. The open sign-in
  // route is refused too, since this gate stands before the routes, while the health probe is
  // answered earlier.
  it('answers under /api/ over HTTPS only', async () => {
    const server = await startTestServer({ webOrigin })
    const refusal = { status: 403, body: { error: 'forbidden', message: 'HTTPS is required' } }
    const headers = { 'x-forwarded-proto': 'https' }
    expect(await server.send('GET', '/api/sync', { headers })).toMatchObject(refusal)
    expect(await server.send('GET', '/api/auth/config')).toMatchObject(refusal)
    expect(await server.send('GET', '/healthz')).toMatchObject({ status: 204 })
    await server.stop()
  })

  // The 200 shows that letter case doesn't matter and that a later "http" in the list doesn't undo
  // the first entry.
  it('believes a trusted proxy', async () => {
    const auth = { mode: 'dev-token', token: 'token', trustProxy: true } as const
    const server = await startTestServer({ webOrigin, auth })
    const headers = { 'x-forwarded-proto': 'HTTPS, http' }
    expect(await server.send('GET', '/api/auth/config', { headers })).toMatchObject({ status: 200 })
    await server.stop()
  })
})

describe('pages of the web vault', () => {
  const usual = 'GET,PUT,POST,OPTIONS'
  const withDelete = 'GET,PUT,POST,DELETE,OPTIONS'

  // DELETE is offered by the path's beginning, without looking for a route. /api/machines lacks
  // the final slash of that prefix, and the last path only starts with the same letters as the
  // relay routes.
  it.each([
    ['/api/items/login', usual],
    ['/api/machines', usual],
    ['/api/machines/mach_1/revoke', withDelete],
    ['/api/agent/v1/relay-routes', withDelete],
    ['/api/agent/v1/relay-routes/0f', withDelete],
    ['/api/agent/v1/relay-routes-of-old', usual],
  ])('may ask for %s with %s', async (path, methods) => {
    const { status, headers } = await server.send('OPTIONS', path, { as: null })
    expect(status).toBe(204)
    expect(headers.get('access-control-allow-methods')).toBe(methods)
    expect(headers.get('cache-control')).toBe('no-store')
  })

  // The header names the web vault's origin whoever asks, so a browser keeps the answer from other
  // pages. Refusals need it as well, or the web vault couldn't read why it was refused.
  it('may read answers and refusals, and no other page may', async () => {
    for (const as of ['ada', null]) {
      const { headers } = await server.send('GET', '/api/sync', {
        as,
        headers: { origin: 'https://elsewhere.example' },
      })
      expect(headers.get('access-control-allow-origin')).toBe('http://127.0.0.1:4173')
      expect(headers.get('cache-control')).toBe('no-store')
    }
  })

  it.each(['/healthz', '/v1/session'])("can't read the answers of %s", async (path) => {
    const { headers } = await server.send('GET', path)
    expect([...headers.keys()].filter((name) => name.startsWith('access-control-'))).toEqual([])
  })
})

describe('requests that nobody would send in good faith', () => {
  const { authorization } = proofOf('ada')
  const proof = `authorization: ${authorization}\r\nx-orvane-tavra-user: ada\r\n`

  // Node joins the two user headers into "ada, eve", which is no opaque id, but keeps only the
  // first of two `authorization` headers, here "no". HEAD isn't treated as GET and finds no route.
  // The asterisk is answered as a preflight, before any proof.
  it.each([
    ['two slashes', requestFor('//'), 401],
    ['half an address', requestFor('http://['), 401],
    ['an asterisk', requestFor('*', 'OPTIONS'), 204],
    ['a broken escape', requestFor('/api/sync?after=%'), 401],
    ['an upgrade', `GET /healthz HTTP/1.1\r\nhost: a\r\nconnection: upgrade\r\nupgrade: websocket\r\n\r\n`, 204],
    ['a HEAD request', `HEAD /api/sync HTTP/1.1\r\nhost: a\r\nconnection: close\r\n${proof}\r\n`, 404],
    [
      'two users',
      `GET /api/sync HTTP/1.1\r\nhost: a\r\nconnection: close\r\n${proof}x-orvane-tavra-user: eve\r\n\r\n`,
      400,
    ],
    ['two tokens', `GET /api/sync HTTP/1.1\r\nhost: a\r\nconnection: close\r\nauthorization: no\r\n${proof}\r\n`, 401],
    ['no HTTP at all', 'hello\r\n\r\n', 400],
  ])('%s gets an answer', async (_about, text, status) => {
    expect(await exchange(text)).toMatch(new RegExp(`^HTTP/1.1 ${status} `))
  })

  // The closing request differs from the 50 probes, so its 401 in last place proves the order. A
  // flood may end in a reset, which counts as no answers.
  it('some requests sent ahead are answered in their order, and a flood of them ends the connection', async () => {
    const probe = 'GET /healthz HTTP/1.1\r\nhost: a\r\n\r\n'
    const statuses = (answers: string) => answers.match(/(?<=^HTTP\/1.1 )\d+/gm)
    expect(statuses(await exchange(probe.repeat(50) + requestFor('//')))).toEqual([...Array(50).fill('204'), '401'])
    const flood = await exchange(probe.repeat(1000)).catch(() => 'connection reset')
    expect(statuses(flood)?.length ?? 0).toBeLessThan(1000)
  })

  // The body promises 1000 bytes and brings one. What these clients get back doesn't matter; the
  // probe at the end shows that the server still runs.
  it('a body that breaks off, a tunnel and a client that leaves do no harm', async () => {
    const start = `PUT /api/items/login HTTP/1.1\r\nhost: a\r\n${proof}content-length: 1000\r\n\r\n{`
    await exchange(start)
    await exchange(requestFor('elsewhere:443', 'CONNECT'))
    const leaving = connect(server.port, '127.0.0.1')
    leaving.write(start, () => leaving.resetAndDestroy())
    await once(leaving, 'close')
    expect(await server.send('GET', '/healthz')).toMatchObject({ status: 204 })
  })
})
