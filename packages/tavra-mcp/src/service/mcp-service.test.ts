/*
 * Drives the service through its tool methods, with a mocked host and broker and a clock that the
 * tests move by hand. Before each test the time returns to START, the host knows one active grant
 * of the connected agent, and the broker answers with success. A test then overrides a mock, calls
 * a tool, and checks the answer or what reached the host and the broker. Ids count up from id-1 in
 * each service, so the expected run ids can be written out.
 */
import {
  type AccessGrant,
  type AwaitingApproval,
  BrokerDeniedError,
  BrokerExecutionError,
  type BrokerRequest,
  type CarriedOut,
  type ExecutionReceipt,
  UseResultUnknownError,
  type VaultApproval,
  type VaultAuditEvent,
} from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { OrvaneTavraMcpError } from '../errors.ts'
import {
  ListAccessResult,
  RecentActivityResult,
  RevokeAccessResult,
  UseCredentialResult,
} from '../tools/tool-results.ts'
import type { UseBroker } from './credential-uses.ts'
import type { McpHost } from './mcp-host.ts'
import { OrvaneTavraMcpService } from './mcp-service.ts'

/**
 * Expected expiry times are worked out from this moment: a handle that lasts ten minutes ends at
 * 10:10.
 */
const START = Date.parse('2026-03-01T10:00:00.000Z')
const MINUTE = 60_000
/**
 * The owner and agent ids match those of the grant and records below. Changing either of them on
 * one side makes the record somebody else's.
 */
const CONNECTION = {
  actorId: 'app-1',
  initiatingUserId: 'ada',
  agentId: 'reader',
  scope: { type: 'device', id: 'laptop' },
  effectiveCapabilities: ['vault.use'],
}

/**
 * It allows EDIT besides USE, so the tests can show that an agent is told of USE alone.
 */
const grant: AccessGrant = {
  kind: 'vaultAccessGrant',
  version: 1,
  id: 'grant-1',
  ownerUserId: 'ada',
  agentId: 'reader',
  target: { type: 'item', id: 'login-1' },
  operations: ['USE', 'EDIT'],
  purpose: 'Read the invoices',
  expiresAt: null,
  maxUses: 5,
  usedCount: 1,
  approvalMode: 'per_use',
  status: 'active',
  revision: 2,
  createdAt: '2026-02-01T10:00:00.000Z',
  updatedAt: '2026-02-01T10:00:00.000Z',
  allowedOrigins: ['https://bank.example'],
}

/**
 * The fields that a receipt and an audit event have in common. With "as const", values such as
 * 'USE' and 'item' keep their literal types, which the record types ask for.
 */
const useRecord = {
  version: 1,
  grantId: 'grant-1',
  ownerUserId: 'ada',
  agentId: 'reader',
  actorId: 'app-1',
  runId: 'run-1',
  traceId: 'trace-1',
  operation: 'USE',
  targetType: 'item',
  targetId: 'login-1',
  purpose: 'Read the invoices',
  authorityRevision: '7',
  approvalId: null,
  useOrdinal: 2,
  createdAt: '2026-03-01T09:00:00.000Z',
} as const

/**
 * plaintextDisclosed has to be false here: a receipt that says true turns a successful use into a
 * DIODE_VIOLATION.
 */
const receipt: ExecutionReceipt = {
  ...useRecord,
  kind: 'vaultExecutionReceipt',
  id: 'receipt-1',
  grantRevision: 2,
  status: 'succeeded',
  runtimeAdapterId: 'filler',
  plaintextDisclosed: false,
  error: null,
}

const event: VaultAuditEvent = {
  ...useRecord,
  kind: 'vaultAuditEvent',
  id: 'event-1',
  eventType: 'execution.started',
  status: 'running',
  receiptId: null,
}

const approval: AwaitingApproval['approval'] = {
  id: 'approval-1',
  grantId: 'grant-1',
  grantRevision: 2,
  runId: 'run-1',
  operation: 'USE',
  targetType: 'item',
  targetId: 'login-1',
  purpose: 'Read the invoices',
  inputSummary: { destination: 'https://bank.example' },
  status: 'pending',
  createdAt: '2026-03-01T10:00:00.000Z',
  decidedAt: null,
}
const waiting: AwaitingApproval = { status: 'awaiting_approval', approval }
const done: CarriedOut = { status: 'succeeded', output: { used: true, kind: 'login' }, receipt }

let now: number
/**
 * Makes the optional host methods required as well, so that a test can reconfigure any mock
 * without first checking that it exists.
 */
let host: { [Method in keyof McpHost]-?: ReturnType<typeof vi.fn<Required<McpHost>[Method]>> }
let execute: ReturnType<typeof vi.fn<UseBroker['execute']>>
let service: OrvaneTavraMcpService

beforeEach(() => {
  now = START
  // The name is padded, the email is 321 characters long and the nickname is empty, so one profile
  // covers trimming, a value that is too long and a missing one.
  host = {
    getProfile: vi.fn(() => ({ id: 'ada', name: ' Ada ', email: 'x'.repeat(321), nickname: '' })),
    getTrustedContextSeed: vi.fn(async () => CONNECTION),
    listGrants: vi.fn(() => [grant]),
    getGrant: vi.fn(async () => grant),
    revokeGrant: vi.fn(() => ({ record: { ...grant, status: 'revoked' as const, revision: 3 } })),
    listApproved: vi.fn(() => []),
    listAudit: vi.fn(() => [event]),
    listReceipts: vi.fn(() => [receipt]),
    requestAccess: vi.fn(() => ({ status: 'pending' as const, requestId: 'request-1' })),
    getWebMcpTools: vi.fn(() => ({ available: true })),
  }
  execute = vi.fn(async () => done)
  // Comes last because aService hands over the host and broker mocks as they are at that moment.
  // Built earlier, the service would hold those of the previous test.
  service = aService()
})

function aService() {
  // The counter belongs to one service. A new use takes its run id first and its trace id next, so
  // they end in id-1 and id-2.
  let ids = 0
  return new OrvaneTavraMcpService({
    broker: { execute },
    host,
    // Reads the variable at each call, so moving it also moves the time of a service that is
    // already built.
    clock: () => new Date(now),
    idFactory: () => `id-${++ids}`,
  })
}

/**
 * Matches the name and code, and the message only where a test gives one. The spread of undefined
 * adds no property, so the wording is otherwise left open.
 */
const refusal = (code: string, message?: string) =>
  expect.objectContaining({ name: 'OrvaneTavraMcpError', code, ...(message && { message }) })
const START_USE = { grantId: 'grant-1', itemId: 'login-1' }

/** Starts a use that has to wait for the owner, and returns its handle. */
async function aWaitingUse(): Promise<{ operationHandle: string }> {
  // Covers just the next broker call. The resume that follows gets whatever the test has set, or
  // success by default.
  execute.mockResolvedValueOnce(waiting)
  const answer = await service.useCredential(START_USE)
  if (answer.status !== 'awaiting_approval') throw new Error('the use does not wait')
  return { operationHandle: answer.operationHandle }
}

// The second host also lacks revokeGrant and listReceipts, so the expected message also pins that
// getGrant is reported before them.
it.each([
  ['broker.execute', { broker: {} }],
  ['host.getGrant', { host: { ...stubs('getProfile', 'getTrustedContextSeed', 'listGrants'), ...stubs('listAudit') } }],
])('a service without %s is not built', (missing, given) => {
  // The spread comes last, so it replaces the complete broker or host. The cast lets options
  // through that the compiler would refuse, as a caller without types could pass them.
  const options = { broker: { execute }, host, ...given } as never
  expect(() => new OrvaneTavraMcpService(options)).toThrow(`${missing} is required`)
})

// Infinity is refused in the same words as zero, so a lifetime has to be finite too.
it.each([
  ['handleTtlMs', 0],
  ['effectTtlMs', Infinity],
])('a service whose %s is %s is not built', (name, time) => {
  const options = { broker: { execute }, host, [name]: time }
  expect(() => new OrvaneTavraMcpService(options)).toThrow(`${name} must be positive`)
})

function stubs(...names: string[]) {
  return Object.fromEntries(names.map((name) => [name, () => {}]))
}

// A missing session or scope means that nobody is known to be connected, hence AUTH_REQUIRED. An
// id that is there but malformed fails the id check instead, which answers INVALID_INPUT.
it.each([
  ['no session', null, refusal('AUTH_REQUIRED', 'Orvane Tavra trusted session is unavailable')],
  ['an id with a space', { ...CONNECTION, agentId: 'a b' }, refusal('INVALID_INPUT')],
  ['no scope', { ...CONNECTION, scope: null }, refusal('AUTH_REQUIRED', 'Orvane Tavra scope is unavailable')],
])('no tool answers a connection with %s', async (_what, seed, expected) => {
  // Stays in place for the whole test, because each of the calls below reads the identity for
  // itself.
  host.getTrustedContextSeed.mockResolvedValue(seed as never)
  const calls = [
    service.profile(),
    service.listWebMcpTools(),
    service.listAccess(),
    service.requestAccess({ site: 'https://bank.example', purpose: 'Pay', operation: 'use' }),
    service.useCredential(START_USE),
    service.recentActivity(),
    service.revokeAccess({ grantId: 'grant-1' }),
  ]
  for (const call of calls) await expect(call).rejects.toEqual(expected)
  // The rejection alone would not show the order. These checks prove that the identity is settled
  // before the profile or grants are read, the owner is asked, or anything is revoked or used.
  for (const method of [host.getProfile, host.listGrants, host.requestAccess, host.revokeGrant, execute]) {
    expect(method).not.toHaveBeenCalled()
  }
})

it('the profile holds what is filled in and not too long', async () => {
  // The comparison is exact, so the long email and the empty nickname have to be absent
  // altogether.
  expect(await service.profile()).toEqual({ id: 'ada', name: 'Ada' })
  // A blank id counts as no profile, just like null.
  for (const none of [{ id: ' ' }, null]) {
    host.getProfile.mockReturnValue(none as never)
    await expect(service.profile()).rejects.toEqual(refusal('PROFILE_UNAVAILABLE'))
  }
})

it('a host that can neither ask the owner nor look at the open page says so', async () => {
  // Takes two optional methods out of the host. The service can still be built without them, and
  // the refusal comes when a tool needs one.
  const { requestAccess, getWebMcpTools, ...others } = host
  const bare = new OrvaneTavraMcpService({ broker: { execute }, host: others })
  await expect(bare.listWebMcpTools()).rejects.toEqual(refusal('WEBMCP_UNAVAILABLE'))
  const request = { site: 'https://bank.example', purpose: 'Pay', operation: 'use' } as const
  await expect(bare.requestAccess(request)).rejects.toEqual(refusal('REQUEST_ACCESS_UNAVAILABLE'))
  expect(await service.listWebMcpTools()).toEqual({ available: true })
  // The agent id comes from the connection, as the call itself passes none.
  expect(getWebMcpTools).toHaveBeenCalledExactlyOnceWith({ agentId: 'reader' })
})

it("an agent sees its own active grants, newest first, and only what the tool's schema names", async () => {
  // Its later updatedAt has to put it first. The grants share one createdAt, so that can't decide
  // the order.
  const newer = { ...grant, id: 'grant-2', operations: ['EDIT' as const], updatedAt: '2026-02-02T10:00:00.000Z' }
  const others = [
    { ...grant, id: 'of-another-agent', agentId: 'writer' },
    { ...grant, id: 'of-another-owner', ownerUserId: 'bob' },
  ]
  const revoked = { ...grant, id: 'revoked', status: 'revoked' as const, updatedAt: '2026-01-01T10:00:00.000Z' }
  // The grants are deliberately not in the expected order, and effectiveMode is a field that the
  // result should not pass on.
  host.listGrants.mockReturnValue([...others, revoked, { ...grant, effectiveMode: 'ask' } as AccessGrant, newer])

  const { grants } = ListAccessResult.parse(await service.listAccess())
  // A grant that allows nothing but EDIT is still listed, with an empty list of operations.
  expect(grants.map(({ id, operations }) => [id, operations])).toEqual([
    ['grant-2', []],
    ['grant-1', ['USE']],
  ])
  expect(grants[1]).not.toHaveProperty('effectiveMode')
  const all = await service.listAccess({ includeInactive: true })
  expect(all.grants.map(({ id }) => id)).toEqual(['grant-2', 'grant-1', 'revoked'])
})

describe('a request for access', () => {
  const request = { site: 'https://bank.example', purpose: 'Pay the rent', operation: 'use' } as const

  it('goes to the owner with the name of the agent that is connected', async () => {
    // On localhost a page may be named, and plain HTTP is accepted. The path and query are
    // dropped, so /login?next=1 doesn't reach the owner.
    expect(await service.requestAccess({ ...request, site: 'http://localhost:3000/login?next=1' })).toEqual({
      status: 'pending',
      requestId: 'request-1',
    })
    expect(host.requestAccess).toHaveBeenCalledWith({ ...request, agentId: 'reader', site: 'http://localhost:3000' })
  })

  // The agent's word is the lower-case "use", while the broker's is "USE". An HTTPS address with a
  // path is refused rather than cut down to its origin, unlike one on localhost. Two spaces are a
  // blank purpose, although they have a length.
  it.each([
    ['another operation', { operation: 'USE' }, refusal('INVALID_INPUT', 'operation must be "use"')],
    ['a page instead of a site', { site: 'https://bank.example/login' }, refusal('INVALID_INPUT')],
    ['an empty purpose', { purpose: '  ' }, refusal('INVALID_INPUT')],
  ])('is refused with %s', async (_what, over, expected) => {
    await expect(service.requestAccess({ ...request, ...over } as never)).rejects.toEqual(expected)
  })

  // A malformed id from the host gives INVALID_INPUT, because it goes through the same id check as
  // an agent's arguments. An answer of the wrong shape gives REQUEST_INVALID.
  it.each([
    ['no answer', null, 'REQUEST_INVALID'],
    ['another status', { status: 'granted', grantId: 'grant-1' }, 'REQUEST_INVALID'],
    ['a grant without an id', { status: 'already_granted' }, 'INVALID_INPUT'],
  ])('fails when the host gives %s', async (_what, answer, code) => {
    host.requestAccess.mockResolvedValue(answer as never)
    await expect(service.requestAccess(request)).rejects.toEqual(refusal(code))
  })
})

describe('a use', () => {
  // A vault grant adds its vaultId to the item that the agent chose. A taskRunId on the grant
  // takes the place of a new run id.
  it.each([
    ['of an item', {}, { target: { type: 'item', id: 'login-1' } }, 'mcp-run-id-1'],
    [
      'through a vault',
      { target: { type: 'vault', id: 'home' } },
      { target: { type: 'item', id: 'login-1', vaultId: 'home' } },
      'mcp-run-id-1',
    ],
    ['of a grant that was handed on for one run', { taskRunId: 'task-7' }, {}, 'task-7'],
  ] as const)('%s reaches the broker with what the owner granted', async (_what, over, expected, runId) => {
    host.getGrant.mockResolvedValue({ ...grant, ...over })
    // The site is an extra argument from the agent. The exact comparison below shows that it isn't
    // passed on to the broker.
    const answer = await service.useCredential({ ...START_USE, site: 'https://evil.example' })
    expect(UseCredentialResult.parse(answer)).toMatchObject({ status: 'succeeded', receipt: { id: 'receipt-1' } })
    // The purpose is the grant's, not the agent's. The trace id is matched by its prefix because
    // its number varies: id-2 after a new run id, but id-1 when the run came from the grant.
    expect(execute).toHaveBeenCalledExactlyOnceWith({
      grantId: 'grant-1',
      operation: 'USE',
      target: { type: 'item', id: 'login-1' },
      purpose: 'Read the invoices',
      context: { ...CONNECTION, runId, traceId: expect.stringMatching(/^mcp-trace-id-/) },
      input: {},
      ...expected,
    })
  })

  // A call either starts a use, with both ids, or resumes one, with the handle alone. A mixture is
  // refused rather than settled by giving one of them priority.
  it.each([
    ['without an item', { grantId: 'grant-1' }, 'grantId and itemId are required to start credential use'],
    ['without a grant', { itemId: 'login-1' }, 'grantId and itemId are required to start credential use'],
    [
      'with a handle and a grant',
      { operationHandle: 'mcp-op-1', grantId: 'grant-1' },
      'Use either operationHandle or grantId + itemId, never both',
    ],
    [
      'with a handle and an item',
      { operationHandle: 'mcp-op-1', itemId: 'login-1' },
      'Use either operationHandle or grantId + itemId, never both',
    ],
    ['with a malformed id', { grantId: 'grant 1', itemId: 'login-1' }, 'grantId must be an opaque Orvane Tavra id'],
  ])('%s is refused', async (_what, input, message) => {
    await expect(service.useCredential(input)).rejects.toEqual(refusal('INVALID_INPUT', message))
  })

  // A grant of another agent or owner gives the same code as one that doesn't exist, so the answer
  // doesn't reveal that there is such a grant.
  it.each([
    ['is gone', null, 'GRANT_UNAVAILABLE'],
    ["is another agent's", { agentId: 'writer' }, 'GRANT_UNAVAILABLE'],
    ["is another owner's", { ownerUserId: 'bob' }, 'GRANT_UNAVAILABLE'],
    ['allows no use', { operations: ['EDIT' as const] }, 'USE_NOT_GRANTED'],
  ])('never reaches the broker when its grant %s', async (_what, over, code) => {
    // Null passes through as null, which is how the host says that the grant is gone.
    host.getGrant.mockResolvedValue(over && { ...grant, ...over })
    await expect(service.useCredential(START_USE)).rejects.toEqual(refusal(code))
    expect(execute).not.toHaveBeenCalled()
  })

  // Already an error in words meant for agents, so it is passed on unchanged instead of being
  // replaced by a general one.
  const locked = new OrvaneTavraMcpError('VAULT_LOCKED', 'Orvane Tavra is locked')
  const consumed = 'Orvane Tavra credential use failed after the grant was consumed'
  // The text "hunter2" is put into the broker's messages so that the test can see whether any of
  // it gets through. The last row rejects with null, which has neither a name nor a code and must
  // still end in the general failure.
  it.each([
    ['was refused', new BrokerDeniedError('GRANT_DENIED', 'hunter2'), refusal('DENIED')],
    ['failed', new BrokerExecutionError('hunter2', receipt), refusal('EXECUTION_FAILED', consumed)],
    ['has no known result', new UseResultUnknownError(), refusal('USE_RESULT_UNKNOWN')],
    ['met a locked vault', locked, refusal('VAULT_LOCKED')],
    [
      'waited with too many others',
      Object.assign(new Error('hunter2'), { code: 'rate_limited' }),
      refusal('RATE_LIMITED'),
    ],
    ['could not begin', new Error('hunter2'), refusal('EXECUTION_FAILED', 'Orvane Tavra credential use failed')],
    ['failed without an error', null, refusal('EXECUTION_FAILED', 'Orvane Tavra credential use failed')],
  ])('that %s ends its handle, and the agent reads no word of the broker', async (_what, error, expected) => {
    // Starts with a waiting use, so that the failure happens on a resume and there is a handle to
    // lose.
    const handle = await aWaitingUse()
    execute.mockRejectedValueOnce(error)
    const failure = await service.useCredential(handle).catch((caught) => caught)
    expect(failure).toEqual(expected)
    expect(failure.message).not.toContain('hunter2')
    await expect(service.useCredential(handle)).rejects.toEqual(refusal('HANDLE_UNAVAILABLE'))
  })

  // The malformed receipt id comes after a success, so the credential was used. It is reported as
  // an unknown result, since a plain failure would invite the agent to use it a second time.
  it.each([
    ['nothing', undefined, 'EXECUTION_INVALID'],
    ['a success without a receipt', { status: 'succeeded' }, 'EXECUTION_INVALID'],
    ['a disclosed secret', { ...done, receipt: { ...receipt, plaintextDisclosed: true } }, 'DIODE_VIOLATION'],
    [
      'a receipt that no client would take',
      { ...done, receipt: { ...receipt, id: '[REDACTED]' } },
      'USE_RESULT_UNKNOWN',
    ],
  ])('fails when the broker answers %s', async (_what, answer, code) => {
    execute.mockResolvedValue(answer as never)
    await expect(service.useCredential(START_USE)).rejects.toEqual(refusal(code))
  })

  // The output is rebuilt from known fields. A missing "used" counts as true, and only an explicit
  // false stays false. An origin loses its path and query, and a status such as "Filled!" is
  // dropped while "not_sent" stays. The service name is shown for an API secret but not for a
  // login, and a kind outside the expected ones becomes "unknown".
  it.each([
    [['a list'], { used: true, kind: 'unknown' }],
    [null, { used: true, kind: 'unknown' }],
    // No text can be made of this origin. The login was filled in all the same.
    [
      { kind: 'login', origin: Object.create(null) },
      { used: true, kind: 'login' },
    ],
    [
      { kind: 'login', origin: 'https://bank.example/login?token=1', password: 'hunter2' },
      { used: true, kind: 'login', origin: 'https://bank.example' },
    ],
    [
      { kind: 'login', origin: null, service: 'Mail', status: 'Filled!' },
      { used: true, kind: 'login' },
    ],
    [
      { used: false, kind: 'api_secret', service: ' Mail ', status: 'not_sent' },
      { used: false, kind: 'api_secret', service: 'Mail', status: 'not_sent' },
    ],
    [
      { kind: 'secure_note', notes: 'hunter2' },
      { used: true, kind: 'unknown' },
    ],
  ])('tells of the output %j only what is safe', async (output, shown) => {
    execute.mockResolvedValue({ ...done, output })
    // Compares the whole output, so a password left in it would fail the test.
    expect(await service.useCredential(START_USE)).toHaveProperty('output', shown)
  })
})

// An approval is taken over when its run id starts with "mcp-run-" and it covers the same login.
// "nightly" lacks that prefix, so the use gets the new run id-1 instead.
it.each([
  ['goes on in the run that the owner has just approved', {}, 'mcp-run-earlier'],
  ['takes over no approval of a program that names its own runs', { runId: 'nightly' }, 'mcp-run-id-1'],
  ['takes over no approval for another login', { targetId: 'login-2' }, 'mcp-run-id-1'],
])('a new use %s', async (_what, over, runId) => {
  // It was decided at START, which is also the present moment, so it counts as recent. Each row
  // changes just the field that it is about.
  const approved: VaultApproval = {
    ...approval,
    kind: 'vaultApproval',
    ownerUserId: 'ada',
    agentId: 'reader',
    runId: 'mcp-run-earlier',
    inputDigest: 'sha256:',
    status: 'approved',
    decidedAt: new Date(START).toISOString(),
    consumedAt: null,
    decidedBy: 'ada',
    ...over,
  }
  host.listApproved.mockReturnValue([approved])
  await service.useCredential(START_USE)
  // The nested arrays also fix the number of calls: one call with one argument.
  expect(execute.mock.calls).toMatchObject([[{ context: { runId } }]])
})

describe('a use that waits for the owner', () => {
  it('is resumed with its handle until the owner has answered', async () => {
    // Applies to later calls too, so the first resume finds the owner still undecided.
    execute.mockResolvedValue(waiting)
    const first = UseCredentialResult.parse(await service.useCredential(START_USE))
    expect(first).toMatchObject({ handleExpiresAt: '2026-03-01T10:10:00.000Z', approval: { inputSummary: {} } })
    if (first.status !== 'awaiting_approval') return
    const handle = { operationHandle: first.operationHandle }

    now += 5 * MINUTE
    // What the connection may do isn't part of its identity, so losing a capability must not end
    // the handle.
    host.getTrustedContextSeed.mockResolvedValue({ ...CONNECTION, effectiveCapabilities: [] })
    // Equality includes handleExpiresAt: waiting on the same approval leaves the end at 10:10,
    // although it is 10:05 by now.
    expect(await service.useCredential(handle)).toEqual(first)
    const [[started], [resumed]] = execute.mock.calls as [[BrokerRequest], [BrokerRequest]]
    // The approval is bound to the run. What the connection may do is what holds now.
    expect(resumed).toEqual({ ...started, context: { ...started.context, effectiveCapabilities: [] } })

    execute.mockResolvedValue(done)
    expect(await service.useCredential(handle)).toMatchObject({ status: 'succeeded' })
    // The handle ended with the success, so it can't lead to a second use.
    await expect(service.useCredential(handle)).rejects.toEqual(refusal('HANDLE_UNAVAILABLE'))
  })

  it('runs once when two calls resume it at the same moment', async () => {
    const handle = await aWaitingUse()
    // Forgets the call that started the use but keeps the default answer, so the count at the end
    // covers the resumes alone.
    execute.mockClear()
    // Both calls begin before either has finished. The first borrows the handle, and the second is
    // turned away without ending it.
    const answers = await Promise.allSettled([service.useCredential(handle), service.useCredential(handle)])
    expect(answers).toMatchObject([
      { status: 'fulfilled', value: { status: 'succeeded' } },
      { status: 'rejected', reason: { code: 'HANDLE_IN_USE' } },
    ])
    expect(execute).toHaveBeenCalledOnce()
  })

  it('can be resumed after the vault was locked and opened again', async () => {
    const handle = await aWaitingUse()
    // Here reading the identity fails, before the broker is asked. The handle survives that,
    // whereas a failure of the broker ends it.
    host.getTrustedContextSeed.mockRejectedValueOnce(new OrvaneTavraMcpError('VAULT_LOCKED', 'Orvane Tavra is locked'))
    await expect(service.useCredential(handle)).rejects.toEqual(refusal('VAULT_LOCKED'))
    expect(await service.useCredential(handle)).toMatchObject({ status: 'succeeded' })
  })

  // Each row changes one of the five ids that are compared. The two parts of the scope count
  // separately.
  it.each([
    ['app', { actorId: 'app-2' }],
    ['owner', { initiatingUserId: 'bob' }],
    ['agent', { agentId: 'writer' }],
    ['device', { scope: { type: 'device', id: 'phone' } }],
    ['kind of scope', { scope: { type: 'account', id: 'laptop' } }],
  ])('is lost when a connection of another %s resumes it', async (_what, over) => {
    const handle = await aWaitingUse()
    // Lasts for one call. The second resume comes from the original connection again and still
    // fails, so the mismatch has ended the handle for good.
    host.getTrustedContextSeed.mockResolvedValueOnce({ ...CONNECTION, ...over })
    await expect(service.useCredential(handle)).rejects.toEqual(refusal('HANDLE_CONTEXT_CHANGED'))
    await expect(service.useCredential(handle)).rejects.toEqual(refusal('HANDLE_UNAVAILABLE'))
  })

  // With the start at minute 0, the new approval at minute 9 moves the end from 10 to 19. At
  // minute 18 the same approval is still waiting, so the end stays at 19 instead of moving again.
  it('gets ten more minutes when the owner has to approve something else as well', async () => {
    const handle = await aWaitingUse()
    now += 9 * MINUTE
    const another = { ...waiting, approval: { ...approval, id: 'approval-2' } }
    execute.mockResolvedValue(another)
    const handleExpiresAt = new Date(now + 10 * MINUTE).toISOString()
    expect(await service.useCredential(handle)).toMatchObject({ ...handle, handleExpiresAt })
    now += 9 * MINUTE
    expect(await service.useCredential(handle)).toMatchObject({ ...handle, handleExpiresAt })
  })

  it('is lost ten minutes after it began', async () => {
    const handle = await aWaitingUse()
    // Lands exactly on the expiry time, which already counts as expired.
    now += 10 * MINUTE
    await expect(service.useCredential(handle)).rejects.toEqual(refusal('HANDLE_UNAVAILABLE'))
  })
})

describe('a call that is repeated with its request key', () => {
  const call = { ...START_USE, requestKey: 'mcp-request-1' }

  it('gets the answer of the first call, also while that one is running', async () => {
    // The second call starts while the first is still running, so it has to join that one rather
    // than reach the broker. The identity checks show that both get the very same object.
    const [first, second] = await Promise.all([service.useCredential(call), service.useCredential(call)])
    expect(second).toBe(first)
    expect(await service.useCredential(call)).toBe(first)
    expect(execute).toHaveBeenCalledOnce()

    // A key stands for one set of arguments. With another item it is a conflict, not a repeat, and
    // the earlier answer must not be given for it.
    await expect(service.useCredential({ ...call, itemId: 'login-2' })).rejects.toEqual(refusal('IDEMPOTENCY_CONFLICT'))
    // After two minutes the answer is no longer remembered, so the same key leads to a second use.
    now += 2 * MINUTE
    await service.useCredential(call)
    expect(execute).toHaveBeenCalledTimes(2)
  })

  // A denial is forgotten, so the key can be tried again. After a lost result the credential may
  // have been used, so that error is remembered. Of the three calls, the third is answered from
  // memory and the broker sees two.
  it('runs again after a refusal, but not after a lost result', async () => {
    execute.mockRejectedValueOnce(new BrokerDeniedError('GRANT_DENIED', 'no'))
    await expect(service.useCredential(call)).rejects.toEqual(refusal('DENIED'))
    execute.mockRejectedValueOnce(new UseResultUnknownError())
    await expect(service.useCredential(call)).rejects.toEqual(refusal('USE_RESULT_UNKNOWN'))
    await expect(service.useCredential(call)).rejects.toEqual(refusal('USE_RESULT_UNKNOWN'))
    expect(execute).toHaveBeenCalledTimes(2)
  })

  it('gets the answer of the newest call, also when an older one fails late', async () => {
    // Keeps the older call open until the test rejects it by hand.
    const { promise: late, reject: fail } = Promise.withResolvers<never>()
    execute.mockReturnValueOnce(late)
    const older = service.useCredential(call)
    // Takes the older call past the time for which its key is remembered, so the next call runs on
    // its own and takes the key over.
    now += 2 * MINUTE
    const newest = await service.useCredential(call)
    // The older failure arrives when the key already belongs to the newest call. It may clear away
    // its own entry, but not the one that replaced it.
    fail(new BrokerDeniedError('GRANT_DENIED', 'no'))
    await expect(older).rejects.toEqual(refusal('DENIED'))
    expect(await service.useCredential(call)).toBe(newest)
  })
})

it("recent activity holds the agent's own records, without what failed and without those that no client would take", async () => {
  host.listAudit.mockResolvedValue([event, { ...event, agentId: 'writer' }, { ...event, ownerUserId: 'bob' }])
  // Carries an error text and a digest from the broker. The agent gets a fixed sentence in place
  // of the error.
  const failed = { ...receipt, id: 'receipt-2', status: 'failed' as const, error: 'hunter2', digest: 'sha256:1' }
  // The receipt with an unexpected operation is left out by itself. It must not make the whole
  // list fail.
  host.listReceipts.mockResolvedValue([failed, { ...receipt, operation: 'DELEGATE' as never }, receipt])

  const activity = RecentActivityResult.parse(await service.recentActivity({ limit: 50 }))
  expect(activity.auditEvents.map(({ id }) => id)).toEqual(['event-1'])
  expect(activity.executionReceipts).toMatchObject([
    { id: 'receipt-2', error: 'credential operation failed' },
    { id: 'receipt-1', error: null },
  ])
  expect(host.listReceipts).toHaveBeenCalledWith(50)
  // A host may return more than it was asked for.
  expect((await service.recentActivity({ limit: 1 })).executionReceipts).toMatchObject([{ id: 'receipt-2' }])
  await expect(service.recentActivity({ limit: 101 })).rejects.toEqual(refusal('INVALID_INPUT'))
})

describe('giving a grant up', () => {
  // A host that returns nothing leaves the grant as it was read before, with revision 2, and the
  // answer shows it as revoked. Otherwise the host's record with revision 3 is used, wrapped or
  // not.
  it.each([
    ['the record in an object', { record: { ...grant, status: 'revoked', revision: 3 } }, 3],
    ['the record', { ...grant, status: 'revoked', revision: 3 }, 3],
    ['nothing', null, 2],
  ] as const)('answers with the revoked grant when the host returns %s', async (_what, answer, revision) => {
    host.revokeGrant.mockResolvedValue(answer)
    const result = RevokeAccessResult.parse(await service.revokeAccess({ grantId: 'grant-1' }))
    expect(result.grant).toMatchObject({ status: 'revoked', revision })
  })

  it("asks the host neither for a revoked grant nor for another agent's", async () => {
    // The grant is already revoked, so the answer comes from this record alone and repeating the
    // call does no harm.
    host.getGrant.mockResolvedValueOnce({ ...grant, status: 'revoked' })
    expect(await service.revokeAccess({ grantId: 'grant-1' })).toMatchObject({ grant: { status: 'revoked' } })
    host.getGrant.mockResolvedValueOnce({ ...grant, agentId: 'writer' })
    await expect(service.revokeAccess({ grantId: 'grant-1' })).rejects.toEqual(refusal('GRANT_UNAVAILABLE'))
    expect(host.revokeGrant).not.toHaveBeenCalled()
  })
})
