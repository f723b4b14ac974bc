/*
 * Tests the proxy against a companion that runs in the same process. The first group goes the
 * whole way: a client calls a tool, the handler passes the call to the proxy, the proxy sends a
 * request through JSON to the dispatcher, and the answer returns by the same way. The other tests
 * call the proxy directly, with a spy or a stub as its request function, to see what is sent, what
 * a lost answer becomes and how a refusal is rebuilt as an error.
 */
import { describe, expect, it, vi } from 'vitest'
import { OrvaneTavraMcpError } from '../errors.ts'
import { connect } from '../test/clients.ts'
import { approval, aToolService, auditEvent, grant, receipt } from '../test/tool-service.ts'
import { createOrvaneTavraMcpHandler } from '../transports/http-handlers.ts'
import { dispatchTavraBridgeRequest, type TavraBridgeRequest, type TavraBridgeService } from './bridge.ts'
import { type BridgeProxyOptions, OrvaneTavraBridgeProxyService } from './bridge-proxy.ts'

/**
 * The part that answers written by hand have in common. The id is added for each request, since
 * the proxy checks a response against the id that it has just sent.
 */
const response = { kind: 'orvane-tavra-mcp-response', version: 1 }
const use = { grantId: 'grant-1', itemId: 'item-1' }

function aProxy(request: BridgeProxyOptions['request'], idFactory?: () => string) {
  return new OrvaneTavraBridgeProxyService({ request, agentId: 'codex', idFactory })
}

/** Messages go to the companion and back as JSON. */
function companion(over: Partial<TavraBridgeService> = {}) {
  // The overrides come last, so a test replaces single methods and keeps the rest. The cast lets
  // them return fragments that the type would not accept.
  const service = { ...aToolService(), listWebMcpTools: () => null, ...over } as TavraBridgeService
  // Going through text drops members that are undefined and leaves no object shared by both sides,
  // so neither can lean on something that JSON does not carry.
  return async (message: TavraBridgeRequest) =>
    JSON.parse(JSON.stringify(await dispatchTavraBridgeRequest(service, JSON.parse(JSON.stringify(message)))))
}

describe('an AI client on the other side of the bridge', () => {
  const connectTo = async (over: Partial<TavraBridgeService> = {}) => {
    const client = await connect(createOrvaneTavraMcpHandler({ service: aProxy(companion(over)) }), 'legacy')
    return (name: string, given: Record<string, unknown> = {}) => client.callTool({ name, arguments: given })
  }

  // The tools refuse an answer that doesn't fit their schemas.
  it('gets the result of every tool that the bridge carries', async () => {
    const call = await connectTo()
    const access = { site: 'https://bank.example', purpose: 'Read the balance', operation: 'use' }
    // Each case holds the tool, its arguments and the part of the structured result that must come
    // back.
    const cases: [string, Record<string, unknown>, object][] = [
      ['tavra_profile', {}, { id: 'account-1', name: 'Orvane Tavra account' }],
      ['tavra_list_access', { includeInactive: true }, { grants: [grant] }],
      ['tavra_request_access', access, { status: 'pending', requestId: 'request-1' }],
      ['tavra_use_credential', use, { status: 'succeeded', receipt }],
      ['tavra_recent_activity', { limit: 5 }, { auditEvents: [auditEvent], executionReceipts: [receipt] }],
      ['tavra_revoke_access', { grantId: 'grant-1' }, { revoked: true, grant: { ...grant, status: 'revoked' } }],
    ]
    for (const [name, given, result] of cases) {
      // The name is given as the message, so a failure tells which tool of the loop it was.
      expect(await call(name, given), name).toMatchObject({ structuredContent: result })
    }
  })

  it('gets the result of a use that waits for the owner, and of records that say next to nothing', async () => {
    // The two ids are the only members of an approval, a receipt or a log line for which the
    // bridge has no substitute. A record with nothing else must still come out complete enough for
    // the schemas of the tools.
    const { id, grantId } = approval
    const waiting = { status: 'awaiting_approval', operationHandle: 'op-1', approval: { id, grantId } }
    const call = await connectTo({
      useCredential: () => waiting,
      recentActivity: () => ({ auditEvents: [{ id, grantId }], executionReceipts: [{ id, grantId }] }),
    })
    expect(await call('tavra_use_credential', use)).toMatchObject({ structuredContent: waiting })
    expect(await call('tavra_recent_activity')).toMatchObject({ structuredContent: { executionReceipts: [{ id }] } })
  })

  it('reads a refusal in the words of the companion', async () => {
    const refused = new OrvaneTavraMcpError('VAULT_LOCKED', 'Orvane Tavra is locked')
    // The rejection crosses as an answer that is not ok. The proxy turns it back into an error
    // with the same code and message, and the client gets a result marked as an error.
    const call = await connectTo({ profile: () => Promise.reject(refused) })
    const content = [{ type: 'text', text: 'VAULT_LOCKED: Orvane Tavra is locked' }]
    expect(await call('tavra_profile')).toEqual({ isError: true, content })
  })
})

it('each call sends one request with an id of its own', async () => {
  const request = vi.fn(companion())
  // The proxy takes requestKey out before the parameters are checked. If it stayed in, the check
  // would refuse the call, because the bridge knows only grantId, itemId and operationHandle for a
  // use.
  await aProxy(request, () => 'fresh').useCredential({ ...use, requestKey: 'mcp-request-1' })
  expect(request).toHaveBeenCalledExactlyOnceWith({
    kind: 'orvane-tavra-mcp-request',
    version: 1,
    id: 'mcp-bridge-fresh',
    agentId: 'codex',
    method: 'useCredential',
    params: use,
  })

  const proxy = aProxy(request)
  // Both calls are under way together, so a shared id would leave no way to tell their answers
  // apart.
  await Promise.all([proxy.profile(), proxy.profile()])
  // The spy still holds the call made with the fixed id above, so the first entry is skipped.
  const [one, other] = request.mock.calls.slice(1).map(([{ id }]) => id)
  expect(one).toMatch(/^mcp-bridge-[0-9a-f-]{36}$/)
  expect(other).not.toBe(one)
})

it('nothing is sent for arguments that the bridge does not carry', async () => {
  const request = vi.fn(companion())
  // The parameters are checked before an id is made or anything is delivered, so the refusal comes
  // from this side of the bridge.
  await expect(aProxy(request).useCredential({ ...use, site: 'https://bank.example' })).rejects.toMatchObject({
    code: 'INVALID_INPUT',
    message: 'useCredential contains unsupported arguments',
  })
  expect(request).not.toHaveBeenCalled()
})

it('a use whose answer was lost is never told as failed', async () => {
  const lost = new OrvaneTavraMcpError('BRIDGE_UNAVAILABLE', 'native messaging input ended')
  // The delivery itself fails here, which says nothing about whether the companion had already
  // acted.
  const proxy = aProxy(() => Promise.reject(lost))
  await expect(proxy.useCredential(use)).rejects.toMatchObject({
    code: 'USE_RESULT_UNKNOWN',
    message:
      'Orvane Tavra lost the credential-use result. Check tavra_recent_activity before retrying so a completed use is not repeated.',
  })
  // A list can be asked for again without consequences, so the very same error object comes
  // through, not a translated one.
  await expect(proxy.listAccess()).rejects.toBe(lost)
})

it('a refusal of a newer companion keeps its code, and neither part of it is long', async () => {
  // The emoji takes two UTF-16 units, which makes the message 501 units long. A cut at 500 falls
  // between its halves, and the replacement character stands where the first half would be left.
  const error = { code: 'C'.repeat(100), message: `${'m'.repeat(499)}😀` }
  const refused = aProxy(async ({ id }) => ({ ...response, id, ok: false, error })).profile()
  await expect(refused).rejects.toBeInstanceOf(OrvaneTavraMcpError)
  // Half a character would make the answer unreadable for some clients.
  await expect(refused).rejects.toMatchObject({ code: 'C'.repeat(80), message: `${'m'.repeat(499)}\ufffd` })
})

// The id factory is null and not undefined, because undefined would bring in the default factory
// and the constructor would not complain.
it.each([
  ['request', { request: undefined }, 'request is required'],
  ['agent', { agentId: 'a b' }, 'agentId is required'],
  ['source of ids', { idFactory: null }, 'idFactory is required'],
])('a proxy needs a usable %s', (_what, over, message) => {
  // The bad value is spread over a good one, so just one option is wrong in each case; an explicit
  // undefined also replaces the working request.
  const options = { request: companion(), agentId: 'codex', ...over } as unknown as BridgeProxyOptions
  expect(() => new OrvaneTavraBridgeProxyService(options)).toThrow(message)
})
