import { once } from 'node:events'
import { type IncomingMessage, type RequestOptions, request } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import type { TavraBridgeRequest } from '@orvane-tavra/tavra-mcp/bridge'
import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { receipt } from '../../../../packages/tavra-mcp/src/test/tool-service.ts'
import { aMcpClient } from '../../test/a-native-host.ts'
import type { NativeHostConfig } from '../config/native-host-config.ts'
import { assertHostKnowsToken } from '../host-proof/host-proof.ts'
import { createNativeHostMcpServer, MAX_HTTP_BODY } from './mcp-endpoint.ts'

const CODEX = 'codex-orvane-tavra'
const CUSTOM = 'my-agent'
/**
 * Gives each agent a token of its own that tests can work out again: `my-agent` has 8 characters
 * and gets 24 hyphens, 32 in all.
 */
const tokenOf = (clientId: string) => clientId.padEnd(32, '-')

/**
 * Port 0 lets the system choose a free one, so the real port has to be read from the server after
 * `listen`.
 */
const CONFIG: NativeHostConfig = {
  extensionIds: [],
  extensionOrigins: [],
  port: 0,
  clients: Object.fromEntries(
    [CODEX, CUSTOM].map((clientId) => [clientId, { clientId, token: tokenOf(clientId), authorizationFile: null }]),
  ),
}

/**
 * The id of the message is repeated, so that the answer belongs to the request that was asked.
 */
const aResponse = ({ id }: TavraBridgeRequest, result: unknown) => ({
  kind: 'orvane-tavra-mcp-response',
  version: 1,
  id,
  ok: true,
  result,
})

/** An endpoint on a free port. By default, the profile that it answers names the agent that asked. */
async function anEndpoint(
  answer = async (message: TavraBridgeRequest): Promise<unknown> => aResponse(message, { id: message.agentId }),
) {
  const endpoint = createNativeHostMcpServer({ channel: { request: answer }, config: CONFIG })
  await endpoint.listen()
  // `close` doesn't use `this`, so it can be handed over bare. It also copes with a server that a
  // test has closed already.
  onTestFinished(endpoint.close)
  const { port } = endpoint.server.address() as AddressInfo
  const url = `http://127.0.0.1:${port}/mcp`

  /** Sends exactly what is given: `fetch` would mend paths and hosts. */
  async function send(options: RequestOptions, body = PING) {
    // A connection kept for the next request may be ended by then.
    const address = { host: '127.0.0.1', port, path: '/mcp', agent: false }
    // The options come last and can replace the method or path. Without headers among them the
    // request carries no token, but Node still adds a correct host.
    const sent = request({ method: 'POST', ...address, ...options }).end(body)
    const [response] = (await once(sent, 'response')) as [IncomingMessage]
    return { status: response.statusCode, body: await text(response) }
  }
  const headers = {
    authorization: `Bearer ${tokenOf(CODEX)}`,
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
  }
  return { ...endpoint, port, url, send, headers }
}

const PING = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'ping' })
/**
 * Only the part with the empty result is compared, so the framing around it may vary.
 */
const PONG = { status: 200, body: expect.stringContaining('"result":{}') }

describe('the endpoint of this computer', () => {
  // The text before the first `?` must equal `/mcp` exactly, and nothing is decoded or resolved
  // first. `/mcp#?` fails because `/mcp#` is left. No token is sent, which shows that the path is
  // checked before it.
  it.each(['/', '/mcp/', '/%6dcp', '/x/../mcp', '//127.0.0.1/mcp', 'http://127.0.0.1/mcp', '/mcp#?'])(
    'is not at %s',
    async (path) => {
      const { send } = await anEndpoint()
      expect(await send({ path })).toEqual({ status: 404, body: 'Not found' })
    },
  )

  it.each([
    ['without a port', { host: '127.0.0.1' }],
    ['in capitals', { host: 'LOCALHOST:PORT' }],
    ['on another port', { host: 'localhost:1' }],
    ['of a page whose name leads to this computer', { host: 'page.example:PORT' }],
    ['of a page', { origin: 'https://page.example' }],
    ['of a page on another port', { origin: 'http://127.0.0.1:1' }],
    ['of a page without an origin', { origin: 'null' }],
    ['with a path', { origin: 'http://127.0.0.1:PORT/' }],
  ])('refuses a host or origin %s', async (_case, given) => {
    // The valid token is sent along, so a refusal can only come from the host or origin.
    const { port, send, headers } = await anEndpoint()
    // The port is known only once the endpoint listens, so `PORT` in the table is replaced here.
    const named = JSON.parse(JSON.stringify(given).replaceAll('PORT', String(port)))
    expect(await send({ headers: { ...headers, ...named } })).toEqual({ status: 403, body: 'Forbidden' })
  })

  // Node's server would by itself answer 400 to a request without a host. The endpoint turns that
  // off, and both cases get the same 403.
  it.each([
    ['no host', []],
    ['two hosts', ['host: 127.0.0.1:PORT', 'host: page.example']],
  ])('refuses a request with %s', async (_case, hosts) => {
    const { port } = await anEndpoint()
    // The two empty strings at the end produce the blank line that closes the head of the request.
    const head = ['GET /mcp HTTP/1.1', ...hosts, 'connection: close', '', ''].join('\r\n')
    const answer = await text(connect(port, '127.0.0.1').end(head.replace('PORT', String(port))))
    expect(answer).toMatch(/^HTTP\/1\.1 403 /)
    expect(answer).toMatch(/\r\n\r\nForbidden$/)
  })

  it('answers an agent, also from a page of its own address and with a query', async () => {
    const { port, send, headers } = await anEndpoint()
    const local = { host: `localhost:${port}`, origin: `http://localhost:${port}` }
    expect(await send({ path: '/mcp?from=here', headers: { ...headers, ...local } })).toEqual(PONG)
    expect((await send({ headers: { ...headers, authorization: 'Bearer of-nobody' } })).status).toBe(401)
  })

  it('proves that it knows the token of an agent, and only to programs of this computer', async () => {
    const { url, send } = await anEndpoint()
    // The second check uses a wrong token for a real agent: the host does answer, but its proof
    // doesn't match.
    for (const clientId of [CODEX, CUSTOM]) {
      await assertHostKnowsToken(url, { clientId, token: tokenOf(clientId) })
      await expect(assertHostKnowsToken(url, { clientId, token: tokenOf('another') })).rejects.toThrow(
        'another program',
      )
    }

    const ask = (challenge: string, headers = {}) =>
      send({ method: 'GET', headers: { 'orvane-tavra-host-challenge': challenge, ...headers } }, '')
    const nonce = 'n'.repeat(43)
    expect(await ask(`${CODEX} ${nonce}`)).toEqual({ status: 204, body: '' })
    expect((await ask(`${CODEX} ${nonce}`, { host: 'page.example' })).status).toBe(403)
    expect((await ask(`${CODEX} ${nonce}`, { origin: 'https://page.example' })).status).toBe(403)
    const withoutToken = await send({ method: 'GET' }, '')
    expect(withoutToken.status).toBe(401)
    // An unknown id, a name that every object inherits, a nonce of 44 characters and a missing
    // nonce. `constructor` would pass if the lookup weren't limited to own properties.
    for (const challenge of [`another ${nonce}`, `constructor ${nonce}`, `${CODEX} ${nonce}n`, CODEX]) {
      // The answer is the same as without a challenge, so it doesn't tell which ids exist.
      expect(await ask(challenge)).toEqual(withoutToken)
    }
  })

  it('takes a body of 4 MiB from agents, and not a byte more from anybody', async () => {
    const { send, headers } = await anEndpoint()
    // JSON allows spaces at the end, so the padded ping stays valid at exactly 4,194,304 bytes.
    const longest = PING.padEnd(MAX_HTTP_BODY)
    expect(await send({ headers }, longest)).toEqual(PONG)
    // At the permitted length the size is no reason to refuse, so the missing token decides.
    expect((await send({}, longest)).status).toBe(401)
    const refusal = { status: 413, body: 'Request too large' }
    expect(await send({ headers }, `${longest} `)).toEqual(refusal)
    // 16 MiB without a token: the pieces are counted but not kept, and the refusal comes after the
    // last one.
    expect(await send({}, longest.repeat(4))).toEqual(refusal)
  })

  // A web `Request` can't be built with the method TRACE. The constructor throws, and the endpoint
  // turns that into a 500.
  it('answers 500 for what is no web request', async () => {
    const { send } = await anEndpoint()
    expect(await send({ method: 'TRACE' }, '')).toEqual({ status: 500, body: 'Orvane Tavra MCP host error' })
  })

  it('asks the companion for whoever the token belongs to', async () => {
    const { url } = await anEndpoint()
    for (const clientId of [CODEX, CUSTOM]) {
      const client = await aMcpClient(url, tokenOf(clientId))
      // The default answer returns the agent id it was asked with, so this shows that the token
      // alone chose the agent.
      expect((await client.callTool({ name: 'tavra_profile' })).structuredContent).toEqual({ id: clientId })
    }
  })

  it('offers the tools that the companion can answer, and says when it is not there', async () => {
    const { url } = await anEndpoint(async () => {
      throw new OrvaneTavraMcpError('BRIDGE_UNAVAILABLE', 'The browser is closed')
    })
    const client = await aMcpClient(url, tokenOf(CODEX))
    // The list arrives although the channel fails every request, so an app can still see the tools
    // while the browser is closed.
    expect((await client.listTools()).tools.map(({ name }) => name)).toEqual([
      'tavra_profile',
      'tavra_list_access',
      'tavra_request_access',
      'tavra_use_credential',
      'tavra_recent_activity',
      'tavra_revoke_access',
    ])
    expect(await client.callTool({ name: 'tavra_profile' })).toMatchObject({
      isError: true,
      content: [{ text: 'BRIDGE_UNAVAILABLE: The browser is closed' }],
    })
  })
})

it('closes although clients read no answer, or never finish their request', async () => {
  // The purposes alone make 250 × 500 = 125,000 characters per answer, enough to fill the buffers
  // of a client that doesn't read.
  const activity = { auditEvents: [], executionReceipts: Array(250).fill({ ...receipt, purpose: 'a'.repeat(500) }) }
  const { server, port, headers, close } = await anEndpoint(async (message) => aResponse(message, activity))
  const call = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'tavra_recent_activity' } }
  const body = JSON.stringify(Array(4).fill(call))
  const head = Object.entries({ ...headers, host: `127.0.0.1:${port}`, 'content-length': body.length })
  const request = `POST /mcp HTTP/1.1\r\n${head.map((header) => `${header.join(': ')}\r\n`).join('')}\r\n${body}`

  const sockets: Socket[] = []
  // These are the server's ends of the connections, where unsent data and destruction can be
  // observed.
  server.on('connection', (socket) => sockets.push(socket))
  // The first client sends nine whole requests and reads nothing. The second leaves out the last
  // byte of the body, so the server goes on waiting for it.
  for (const sent of [request.repeat(9), request.slice(0, -1)]) {
    const client = connect(port, '127.0.0.1').on('error', () => {})
    onTestFinished(() => void client.destroy())
    client.pause().write(sent)
  }
  // Closing starts only once more than 100,000 bytes are stuck on a socket. Earlier, the test
  // could pass without a blocked answer.
  await expect.poll(() => sockets.some(({ writableLength }) => writableLength > 100_000)).toBe(true)

  // `close` gives pending answers one second and then cuts the connections, so 8 seconds leave
  // room for a slow computer.
  expect(await Promise.race([close().then(() => 'closed'), delay(8000, 'still open')])).toBe('closed')
  expect(sockets.map(({ destroyed }) => destroyed)).toEqual([true, true])
})

it.each([
  ['no channel', { config: CONFIG }, 'channel is required'],
  ['no configuration', { channel: { request: vi.fn() } }, 'config is required'],
  [
    'tokens that this computer has given up',
    { channel: { request: vi.fn() }, config: { ...CONFIG, nativeSecurityMode: 'isolated' } },
    'legacy bearer transport is disabled',
  ],
])('an endpoint is not built with %s', (_case, given, refusal) => {
  // The refusal is thrown while building, before any port is opened. The cast lets incomplete
  // arguments past the type check.
  expect(() => createNativeHostMcpServer(given as never)).toThrow(refusal)
})
