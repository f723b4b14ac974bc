/*
 * Feeds lines of JSON-RPC to the MCP server and compares what it writes, with a mock in place of
 * the pipe to Agent Shield. Refusals and pings are answered within feed, while the result of a
 * tool call comes later, so tests that wait for results poll. What feed returns matters as well:
 * true means that the server reads on, false that the caller has to stop.
 */
import { expect, it, vi } from 'vitest'
import { createShieldMcpServer } from './shield-mcp-server.ts'
import type { ShieldPipeService } from './shield-pipe-service.ts'

const PROFILE = { id: 'account-1', name: 'Ada' }

function aServer() {
  const answers: Record<string, unknown>[] = []
  const call = vi.fn(async () => PROFILE)
  const service = { call } as unknown as ShieldPipeService
  const { feed } = createShieldMcpServer({ service, write: (message) => void answers.push({ ...message }) })
  const says = (message: unknown) => feed(`${JSON.stringify(message)}\n`)
  const request = (id: unknown, method: string, params?: object) => says({ jsonrpc: '2.0', id, method, params })
  return { answers, call, feed, says, request }
}

function anOpenServer() {
  const server = aServer()
  server.request(0, 'initialize', {})
  // Drops the answer to the handshake, so that a test sees only its own. The array is emptied in
  // place because the server's write goes on adding to this one.
  server.answers.length = 0
  return server
}

/**
 * The id is null where the server could not take one from the message, as with a list, a broken
 * line or an id of 1.5.
 */
const error = (code: number, message: string, id: unknown = null) => ({ jsonrpc: '2.0', id, error: { code, message } })

it.each([
  ['2025-03-26', '2025-03-26'],
  ['2099-01-01', '2025-06-18'],
])('speaks version %s as %s', (wanted, spoken) => {
  const { answers, request } = aServer()
  request(1, 'initialize', { protocolVersion: wanted })
  expect(answers).toMatchObject([{ id: 1, result: { protocolVersion: spoken, capabilities: { tools: {} } } }])
})

it('answers a ping before it knows the app, and nothing else', () => {
  const { answers, request } = aServer()
  request('a', 'ping')
  request('b', 'tools/list')
  expect(answers).toEqual([{ jsonrpc: '2.0', id: 'a', result: {} }, error(-32002, 'Server not initialised', 'b')])
})

it.each<[string, unknown, object | null]>([
  ['a list', [{ jsonrpc: '2.0', id: 1, method: 'ping' }], error(-32600, 'Batches are not supported')],
  ['no object', 7, error(-32600, 'Invalid request')],
  ['another protocol', { id: 1, method: 'ping' }, error(-32600, 'Invalid request', 1)],
  ['no method', { jsonrpc: '2.0', id: 1 }, error(-32600, 'Invalid request', 1)],
  ['half an id', { jsonrpc: '2.0', id: 1.5, method: 'ping' }, error(-32600, 'Invalid request id')],
  ['an unknown method', { jsonrpc: '2.0', id: 1, method: 'prompts/list' }, error(-32601, 'Method not found', 1)],
  [
    'an unknown tool',
    { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'sh' } },
    error(-32602, 'Unknown tool', 1),
  ],
  ['a notification', { jsonrpc: '2.0', method: 'notifications/initialized' }, null],
])('reads on after %s', (_what, message, answer) => {
  const { answers, says, request } = anOpenServer()
  expect(says(message)).toBe(true)
  // The ping proves that the connection still works. It also shows that the notification got no
  // answer, since the ping's would then not be the only one.
  request(2, 'ping')
  expect(answers).toEqual([...(answer ? [answer] : []), { jsonrpc: '2.0', id: 2, result: {} }])
})

it('runs no call twice, and takes 10,000 of them', async () => {
  const { answers, call, request } = anOpenServer()
  const profile = (id: unknown) => request(id, 'tools/call', { name: 'tavra_profile' })
  profile(1)
  profile(1)
  // The text '1' is another id than the number 1, so this call runs. No result has arrived yet,
  // which leaves the refusal as the only answer below.
  profile('1')
  expect(answers).toEqual([error(-32600, 'Replayed request id refused', 1)])
  for (let id = 2; id < 10_000; id++) profile(id)
  profile(10_000)
  expect(answers.at(-1)).toEqual(error(-32600, 'Too many calls on this connection; restart the agent', 10_000))
  // Ids 1 and '1' and the 9,998 from 2 to 9,999 make 10,000 calls. With the two refusals that is
  // 10,002 answers.
  expect(call).toHaveBeenCalledTimes(10_000)
  await expect.poll(() => answers).toHaveLength(10_002)
})

it('gives the result as text too, and takes null for no arguments', async () => {
  const { answers, call, request } = anOpenServer()
  request(1, 'tools/call', { name: 'tavra_profile', arguments: null })
  request(2, 'tools/call', { name: 'tavra_profile', arguments: [] })
  await expect.poll(() => answers).toHaveLength(2)
  expect(call).toHaveBeenCalledExactlyOnceWith('profile', {}, expect.any(Function))
  const text = `Connected to Orvane Tavra profile account-1.\n${JSON.stringify(PROFILE)}`
  // Bad arguments come back as a result marked isError, under the call's own id, and not as a
  // JSON-RPC error. The service is never asked.
  const refusal = 'INVALID_INPUT: Orvane Tavra rejected the tool arguments.'
  // Sorted by id, as the refusal need not wait for the service and may overtake the first result.
  expect(answers.toSorted((one, other) => Number(one.id) - Number(other.id))).toEqual([
    { jsonrpc: '2.0', id: 1, result: { content: [{ type: 'text', text }], structuredContent: PROFILE } },
    { jsonrpc: '2.0', id: 2, result: { isError: true, content: [{ type: 'text', text: refusal }] } },
  ])
})

/**
 * Fills the id until the whole line has exactly this many bytes. Each x is one byte, so length and
 * bytes agree.
 */
const pingOf = (bytes: number) => {
  const ping = { jsonrpc: '2.0', id: '', method: 'ping' }
  return JSON.stringify({ ...ping, id: 'x'.repeat(bytes - JSON.stringify(ping).length) })
}

it('reads lines however they arrive, up to 64 KiB', () => {
  const { answers, feed } = aServer()
  const line = pingOf(65_536)
  // The first line comes in three pieces, and its carriage return doesn't count towards the 65,536
  // bytes. The empty line gets no answer, {a} gets a parse error, and the unfinished rest waits
  // for more.
  expect([line.slice(0, 9), `${line.slice(9)}\r`, '\n\n{a}\n{"jsonrpc"'].map(feed)).toEqual([true, true, true])
  expect(answers).toMatchObject([{ result: {} }, error(-32700, 'Parse error')])
})

it.each([
  ['a whole line', `${pingOf(65_537)}\n`],
  ['its beginning', 'x'.repeat(65_537)],
])('stops at %s that is too long', (_what, text) => {
  const { answers, feed } = aServer()
  expect(feed(text)).toBe(false)
  expect(answers).toEqual([error(-32600, 'Message too large')])
})
