/** Records of agents as the vault server lists them, and a server that holds them. */
import { type AgentCredentialRecord, createGrant, type VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import type { AgentAccessRequest, AgentApprovalView, AgentGrantView } from '@orvane-tavra/web-core/records'
import { vi } from 'vitest'
import type { AgentCalls } from '../../../lib/agent-calls.ts'

/** "Now" in tests that move no clock. */
export const NOW = Date.parse('2026-03-05T04:00:00.000Z')

const timeAt = (ms: number) => new Date(ms).toISOString()
/**
 * Counts from NOW, so a negative number gives a past time: 0.25 is 04:15 and -1 is 03:00 on the
 * same day, in UTC.
 */
export const inHours = (hours: number) => timeAt(NOW + hours * 3_600_000)

/**
 * The default grant, approval, token and event all carry this id, so they belong together unless a
 * test replaces it.
 */
export const AGENT = 'gemini-orvane-tavra'
export const INSTALL = 'agt_pixel7f3k2qd'

/**
 * Title and type are only defaults, since the payload is spread after them. The cast is needed
 * because the record has just an id and a vault, which is `personal` for each item made here.
 */
export function anItem(id: string, payload: ItemPayload): DecryptedItem {
  return { record: { id, vaultId: 'personal' }, payload: { type: 'login', title: id, ...payload } } as DecryptedItem
}

/**
 * The default grant, approval and event point at this item by its id. Its address gives the saved
 * host that the tests of approval sites compare with.
 */
export const RAIL = anItem('rail', { title: 'Northline Rail', url: 'https://northline.example/sign-in' })
/**
 * Its host is the one that the default access request asks for, so the two match without further
 * fields.
 */
export const LIBRARY = anItem('library', {
  title: 'Fremantle Library',
  url: 'https://catalogue.fremantlelibrary.example',
  collection: 'Home',
})

/**
 * The given fields are laid over what createGrant returns, so createGrant doesn't see them. A key
 * given as undefined also replaces the value: `allowedHosts: undefined` leaves the grant without a
 * list of hosts.
 */
export function aGrant(fields: Partial<AgentGrantView> = {}): AgentGrantView {
  const made = createGrant({
    id: 'grant-1',
    ownerUserId: 'maya',
    agentId: AGENT,
    target: { type: 'item', id: RAIL.record.id },
    operations: ['USE'],
    purpose: 'Top up the travel card',
    expiresAt: inHours(24),
    maxUses: 5,
    approvalMode: 'per_use',
  })
  return { ...made, unmetered: true, ...fields }
}

/**
 * A pending request to use the Rail item under `grant-1`, the id that aGrant gives by default. The
 * input summary is empty, so no destination is named until a test adds one.
 */
export function anApproval(fields: Partial<AgentApprovalView> = {}): AgentApprovalView {
  return {
    kind: 'vaultApproval',
    id: 'approval-1',
    grantId: 'grant-1',
    grantRevision: 1,
    ownerUserId: 'maya',
    agentId: AGENT,
    agentUid: INSTALL,
    runId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: RAIL.record.id,
    purpose: 'Top up the travel card',
    inputSummary: {},
    inputDigest: `sha256:${'0'.repeat(64)}`,
    status: 'pending',
    createdAt: inHours(0),
    decidedAt: null,
    consumedAt: null,
    decidedBy: null,
    ...fields,
  }
}

/**
 * Pending, and open for a quarter of an hour after NOW. Site and host are separate values here,
 * and neither is derived from the other, so a test that changes one has to change the other too.
 */
export function anAccessRequest(fields: Partial<AgentAccessRequest> = {}): AgentAccessRequest {
  return {
    id: 'request-1',
    agentId: 'chatgpt-orvane-tavra',
    site: 'https://catalogue.fremantlelibrary.example',
    host: 'catalogue.fremantlelibrary.example',
    purpose: 'Extend the loans that end this week',
    operation: 'USE',
    status: 'pending',
    grantId: null,
    createdAt: inHours(0),
    expiresAt: inHours(0.25),
    decidedAt: null,
    ...fields,
  }
}

/**
 * An active token, made a day before NOW and last used an hour before it. It expires 24 * 29 hours
 * after NOW, which is 29 days.
 */
export function aToken(fields: Partial<AgentCredentialRecord> = {}): AgentCredentialRecord {
  return {
    credentialId: 'credential-1',
    agentId: AGENT,
    agentUid: INSTALL,
    label: 'Pixel',
    channel: 'mcp',
    status: 'active',
    createdAt: inHours(-24),
    expiresAt: inHours(24 * 29),
    revokedAt: null,
    replacesId: null,
    overlapUntil: null,
    lastUsedAt: inHours(-1),
    lastUsedChannel: 'mcp',
    ...fields,
  }
}

/**
 * A use that succeeded an hour before NOW. The event type and the status both say so, and a test
 * for another outcome has to replace both.
 */
export function anEvent(fields: Partial<VaultAuditEvent> = {}): VaultAuditEvent {
  return {
    kind: 'vaultAuditEvent',
    version: 1,
    id: 'event-1',
    grantId: 'grant-1',
    ownerUserId: 'maya',
    agentId: AGENT,
    actorId: AGENT,
    runId: 'run-1',
    traceId: 'trace-1',
    operation: 'USE',
    targetType: 'item',
    targetId: RAIL.record.id,
    purpose: 'Top up the travel card',
    authorityRevision: null,
    approvalId: null,
    useOrdinal: null,
    createdAt: inHours(-1),
    eventType: 'execution.succeeded',
    status: 'succeeded',
    receiptId: 'receipt-1',
    agentUid: INSTALL,
    channel: 'mcp',
    ...fields,
  }
}

/** A server that knows no agents. `answers` replaces single calls; a call that isn't expected fails the test. */
export function agentCalls(answers: Partial<AgentCalls> = {}): AgentCalls {
  // Rejects instead of throwing, as a failed call to a server would, and the message names the
  // call. The calls that change something get this by default, while most of those that read have
  // an empty or plain answer.
  const unexpected = (name: string) => vi.fn(() => Promise.reject(new Error(`unexpected call: ${name}`)))
  // The mocks are new each time, so counts of calls don't carry over between servers. LIMITS is
  // declared further down, which works because it is read only when the call is made. The answers
  // come last and so win over the defaults.
  return {
    userId: 'maya',
    listAgentGrantsWithBindings: vi.fn(async () => ({ records: [], bindings: {} })),
    listAgentApprovals: vi.fn(async () => []),
    listAgentAudit: vi.fn(async () => []),
    listAgentAccessRequests: vi.fn(async () => []),
    listAgentCredentials: vi.fn(async () => []),
    listMachines: vi.fn(async () => []),
    listAgentPassportVersions: vi.fn(async () => []),
    listAgentPassportAccess: vi.fn(async () => []),
    getAccountGrantLimits: vi.fn(async () => LIMITS),
    readMcpAddress: vi.fn(async () => `${location.origin}/mcp`),
    getAgentGrant: vi.fn(async (id) => aGrant({ id, expiresAt: null })),
    putAgentGrant: unexpected('putAgentGrant'),
    revokeAgentGrant: unexpected('revokeAgentGrant'),
    decideAgentApproval: unexpected('decideAgentApproval'),
    getAgentAccessRequest: unexpected('getAgentAccessRequest'),
    approveAgentAccessRequest: unexpected('approveAgentAccessRequest'),
    denyAgentAccessRequest: unexpected('denyAgentAccessRequest'),
    revokeAgentCredential: unexpected('revokeAgentCredential'),
    saveAgentPassport: unexpected('saveAgentPassport'),
    stopAllAgents: unexpected('stopAllAgents'),
    ...answers,
  }
}

/**
 * The spending limit is in cents, so 5000 stands for 50 dollars a day.
 */
export const LIMITS = {
  version: 1,
  currency: 'AUD',
  dayTimeZone: 'Australia/Perth',
  dailySpendLimitCents: 5000,
  agentUsesPerMinute: 30,
} as const

/** The server's refusal, as the page's calls pass it on. */
export function refusal(status: number, code: string, message: string = code): Error {
  // Stays a real Error with a stack, and gains the two fields by which callers can tell refusals
  // apart. Without a message, the code serves as the text.
  return Object.assign(new Error(message), { status, code })
}
