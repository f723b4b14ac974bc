/*
 * Sends requests through `createDesktopVaultFetch` to a real HTTP server on this computer, and
 * through a replaced `fetchImpl` where a test must see that nothing is sent or needs an answer of
 * its own making. Each test may set `answer`, which the server calls for every request, while
 * `requests` and `connections` record what arrived. Failed requests are compared with one and the
 * same error, whatever the cause.
 */
import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { createDesktopVaultFetch } from './desktop-vault-fetch.ts'

const MIB = 1024 * 1024
const UNAVAILABLE = new Error('Vault service unavailable.')

let answer: RequestListener
let requests: string[]
/**
 * Unlike `requests`, this isn't reset between tests, so only a difference between two readings
 * means something.
 */
let connections = 0
const server = createServer((request, response) => {
  requests.push(`${request.method} ${request.url}`)
  answer(request, response)
}).on('connection', () => connections++)
let origin: string

beforeAll(async () => {
  // Port 0 lets the system pick a free port, so `origin` is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  // Kept-alive connections and answers that never end could otherwise keep the server from
  // closing.
  server.closeAllConnections()
  server.close()
})
beforeEach(() => {
  requests = []
  answer = (_request, response) => response.end('{"ok":true}')
})

const aTransport = (options: object = {}) => createDesktopVaultFetch({ origin, ...options })

describe('a transport is made', () => {
  it.each([
    ['no address', 'vault.example'],
    ['nothing', undefined],
  ])('only for an address: %s', (_about, wrong) => {
    expect(() => aTransport({ origin: wrong })).toThrow(new TypeError('Trusted vault origin required'))
  })

  // The numbers lie just past a limit, such as 17 requests or 120,001 ms. A bare `?` or `#` is
  // refused as well, although `URL` reports an empty `search` and `hash` for them.
  it.each([
    ['plain HTTP to another computer', { origin: 'http://vault.example' }],
    ['plain HTTP to a name of this one', { origin: 'http://localhost:4174' }],
    ['another scheme', { origin: 'ftp://127.0.0.1' }],
    ['a user name', { origin: 'https://ada@vault.example' }],
    ['a password', { origin: 'https://:pw@vault.example' }],
    ['a path', { origin: 'https://vault.example/vault' }],
    ['a query', { origin: 'https://vault.example/?' }],
    ['a fragment', { origin: 'https://vault.example/#' }],
    ['more bytes than allowed', { maxBytes: 16 * MIB + 1 }],
    ['no bytes', { maxBytes: 0 }],
    ['half a request', { maxPending: 1.5 }],
    ['more requests than allowed', { maxPending: 17 }],
    ['more time than allowed', { timeoutMs: 120_001 }],
    ['a time that is no number', { timeoutMs: '30' }],
  ])('never with %s', (_about, wrong) => {
    expect(() => aTransport(wrong)).toThrow(new TypeError('Trusted vault transport required'))
  })

  it('for a server elsewhere or on this computer', () => {
    // Plain HTTP passes only with a loopback address written as a number; `localhost` is refused
    // above. A single slash at the end doesn't count as a path.
    for (const right of [
      'https://vault.example',
      'https://vault.example:8443/',
      'http://127.0.0.1:4174',
      'http://[::1]:4174',
    ]) {
      expect(aTransport({ origin: right }).cancelAll).toBeTypeOf('function')
    }
  })
})

describe('a request', () => {
  it('brings back status and bytes, and no header of the server', async () => {
    answer = (_request, response) => {
      response.writeHead(409, { 'content-type': 'text/html', 'set-cookie': 'a=b', 'x-other': 'c' })
      response.end('{"error":"revision_conflict"}')
    }
    const response = await aTransport()(`${origin}/api/items/a`, { method: 'PUT', body: '{}' })
    expect(response.status).toBe(409)
    // The whole list is compared, so any header passed on from the server would fail the test. The
    // content type is JSON although the server said HTML.
    expect([...response.headers]).toEqual([
      ['cache-control', 'no-store'],
      ['content-type', 'application/json'],
    ])
    expect(await response.json()).toEqual({ error: 'revision_conflict' })
    expect(requests).toEqual(['PUT /api/items/a'])
  })

  it('can have an answer without a body', async () => {
    // A `Response` with status 204 can't be constructed with a body, not even an empty one, so the
    // transport has to pass `null`.
    answer = (_request, response) => response.writeHead(204).end()
    const response = await aTransport()(`${origin}/api/sync?after=0`)
    expect([response.status, response.body, response.headers.get('cache-control')]).toEqual([204, null, 'no-store'])
  })

  it('leaves the connection open for the next one', async () => {
    const send = aTransport()
    await send(`${origin}/api/one`)
    // Counted after the first request, since that one may have to open a connection.
    const before = connections
    for (const path of ['two', 'three']) await (await send(`${origin}/api/${path}`)).json()
    expect(connections).toBe(before)
  })

  // The addresses are functions because this table is built before the server has a port. `%2e%2e`
  // counts as `..` when a URL is parsed, so that path becomes `/oauth/token`. The long body has
  // only 35 characters, but 33 × 3 + 2 = 101 bytes, one more than the 100 allowed.
  it.each<[string, (url: string) => string, RequestInit?]>([
    ['to no address', () => '/api/sync'],
    ['to another server', () => 'https://vault.example/api/sync'],
    ['to another port', () => 'http://127.0.0.1:1/api/sync'],
    ['with a user name', (url) => `${url.replace('//', '//ada@')}/api/sync`],
    ['with a fragment', (url) => `${url}/api/sync#`],
    ['outside the API', (url) => `${url}/api`],
    ['that leaves the API', (url) => `${url}/api/%2e%2e/oauth/token`],
    ['with a body that is no text', (url) => `${url}/api/items/a`, { method: 'PUT', body: new Uint8Array(1) }],
    ['with too long a body', (url) => `${url}/api/items/a`, { method: 'PUT', body: `${'€'.repeat(33)}aa` }],
    ['that is cancelled already', (url) => `${url}/api/sync`, { signal: AbortSignal.abort() }],
  ])('%s is never sent', async (_about, address, init) => {
    const fetchImpl = vi.fn(async () => new Response('{}'))
    await expect(aTransport({ maxBytes: 100, fetchImpl })(address(origin), init)).rejects.toEqual(UNAVAILABLE)
    expect(fetchImpl).not.toHaveBeenCalled()
  })

  // The limit is 100 bytes here. The answer without a length is never ended, so it has to fail
  // while its bytes are counted, not at its end. The gzip answer is shorter than the limit until
  // it is unpacked.
  it.each<[string, RequestListener]>([
    ['a redirect', (_request, response) => response.writeHead(302, { location: '/api/other' }).end()],
    ['a redirect to nowhere', (_request, response) => response.writeHead(302).end()],
    ['more bytes than announced', (_request, response) => response.end('a'.repeat(101))],
    ['more bytes, without their number', (_request, response) => void response.write('a'.repeat(101))],
    [
      'few bytes that unpack to many',
      (_request, response) => response.setHeader('content-encoding', 'gzip').end(gzipSync('a'.repeat(101))),
    ],
    ['no whole answer', (_request, response) => response.write('a', () => response.destroy())],
    ['no answer', (_request, response) => response.destroy()],
  ])('fails when the server sends %s', async (_about, listener) => {
    answer = listener
    await expect(aTransport({ maxBytes: 100 })(`${origin}/api/sync`)).rejects.toEqual(UNAVAILABLE)
    // One request means that the redirect wasn't followed and that nothing was tried again.
    expect(requests).toHaveLength(1)
  })

  // The body itself is short and whole, so only the announced length can be the reason. `16777217`
  // is 16 MiB and one byte, and `5, 5` is how two headers of the same name are joined.
  it.each(['1e3', '', '-1', '16777217', '5, 5'])('fails when the length is said to be "%s"', async (length) => {
    const headers = new Headers({ 'content-length': length })
    const fetchImpl = async () => ({ status: 200, headers, body: new Response('{}').body }) as Response
    await expect(aTransport({ fetchImpl })(`${origin}/api/sync`)).rejects.toEqual(UNAVAILABLE)
  })

  // These answers have 600,000 and 400,000 bytes, far below 16 MiB, so the limit on bytes isn't
  // what stops them.
  it.each([
    ['so many parts', '{},'.repeat(200_000)],
    ['so many levels', '['.repeat(400_000)],
  ])('fails when the answer has %s that reading them would hold up the main process', async (_about, parts) => {
    answer = (_request, response) => response.end(parts)
    await expect(aTransport()(`${origin}/api/sync`)).rejects.toEqual(UNAVAILABLE)
  })

  it('may have the longest answer, and not a byte more', async () => {
    const send = aTransport()
    const part = 'a'.repeat(4 * MIB)
    for (const [rest, outcome] of [
      ['', 16 * MIB],
      ['a', UNAVAILABLE],
    ] as const) {
      answer = (_request, response) => {
        // Four parts of 4 MiB are exactly 16 MiB, so the single `a` at the end goes over the
        // limit.
        for (let n = 0; n < 4; n++) response.write(part)
        response.end(rest)
      }
      const size = send(`${origin}/api/sync`).then(async (response) => (await response.arrayBuffer()).byteLength)
      // The error becomes a value, so that one comparison serves both outcomes.
      expect(await size.catch((error) => error)).toEqual(outcome)
    }
  })
})

describe('a server that hangs', () => {
  /** How far the answers have come. */
  const hangs: [string, RequestListener][] = [
    ['before its answer', () => {}],
    ['in the middle of it', (_request, response) => void response.write('{"changes":[')],
  ]

  it.each(hangs)('%s is given up: by the caller, by a lock and after a while', async (_about, listener) => {
    answer = listener
    const send = aTransport()
    const caller = new AbortController()
    const byCaller = send(`${origin}/api/sync`, { signal: caller.signal })
    // Waits until the request has arrived. Aborting sooner could test a request that was never
    // sent.
    await expect.poll(() => requests).toHaveLength(1)
    caller.abort()
    await expect(byCaller).rejects.toEqual(UNAVAILABLE)

    const byLock = [send(`${origin}/api/sync`), send(`${origin}/api/sync`)]
    send.cancelAll()
    for (const request of byLock) await expect(request).rejects.toEqual(UNAVAILABLE)
    await expect(aTransport({ timeoutMs: 200 })(`${origin}/api/sync`)).rejects.toEqual(UNAVAILABLE)

    // The same transport is used again: `cancelAll` ends the requests under way, but doesn't shut
    // the transport.
    answer = (_request, response) => response.end('{}')
    expect((await send(`${origin}/api/sync`)).status).toBe(200)
  })

  it('gets no seventeenth request, and the next one once there is room', async () => {
    // This promise never settles and ignores the abort signal, so the transport itself has to
    // reject the callers.
    const fetchImpl = vi.fn(() => new Promise<Response>(() => {}))
    const send = aTransport({ fetchImpl })
    // The `catch` is attached at once, so the later cancellation leaves no rejection unhandled.
    const all = Array.from({ length: 16 }, () => send(`${origin}/api/sync`).catch((error) => error))
    await expect(send(`${origin}/api/sync`)).rejects.toEqual(UNAVAILABLE)
    expect(fetchImpl).toHaveBeenCalledTimes(16)
    send.cancelAll()
    expect(await Promise.all(all)).toEqual(Array(16).fill(UNAVAILABLE))
    // There is room again although the 16 earlier calls of `fetchImpl` never settled, so a
    // cancelled request must give up its place by itself.
    fetchImpl.mockResolvedValueOnce(new Response('{}'))
    expect((await send(`${origin}/api/sync`)).status).toBe(200)
  })
})
