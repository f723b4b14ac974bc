/*
 * Checks the input and result schemas of the tools directly, without a server or a client. One
 * valid sample for each tool, and for each status a result can have, must pass; copies of it with
 * one stray member, placed in each closed object in turn, must fail. Further tables change single
 * values to just outside their limits. The samples are looked up by tool name, so they have to
 * keep step with the tool list.
 */
import { describe, expect, it } from 'vitest'
import { approval, auditEvent, grant, receipt } from '../test/tool-service.ts'
import { TOOLS } from './tools.ts'

/**
 * A name that no tool has gives undefined in spite of the assertion, and the test then fails as
 * soon as it reads a schema from it.
 */
const schemasOf = (name: string) => TOOLS.find((tool) => tool.name === name)!

/**
 * Several values sit exactly on their upper limit, such as 20 origins, an id of 160 characters, a
 * site of 200 and a limit of 100, so a tightened limit shows up here. A new tool needs an entry,
 * or its test parses undefined and fails.
 */
const INPUTS: Record<string, object> = {
  tavra_profile: {},
  tavra_list_access: { includeInactive: true },
  tavra_request_access: { site: 'https://bank.example', purpose: 'Read the balance', operation: 'use' },
  tavra_access_request_status: { requestId: 'request-1' },
  'tavra.delegate': {
    parentGrantId: 'grant-1',
    expectedRevision: 1,
    childAgentUid: 'child',
    runId: 'run-1',
    maxUses: 1,
    expiresAt: null,
    target: { type: 'item', id: 'item-1' },
    operations: ['USE'],
    allowedOrigins: Array(20).fill('https://bank.example'),
    allowedHosts: ['bank.example'],
    approvalMode: 'none',
  },
  tavra_use_credential: {
    grantId: 'g'.repeat(160),
    itemId: 'item-1',
    requestId: 'request-1',
    site: 's'.repeat(200),
    operationHandle: 'operation-1',
  },
  tavra_recent_activity: { limit: 100 },
  tavra_revoke_access: { grantId: 'grant-1' },
  tavra_cloud_ticket_status: { routeId: 'r'.repeat(64) },
}

it.each(TOOLS)('$name takes its arguments, and none that it doesn’t name', ({ name, input }) => {
  const given = INPUTS[name]!
  // Comparing the error, not the success flag, makes a failure show what the schema objected to.
  expect(input.safeParse(given).error).toBeUndefined()
  // For the delegation this tries two copies: a stray member beside the arguments, and one inside
  // `target`.
  for (const other of withStrays(given)) expect(input.safeParse(other).success).toBe(false)
})

// Each row replaces one member of a valid sample, so the refusal can only come from that member.
// The row with 21 hosts is one past the limit of 20.
it.each([
  ['tavra_request_access', { site: '' }],
  ['tavra_access_request_status', { requestId: 'r'.repeat(161) }],
  ['tavra.delegate', { maxUses: 0 }],
  ['tavra.delegate', { operations: [] }],
  ['tavra.delegate', { allowedHosts: [] }],
  ['tavra.delegate', { allowedHosts: Array(21).fill('bank.example') }],
  ['tavra_use_credential', { site: '' }],
  ['tavra_use_credential', { site: 's'.repeat(201) }],
  ['tavra_recent_activity', { limit: 0 }],
  ['tavra_recent_activity', { limit: 101 }],
  ['tavra_cloud_ticket_status', { routeId: 'r'.repeat(21) }],
])('%s refuses %j', (name, over) => {
  expect(schemasOf(name).input.safeParse({ ...INPUTS[name], ...over }).success).toBe(false)
})

describe('an answer', () => {
  // The depth is the highest allowed; the rows below try 0 and 4, just outside the range.
  const delegated = { status: 'delegated', grant, receiptId: 'r', parentGrantId: 'p', taskRunId: 'run-1', depth: 3 }
  const waiting = { status: 'awaiting_approval', operationHandle: 'operation-1', handleExpiresAt: '', approval }
  const ticket = { status: 'active', expiresAt: null, relayHost: null, stopAllAdvanced: null }
  const ANSWERS: [string, object][] = [
    ['tavra_profile', { id: 'account-1', name: 'Ada', email: 'ada@example.com', nickname: 'A' }],
    ['tavra_list_access', { grants: [grant] }],
    ['tavra_request_access', { status: 'pending', requestId: 'request-1' }],
    ['tavra_request_access', { status: 'already_granted', grantId: 'grant-1' }],
    ['tavra_access_request_status', { status: 'pending' }],
    ['tavra_access_request_status', { status: 'approved', grantId: 'grant-1' }],
    ['tavra_access_request_status', { status: 'denied' }],
    ['tavra_access_request_status', { status: 'expired' }],
    ['tavra.delegate', delegated],
    ['tavra.delegate', { status: 'consent_required' }],
    ['tavra_use_credential', waiting],
    ['tavra_use_credential', { status: 'succeeded', output: { used: true, kind: 'login' }, receipt }],
    ['tavra_recent_activity', { auditEvents: [auditEvent], executionReceipts: [receipt] }],
    ['tavra_revoke_access', { revoked: true, grant }],
    ['tavra_cloud_ticket_status', ticket],
  ]

  it.each(ANSWERS)('of %s has no room for anything else, at no depth: %j', (name, answer) => {
    const { result } = schemasOf(name)
    // Parsing throws on a misfit, and the comparison shows that no member of the sample was
    // dropped or changed.
    expect(result.parse(answer)).toEqual(answer)
    // A grant's target leaves without what lies beside it, and what an approval tells of the input can be anything.
    for (const other of withStrays(answer, ['target', 'inputSummary'])) {
      expect(result.safeParse(other).success).toBe(false)
    }
  })

  it.each([
    ['tavra_profile', { id: ' ' }],
    ['tavra_list_access', { grants: [{ ...grant, usedCount: -1 }] }],
    ['tavra_list_access', { grants: [{ ...grant, maxUses: 0 }] }],
    ['tavra.delegate', { ...delegated, depth: 0 }],
    ['tavra.delegate', { ...delegated, depth: 4 }],
  ])('of %s is never %j', (name, answer) => {
    expect(schemasOf(name).result.safeParse(answer).success).toBe(false)
  })
})

/** Returns a copy for each object in the value, in which that one has a member more. Members named in `open` stay as they are. */
function withStrays(value: object, open: string[] = []): object[] {
  // For an array the entries are its indexes. With { grants: [grant] }, the call for the array
  // gets the copies of the grant and puts each at index '0' of a cloned array; the outer call then
  // puts each such array under 'grants'. Cloning keeps the shared samples unchanged.
  const inner = Object.entries(value).flatMap(([name, member]) => {
    // The check for null is needed because its typeof is 'object' too.
    if (typeof member !== 'object' || member === null || open.includes(name)) return []
    return withStrays(member, open).map((other) => Object.assign(structuredClone(value), { [name]: other }))
  })
  // An array gets no stray member itself, only its elements do, so an empty array yields no
  // copies.
  return Array.isArray(value) ? inner : [{ ...value, password: 'secret' }, ...inner]
}
