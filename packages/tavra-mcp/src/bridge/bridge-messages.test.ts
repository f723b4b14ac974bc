/*
 * Checks both ends of the bridge: the companion, which turns a request into a response, and the
 * reader, which checks that response before it is used. A mocked service stands behind
 * `dispatchTavraBridgeRequest`, so the tests see what reaches it and what comes back. `request`
 * and `response` are valid messages, and most cases change one field of them. Comparisons are
 * strict where a field too many would matter, since both ends must drop what an agent may not see.
 */
import { expect, it, vi } from 'vitest'
import { OrvaneTavraMcpError } from '../errors.ts'
import { aToolService, grant } from '../test/tool-service.ts'
import {
  assertTavraBridgeResponse,
  dispatchTavraBridgeRequest,
  MAX_BRIDGE_BYTES,
  type TavraBridgeService,
  tavraBridgeHello,
} from './bridge.ts'

const request = { kind: 'orvane-tavra-mcp-request', version: 1, id: 'r-1', agentId: 'codex', method: 'profile' }
const response = { kind: 'orvane-tavra-mcp-response', version: 1, id: 'r-1' }
const INVALID_RESPONSE = 'Invalid Orvane Tavra bridge response'

function aService(over: Partial<TavraBridgeService> = {}): TavraBridgeService {
  return { ...aToolService(), listWebMcpTools: vi.fn(), ...over } as TavraBridgeService
}

it('the companion answers a request with what its service has found', async () => {
  // The service returns more than agents may see. `toStrictEqual` below fails if `recoveryKey` is
  // still in the result.
  const profile = vi.fn(async () => ({ id: 'account-1', recoveryKey: 'secret' }))
  const listAccess = vi.fn(() => ({ grants: [] }))
  const listWebMcpTools = vi.fn()
  const service = aService({ profile, listAccess, listWebMcpTools })

  const result = { id: 'account-1' }
  expect(await dispatchTavraBridgeRequest(service, request)).toStrictEqual({ ...response, ok: true, result })
  // The empty list means a call without arguments; one with `undefined` would fail. `profile` and
  // `listWebMcpTools` take no parameters, while `listAccess` gets those of the request.
  expect(profile).toHaveBeenCalledExactlyOnceWith()
  await dispatchTavraBridgeRequest(service, { ...request, method: 'listWebMcpTools' })
  expect(listWebMcpTools).toHaveBeenCalledExactlyOnceWith()
  const params = { includeInactive: true }
  await dispatchTavraBridgeRequest(service, { ...request, method: 'listAccess', params })
  expect(listAccess).toHaveBeenCalledExactlyOnceWith(params)
})

const IDENTITY = 'Invalid Orvane Tavra bridge request identity'

// The third column is the id of the answer: the request's own where it can be used, otherwise
// `invalid-request`, as with no message or an id of 161 characters. `constructor` is a name that
// plain objects inherit, so a careless lookup would take it for a method.
it.each<[string, unknown, string, string]>([
  ['no message', null, 'invalid-request', 'Invalid Orvane Tavra bridge request'],
  ['another kind', { ...request, kind: response.kind }, 'r-1', 'Invalid Orvane Tavra bridge request'],
  ['another version', { ...request, version: '1' }, 'r-1', 'Invalid Orvane Tavra bridge request'],
  ['a long id', { ...request, id: 'r'.repeat(161) }, 'invalid-request', IDENTITY],
  ['an unknown method', { ...request, method: 'constructor' }, 'r-1', IDENTITY],
  ['no agent', { ...request, agentId: '' }, 'r-1', IDENTITY],
])('the companion answers even %s', async (_what, message, id, text) => {
  const error = { code: 'BRIDGE_PROTOCOL_ERROR', message: text }
  expect(await dispatchTavraBridgeRequest(aService(), message)).toStrictEqual({ ...response, id, ok: false, error })
})

it('of an unexpected failure, nothing leaves the companion', async () => {
  // The message of an ordinary error could hold anything, so a fixed sentence replaces it. An
  // `OrvaneTavraMcpError` keeps its code and message, as the second case shows.
  const profile = () => Promise.reject(new Error('no key for correct horse battery staple'))
  const locked = () => Promise.reject(new OrvaneTavraMcpError('VAULT_LOCKED', 'Orvane Tavra is locked'))
  expect(await dispatchTavraBridgeRequest(aService({ profile }), request)).toMatchObject({
    error: { code: 'TAVRA_MCP_BRIDGE_ERROR', message: 'Orvane Tavra could not complete this request' },
  })
  expect(await dispatchTavraBridgeRequest(aService({ profile: locked }), request)).toMatchObject({
    error: { code: 'VAULT_LOCKED', message: 'Orvane Tavra is locked' },
  })
})

it('a response is never longer than what the native host reads', async () => {
  const answerWith = (count: number, purpose: string) => {
    // There are `count` grants without a purpose and one more that carries it, so the length of
    // the response can be set to the byte.
    const grants = [...Array(count).fill({ ...grant, purpose: '' }), { ...grant, purpose }]
    const service = aService({ listAccess: () => ({ grants }) })
    return dispatchTavraBridgeRequest(service, { ...request, method: 'listAccess' })
  }
  const bytesWith = async (count: number) => Buffer.byteLength(JSON.stringify(await answerWith(count, '')))
  const shortest = await bytesWith(0)
  // Two grants less one grant, which also counts the comma between them.
  const grantBytes = (await bytesWith(1)) - shortest
  const count = Math.floor((MAX_BRIDGE_BYTES - shortest) / grantBytes)
  // As many whole grants as fit are taken, and `rest` is what is still free. Each `p` is one byte,
  // so `rest` of them bring the response to exactly 262144 bytes, which is allowed, and one more
  // is too many.
  const rest = MAX_BRIDGE_BYTES - (await bytesWith(count))

  expect(await answerWith(count, 'p'.repeat(rest))).toMatchObject({ ok: true })
  expect(await answerWith(count, 'p'.repeat(rest + 1))).toMatchObject({
    error: { code: 'BRIDGE_RESULT_TOO_LARGE', message: 'Orvane Tavra returned too much bridge data' },
  })
})

it('a response is read as strictly as a request', () => {
  const error = { code: 'GRANT_REVOKED', message: 'The account owner has revoked this grant.' }
  const result = { id: 'account-1', recoveryKey: 'secret' }
  const read = (given: unknown) => assertTavraBridgeResponse(given, 'r-1', 'profile')

  expect(read({ ...response, ok: true, result })).toStrictEqual({ ok: true, result: { id: 'account-1' } })
  expect(read({ ...response, ok: false, error: { ...error, stack: 'x' } })).toStrictEqual({ ok: false, error })
  // These fail in one and the same check. A message that doesn't fit the schema is read as
  // undefined, whose id can't equal `r-1`, just as `r-2` doesn't. The entry without `ok` fails
  // because that field decides which form applies.
  for (const broken of [
    null,
    { ...response, ok: 1, result },
    { ...response, error },
    { ...response, ok: false, error: { ...error, code: 7 } },
    { ...response, ok: false, error: { ...error, message: null } },
    { ...response, ok: true, result, id: 'r-2' },
    { ...response, ok: true, result, version: 2 },
    { ...response, ok: true, result, kind: request.kind },
  ]) {
    expect(() => read(broken)).toThrow(
      expect.objectContaining({ code: 'BRIDGE_PROTOCOL_ERROR', message: INVALID_RESPONSE }),
    )
  }
  // Without the method it isn't known which fields of the result may stay. An error needs no
  // method, as it is returned before this check.
  expect(() => assertTavraBridgeResponse({ ...response, ok: true, result }, 'r-1')).toThrow(
    'Bridge response method is required',
  )
})

it('the companion greets with the agents that it serves', () => {
  // The doubled `b` is dropped, and the order of first appearance stays: b, a, b becomes b, a.
  expect(tavraBridgeHello({ agentIds: ['b', 'a', 'b'], unlocked: true })).toStrictEqual({
    kind: 'orvane-tavra-mcp-hello',
    version: 1,
    agentIds: ['b', 'a'],
    unlocked: true,
  })
  // `Array(1)` has a hole, which `every` would skip. Copied through a Set it becomes `undefined`
  // and is refused. The string is no array and counts as an empty list, although it could be
  // iterated.
  for (const agentIds of [[], ['a', 'a b'], Array(1), 'abc']) {
    expect(() => tavraBridgeHello({ agentIds: agentIds as string[], unlocked: true })).toThrow('agentIds are invalid')
  }
})
