/*
 * Runs the breach check against a local HTTP server that answers like the public list. The server
 * records what arrives and how many requests overlap, and answers with the current `status` and a
 * range built from `BREACHED`. The tests then compare the reported logins, and also what was sent.
 * `requests` and `status` are shared, so they are reset before each test.
 */
import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { checkBreachedPasswords } from './breach-check.ts'
import { aLogin } from './test/a-login.ts'

// Stands in for the public list, and keeps the requests as they arrive.
const requests: { request: IncomingMessage; body: string }[] = []
let open = 0
let mostAtOnce = 0
let status = 200
const server = createServer(async (request, response) => {
  mostAtOnce = Math.max(mostAtOnce, ++open)
  requests.push({ request, body: await text(request) })
  // Holds the request open for a moment, so that requests sent in parallel would overlap and raise
  // `mostAtOnce` above 1.
  await new Promise((resolve) => setTimeout(resolve, 5))
  open--
  response.writeHead(status).end(rangeOf(request.url!.slice(-5)))
})
let endpoint: string
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}/range/`
})
afterAll(() => {
  // `close` alone waits for connections that are still active, so these are ended first.
  server.closeAllConnections()
  server.close()
})
beforeEach(() => {
  requests.length = 0
  status = 200
})

const BREACHED = { hunter2: 17_000, 'password-79': 3, 'password-333': 40, pässword: 3 }
const sha1 = (password: string) => createHash('sha1').update(password).digest('hex').toUpperCase()

/** What the list answers, with every other suffix in lower case and with padding that counts 0. */
function rangeOf(prefix: string): string {
  // A lone match is row 0 and comes in lower case, so it is found only if the check ignores case.
  // In the range that two passwords share, "password-333" is row 1 and stays in upper case.
  const lines = Object.entries(BREACHED)
    .map(([password, count]) => ({ digest: sha1(password), count }))
    .filter(({ digest }) => digest.startsWith(prefix))
    .map(({ digest, count }, row) => `${row % 2 ? digest.slice(5) : digest.slice(5).toLowerCase()}:${count}`)
  // The 35 zeros stand for a breached password that nobody saved. The suffix that counts 0 does
  // match a saved login in its own range, and must still not be reported.
  return [`${'0'.repeat(35)}:5`, ...lines, `${sha1('never breached').slice(5)}:0`, ''].join('\r\n')
}

it('finds the breached passwords, the most frequent first', async () => {
  const items = [
    aLogin('1', { password: 'never breached' }),
    aLogin('2', { password: 'password-79' }),
    aLogin('3', { password: 'hunter2', title: '' }),
    aLogin('4', { password: 'pässword' }),
    aLogin('5', { password: 'password-333' }),
    aLogin('6', { password: 'hunter2' }),
    aLogin('7', { password: 'hunter2' }, '__system-1'),
  ]
  // Equal counts keep the order in which their passwords first occur among the items, so 2 comes
  // before 4. Item 7 has a breached password too, but lies in an internal vault.
  expect(await checkBreachedPasswords(items, { endpoint })).toEqual([
    { itemId: '3', title: 'Untitled', breachCount: 17_000 },
    { itemId: '6', title: 'Login 6', breachCount: 17_000 },
    { itemId: '5', title: 'Login 5', breachCount: 40 },
    { itemId: '2', title: 'Login 2', breachCount: 3 },
    { itemId: '4', title: 'Login 4', breachCount: 3 },
  ])
  // "password-333" has the same prefix as "password-79", and two logins have the same password. The order tells nothing.
  const prefixes = ['never breached', 'password-79', 'hunter2', 'pässword'].map((password) =>
    sha1(password).slice(0, 5),
  )
  // Seven items give six saved logins, five digests and four prefixes, hence four requests.
  expect(requests.map(({ request }) => request.url)).toEqual(prefixes.sort().map((prefix) => `/range/${prefix}`))
  expect(mostAtOnce).toBe(1)
})

it('sends five digits of a digest, and nothing else about the person', async () => {
  const fetchImpl = vi.fn(fetch)
  await checkBreachedPasswords([aLogin('1', { password: 'hunter2', username: 'ada' })], { endpoint, fetchImpl })
  expect(requests).toHaveLength(1)
  const { request, body } = requests[0]!
  expect([request.method, request.url, body]).toEqual(['GET', '/range/F3BBB', ''])
  expect(request.headers['add-padding']).toBe('true')
  expect(JSON.stringify(request.rawHeaders)).not.toMatch(/ada|hunter2|F3BBB/i)
  // These only matter in a page: Node has no cookies, referrer or cache to leave out.
  expect(fetchImpl.mock.lastCall![1]).toMatchObject({
    credentials: 'omit',
    referrerPolicy: 'no-referrer',
    cache: 'no-store',
  })
})

it('sends no request when no login has a password', async () => {
  expect(await checkBreachedPasswords([aLogin('1', { password: '' })], { endpoint })).toEqual([])
  expect(requests).toEqual([])
})

it('fails when one of its requests fails', async () => {
  const items = [aLogin('1', { password: 'hunter2' }), aLogin('2', { password: 'password-79' })]
  // The two passwords have different prefixes, so a check that went on after the first failure
  // would send a second request.
  status = 503
  await expect(checkBreachedPasswords(items, { endpoint })).rejects.toThrow('breach check failed (HTTP 503)')
  expect(requests).toHaveLength(1)

  // The same error object has to come back, unwrapped, so that a caller can recognise its own
  // reason for stopping.
  const offline = new TypeError('offline')
  const fetchImpl = () => Promise.reject(offline)
  await expect(checkBreachedPasswords(items, { fetchImpl })).rejects.toBe(offline)
})
