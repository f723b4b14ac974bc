/*
 * Runs the fetch against a real HTTPS server on the loopback address, whose certificate is issued
 * for client.example. The agent of the tests stands between the two: it asks the `lookup` it is
 * given for the addresses, records them in `connectedTo`, and then connects to the local server
 * instead. A test that gets as far as a request sets `answer` first. Server, agent and spy are
 * shared, so the tests have to run one after another.
 */
import { once } from 'node:events'
import type { RequestListener } from 'node:http'
import { Agent, createServer, type Server } from 'node:https'
import type { AddressInfo, TcpNetConnectOpts } from 'node:net'
import { connect } from 'node:tls'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { aCertificateAuthority } from '../../../test/certificates.ts'
import { fetchClientMetadataDocument } from './fetch-client-metadata.ts'

const URL_OF_CLIENT = new URL('https://client.example/app.json?version=2')
const PUBLIC = ['93.184.215.14', '2606:2800:21f:cb07:6820:80da:af6b:8b2c']

let server: Server
let answer: RequestListener
/** Makes the connections to the public addresses lead to the server of the test. */
let agent: Agent
const connectedTo = vi.fn()

beforeAll(async () => {
  const { issue } = await aCertificateAuthority()
  const { ca, ...identity } = await issue({ type: 'dns', value: 'client.example' })
  // Reads `answer` anew at each request, so a test can swap the listener while the server keeps
  // running.
  server = createServer(identity, (request, response) => answer(request, response))
  // Port 0 lets the system pick a free port, which can only be read once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  agent = new Agent()
  agent.createConnection = (options) => {
    const { lookup, host, port: asked } = options as TcpNetConnectOpts
    lookup!(host!, { all: true }, (_error, addresses) => connectedTo(asked, addresses))
    return connect({ port, host: '127.0.0.1', servername: host, ca })
  }
})
afterAll(() => {
  server.closeAllConnections()
  server.close()
})

const fetchDocument = (options: object = {}) =>
  fetchClientMetadataDocument(URL_OF_CLIENT, { agent, resolve: async () => PUBLIC, ...options })

it('fetches the document from the addresses that were checked, and from no other', async () => {
  answer = ({ url, headers }, response) => {
    response.setHeader('content-type', 'application/json').end(JSON.stringify({ url, ...headers }))
  }
  const resolve = vi.fn(async () => PUBLIC)
  const { contentType, text } = await fetchDocument({ resolve })
  expect(contentType).toBe('application/json')
  expect(JSON.parse(text)).toMatchObject({
    url: '/app.json?version=2',
    host: 'client.example',
    accept: 'application/json',
    'user-agent': 'OrvaneTavra-OAuth/1',
  })
  expect(resolve).toHaveBeenCalledTimes(1)
  const addresses = PUBLIC.map((address, n) => ({ address, family: n === 0 ? 4 : 6 }))
  // The URL names no port, so https asks for 443. The spy isn't cleared here, so this holds only
  // while no earlier test connects.
  expect(connectedTo).toHaveBeenCalledExactlyOnceWith(443, addresses)
})

it.each([
  ['no address', []],
  ['one private address among others', [...PUBLIC, '10.0.0.1']],
  ['a private address inside an IPv6 one', ['::ffff:169.254.169.254']],
])('never connects to a host with %s', async (_about, addresses) => {
  connectedTo.mockClear()
  const resolve = async () => addresses
  await expect(fetchDocument({ resolve })).rejects.toThrow('client metadata host is not a public address')
  expect(connectedTo).not.toHaveBeenCalled()
})

// 16_385 bytes are one more than the default limit. The server that breaks off promises 9 bytes
// and sends 1. The one that never ends lets the time run out while the body is read, the one that
// never begins while the response is awaited.
it.each<[string, RequestListener, string]>([
  [
    'sends it elsewhere',
    (_, response) => response.writeHead(302, { location: 'https://client.example/other' }).end('moved'),
    'client metadata fetch returned 302',
  ],
  ['sends too much', (_, response) => response.end('a'.repeat(16_385)), 'client metadata document is too large'],
  [
    'breaks off',
    (_, response) => response.writeHead(200, { 'content-length': 9 }).write('a', () => response.destroy()),
    'aborted',
  ],
  ['never ends', (_, response) => response.write('a'), 'client metadata fetch timed out'],
  ['never begins', () => {}, 'client metadata fetch timed out'],
])('gives up on a server that %s, and closes the connection', async (_what, listener, refusal) => {
  const closed = new Promise((resolve) => {
    answer = (request, response) => {
      request.socket.once('close', resolve)
      listener(request, response)
    }
  })
  // Long enough for a busy computer to send its request.
  const options = refusal.endsWith('timed out') ? { timeoutMs: 500 } : {}
  await expect(fetchDocument(options)).rejects.toThrow(refusal)
  // Settles when the server's side sees the socket close. A fetch that left it open would make the
  // test hang here.
  await closed
})

it('takes a document of exactly 16 KiB, and gives up on a name server that never answers', async () => {
  answer = (_, response) => response.end('a'.repeat(16_384))
  expect((await fetchDocument()).text).toHaveLength(16_384)
  // This promise never settles, so only the timer can end the race.
  const resolve = () => new Promise<never>(() => {})
  await expect(fetchDocument({ resolve, timeoutMs: 50 })).rejects.toThrow('client metadata fetch timed out')
})
