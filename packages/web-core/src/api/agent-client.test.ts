/*
 * Checks the agent calls of the API client without a network: what each one sends, and how it
 * reads good, missing and foreign answers. All tests share one client, whose transport notes each
 * request in `sent` and replies with whatever `answer` holds at that moment. A test therefore sets
 * `answer` before it calls, and looks at the result or at `sent` afterwards. Both are reset before
 * each test, so the order of the requests within one test is all that counts.
 */
import type { AccessGrant, ExecutionReceipt, VaultApproval, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { beforeEach, expect, it } from 'vitest'
import type { AgentUseRequest, AgentUseReservationRequest, AgentUseResult, PassportRow } from '../records/index.ts'
import { OrvaneTavraApi } from './client.ts'

let sent: { line: string; body: string; knowsApprovals: boolean }[] = []
/**
 * Read anew for each request, so a test can swap the whole object or only its body between two
 * calls.
 */
let answer = { status: 200, body: '' }

const api = new OrvaneTavraApi({
  baseUrl: 'https://vault.example',
  async fetchImpl(url, init) {
    // A request of the platform refuses what no server could get, such as a body that is read.
    const request = new Request(url, init)
    // Rejects with the signal's own reason, as the platform's fetch does for a signal that is
    // already aborted. It comes before the push, so an aborted request leaves no trace in `sent`.
    request.signal.throwIfAborted()
    // The path keeps its percent-encoding, which lets the table prove that ids are escaped: "a/b"
    // has to arrive as "a%2Fb", a single segment. Unescaped, it would show up as two.
    const { pathname, search } = new URL(request.url)
    sent.push({
      line: `${request.method} ${pathname}${search}`,
      body: await request.text(),
      knowsApprovals: request.headers.get('x-orvane-tavra-approval-contract') === '2',
    })
    // Built for each request, because the body of a Response can be read only once.
    return new Response(answer.body, { status: answer.status })
  },
})

beforeEach(() => {
  sent = []
  // Has something for each kind of reader in the table below: `record` for single records,
  // `records` for lists, `version` and `epoch` for the stop epoch. Without one of them, calls that
  // check their answer would reject before the request is compared.
  answer = { status: 200, body: '{"version":1,"epoch":4,"record":{},"records":[]}' }
})

// The client doesn't look into records, so the tests send the smallest ones that can be told apart.
const grant = { id: 'grant/1' } as AccessGrant
const approval = { kind: 'vaultApproval' } as VaultApproval
const event = { kind: 'vaultAuditEvent' } as VaultAuditEvent
const receipt = { kind: 'vaultExecutionReceipt' } as ExecutionReceipt
const reservation = { runId: 'run-1' } as AgentUseReservationRequest
const use = { grantId: 'grant-1' } as AgentUseRequest
const result: AgentUseResult = { version: 1, status: 'succeeded' }
const limits = { version: 1, dailySpendLimitCents: 5000, agentUsesPerMinute: 30 } as const
const rows: PassportRow[] = [{ targetType: 'item', targetId: 'bank', operation: 'USE', mode: 'ask' }]
/**
 * Has only the required fields; the rows below spread it and add the optional ones.
 */
const issued = { agentId: 'bot', label: 'Laptop', channel: 'mcp' } as const
/**
 * Written just as toISOString() writes it, milliseconds included, since the relay rows expect that
 * form. Their other input, 20:00 at +08:00, is the same instant: 20 - 8 = 12:00 UTC.
 */
const noon = '2027-01-01T12:00:00.000Z'

// biome-ignore format: a table reads by its columns
it.each<[string, () => Promise<unknown>, object | null]>([
  ['GET /api/agent/grants', () => api.listAgentGrants(), null],
  ['GET /api/agent/grants', () => api.listAgentGrantsWithBindings(), null],
  ['GET /api/agent/grants/a%2Fb', () => api.getAgentGrant('a/b'), null],
  ['PUT /api/agent/grants/grant%2F1', () => api.putAgentGrant(grant), { record: grant, ifRevision: null }],
  ['PUT /api/agent/grants/grant%2F1', () => api.putAgentGrant(grant, 3), { record: grant, ifRevision: 3 }],
  ['POST /api/agent/grants/a%2Fb/revoke', () => api.revokeAgentGrant('a/b'), null],
  ['POST /api/agent/grants/a%2Fb/reserve', () => api.reserveAgentGrantUse('a/b', reservation), reservation],
  ['GET /api/agent/approvals', () => api.listAgentApprovals(), null],
  ['GET /api/agent/approvals?status=pending', () => api.listAgentApprovals('pending'), null],
  ['POST /api/agent/approvals', () => api.requestAgentApproval(approval), { record: approval }],
  ['PUT /api/agent/approvals/a%2Fb', () => api.decideAgentApproval('a/b', 'deny'), { decision: 'deny' }],
  ['POST /api/agent/approvals/a%2Fb/consume', () => api.consumeAgentApproval('a/b'), {}],
  ['GET /api/agent/audit?limit=100', () => api.listAgentAudit(), null],
  ['GET /api/agent/audit?limit=50&channel=mcp', () => api.listAgentAudit(50, { channel: 'mcp', agent: '' }), null],
  [
    'GET /api/agent/audit?limit=100&agent=a+bot&agentUid=uid-1&result=denied&from=2027-01-01T12%3A00%3A00.000Z&to=2027-01-02',
    () => api.listAgentAudit(100, { to: '2027-01-02', from: noon, result: 'denied', agentUid: 'uid-1', agent: 'a bot' }),
    null,
  ],
  ['POST /api/agent/audit', () => api.appendAgentAudit(event), { record: event }],
  ['GET /api/agent/receipts?limit=100', () => api.listAgentReceipts(), null],
  ['GET /api/agent/receipts?limit=7', () => api.listAgentReceipts(7), null],
  ['POST /api/agent/receipts', () => api.saveAgentReceipt(receipt), { record: receipt }],
  ['GET /api/agent/v1/account-limits', () => api.getAccountGrantLimits(), null],
  ['PUT /api/agent/v1/account-limits', () => api.setAccountGrantLimits(limits), limits],
  ['GET /api/agent/v1/shield-status', () => api.getAgentShieldStatus(), null],
  ['POST /api/agent/v1/use', () => api.useAgentGrant(use), use],
  ['POST /api/agent/v1/use/handle/result', () => api.reportAgentUseResult('handle', result), result],
  ['POST /api/agent/v1/stop-all', () => api.stopAllAgents(), { version: 1 }],
  ['POST /api/agent/v1/credentials', () => api.issueAgentCredential(issued), { version: 1, ...issued }],
  [
    'POST /api/agent/v1/credentials',
    () => api.issueAgentCredential({ ...issued, expiresInDays: 0, replaces: null }),
    { version: 1, ...issued, expiresInDays: 0 },
  ],
  [
    'POST /api/agent/v1/credentials',
    () => api.issueAgentCredential({ overlapHours: 24, replaces: 'old', expiresInDays: 90, ...issued }),
    { version: 1, ...issued, expiresInDays: 90, replaces: 'old', overlapHours: 24 },
  ],
  ['GET /api/agent/v1/credentials', () => api.listAgentCredentials(), null],
  ['POST /api/agent/v1/credentials/a%2Fb/revoke', () => api.revokeAgentCredential('a/b'), null],
  ['POST /api/agent/v1/self-revoke', () => api.selfRevokeAgentCredential(), null],
  ['GET /api/agent/v1/passports/a%2Fb', () => api.listAgentPassportVersions('a/b'), null],
  ['GET /api/agent/v1/passports/a%2Fb/access', () => api.listAgentPassportAccess('a/b'), null],
  ['POST /api/agent/v1/passports/a%2Fb', () => api.saveAgentPassport('a/b', rows), { version: 1, rows }],
  ['POST /api/agent/v1/passports/a%2Fb', () => api.saveAgentPassport('a/b', rows, 2), { version: 1, rows, baseVersion: 2 }],
  ['GET /api/agent/v1/access-requests', () => api.listAgentAccessRequests(), null],
  ['GET /api/agent/v1/access-requests/a%2Fb', () => api.getAgentAccessRequest('a/b'), null],
  [
    'POST /api/agent/v1/access-requests/a%2Fb/approve',
    () => api.approveAgentAccessRequest('a/b', grant),
    { record: grant, ifRevision: null },
  ],
  ['POST /api/agent/v1/access-requests/a%2Fb/deny', () => api.denyAgentAccessRequest('a/b'), {}],
  ['GET /api/agent/v1/stop-epoch', () => api.getStopEpoch(), null],
  ['GET /api/agent/v1/stop-epoch', () => api.getStopEpoch({ since: 3 }), null],
  ['GET /api/agent/v1/stop-epoch?wait=25&since=0', () => api.getStopEpoch({ wait: 25 }), null],
  ['GET /api/agent/v1/stop-epoch?wait=25&since=3', () => api.getStopEpoch({ wait: 25, since: 3 }), null],
  [
    'POST /api/agent/v1/relay-routes',
    () => api.createRelayRoute({ expiresAt: Date.parse(noon) }),
    { version: 1, expiresAt: noon },
  ],
  [
    'POST /api/agent/v1/relay-routes',
    () => api.createRelayRoute({ expiresAt: '2027-01-01T20:00+08:00', installId: 'desk' }),
    { version: 1, expiresAt: noon, installId: 'desk' },
  ],
  ['DELETE /api/agent/v1/relay-routes?installId=a%2Fb', () => api.deleteRelayRoutesForInstall('a/b'), null],
  ['DELETE /api/agent/v1/relay-routes/a%2Fb', () => api.deleteRelayRoute('a/b'), null],
])('sends %s', async (line, call, body) => {
  await call()
  // Only these two calls send the approval header, so for the other rows this is false and the
  // header has to be absent.
  const knowsApprovals = line.endsWith('/reserve') || line.endsWith('/v1/use')
  // Comparing the whole array also proves that there was exactly one request. The body is compared
  // as text, so the order of keys counts: one credentials row passes `overlapHours` first and
  // still expects it last. Keys that are undefined vanish in JSON, which is why `replaces: null`
  // leaves nothing behind. A null in the table means no body at all, whereas {} is truthy and
  // expects "{}".
  expect(sent).toEqual([{ line, body: body ? JSON.stringify(body) : '', knowsApprovals }])
})

it('returns the whole answer, or only the record or records that were asked for', async () => {
  // `record` and `records` carry different ids, so a call that unwraps the wrong one is caught.
  answer.body = '{"version":1,"record":{"id":"a"},"records":[{"id":"b"}],"bindings":{"b":"uid-1"}}'
  expect(await api.revokeAgentGrant('a')).toMatchObject({ version: 1, record: { id: 'a' } })
  expect(await api.getAgentGrant('a')).toEqual({ id: 'a' })
  expect(await api.denyAgentAccessRequest('a')).toEqual({ id: 'a' })
  expect(await api.listAgentGrants()).toEqual([{ id: 'b' }])
  expect(await api.listAgentGrantsWithBindings()).toEqual({ records: [{ id: 'b' }], bindings: { b: 'uid-1' } })

  // An answer without bindings has to give an empty object, so that callers can look up an id
  // without a check.
  answer.body = '{"records":[]}'
  expect(await api.listAgentGrantsWithBindings()).toEqual({ records: [], bindings: {} })
})

it('reads a missing grant as null, and other missing things as failures', async () => {
  // The same 404 means null to one call and an error to the other, whose `code` has to be the
  // body's `error`.
  answer = { status: 404, body: '{"error":"not_found"}' }
  expect(await api.getAgentGrant('grant-1')).toBeNull()
  await expect(api.getAgentAccessRequest('request-1')).rejects.toMatchObject({ status: 404, code: 'not_found' })
})

it.each<[string, () => Promise<unknown>]>([
  ['no grants', () => api.listAgentGrants()],
  ['no grants and bindings', () => api.listAgentGrantsWithBindings()],
  ['no such grant', () => api.getAgentGrant('grant-1')],
  ['no such request', () => api.getAgentAccessRequest('request-1')],
  ['a denied request', () => api.denyAgentAccessRequest('request-1')],
])('never reads %s from an answer that is not the vault server’s', async (_what, read) => {
  // The first two are not JSON, the next two lack the fields, and the last has both fields with
  // values of the wrong kind. The status is 200 throughout, so only the content can give them
  // away.
  for (const body of ['<h1>Sign in to the network</h1>', '', '{}', '[]', '{"record":null,"records":{}}']) {
    answer = { status: 200, body }
    await expect(read()).rejects.toThrow('The answer did not come from the vault server.')
  }
  // A 404 that comes with a page says nothing about the grant. Even getAgentGrant has to reject
  // here, or a proxy's error page would pass for "there is no such grant".
  answer = { status: 404, body: '<h1>No such page</h1>' }
  await expect(read()).rejects.toMatchObject({ status: 404 })
})

// These calls hand on the whole answer without unwrapping a record. If a page passed for success
// here, an owner would believe that agents were stopped although the server never heard of it.
it.each<[string, () => Promise<unknown>]>([
  ['a revoked grant', () => api.revokeAgentGrant('grant-1')],
  ['stopped agents', () => api.stopAllAgents()],
  ['a lower limit', () => api.setAccountGrantLimits(limits)],
  ['a revoked credential', () => api.selfRevokeAgentCredential()],
  ['a deleted route', () => api.deleteRelayRoute('route-1')],
])("does not take a proxy's page for the server's answer: %s", async (_case, call) => {
  answer.body = '<h1>Sign in to the network</h1>'
  await expect(call()).rejects.toThrow('The answer did not come from the vault server.')
})

it('reads the stop epoch alone, and only from a sound answer', async () => {
  // Zero is the lowest valid epoch and must not be taken for a missing one. The extra field has to
  // be dropped.
  answer.body = '{"version":1,"epoch":0,"more":true}'
  expect(await api.getStopEpoch()).toEqual({ version: 1, epoch: 0 })

  // Each of the first three breaks one condition: below zero, not whole, wrong version. The last
  // is not JSON, and has to end in the same error.
  for (const body of ['{"version":1,"epoch":-1}', '{"version":1,"epoch":1.5}', '{"version":2,"epoch":1}', '<h1>']) {
    answer.body = body
    await expect(api.getStopEpoch()).rejects.toEqual(new Error('bad_stop_epoch'))
  }
})

it('hands its abort signal to the transport', async () => {
  const left = new Error('left the page')
  // toBe asks for the very same object, so the client may not wrap the reason of the abort in an
  // error of its own.
  await expect(api.getStopEpoch({ wait: 25, signal: AbortSignal.abort(left) })).rejects.toBe(left)
})

it('asks for no route with an invalid time', async () => {
  // The RangeError comes from toISOString() on an invalid date. As the method is async, it arrives
  // as a rejection and not as a throw at the call.
  await expect(api.createRelayRoute({ expiresAt: 'tomorrow' })).rejects.toThrow(RangeError)
  // The time is converted before anything is sent, so the server never sees the request.
  expect(sent).toEqual([])
})

it('reports no write about agents as one that the vault must serve again', async () => {
  const taken: object[] = []
  // The reset before each test does not remove this handler from the shared client, so a test
  // added after this one would still have it.
  api.onTaken = (write) => taken.push(write)
  await api.putAgentGrant(grant)
  expect(taken).toEqual([])
})
