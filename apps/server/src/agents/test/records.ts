/*
 * Builds the records of one story: a grant, the request to approve a use of it, the audit event of
 * that use, and its reservation. Their defaults agree on agent, operation, target and purpose, so
 * a test names only the fields that it is about. No builder knows of the others, so a value
 * changed in one record has to be repeated in those that must still match it.
 */
import { type AccessGrant, canonicalJson, type VaultApproval, type VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { sha256Hex } from '../../lib/tokens.ts'
import type { ReservationRequest } from '../uses/reservation/reservation-types.ts'

const NOON = '2027-01-01T12:00:00.000Z'

/** Ada's grant for the agent "bot" on her item "login-1", five uses without asking. */
export function aGrant(over: Partial<AccessGrant> = {}): AccessGrant {
  // `over` is spread last and isn't merged deeply: a new `target` replaces the whole object, so it
  // needs both `type` and `id`.
  return {
    kind: 'vaultAccessGrant',
    version: 1,
    id: 'grant-1',
    ownerUserId: 'ada',
    agentId: 'bot',
    target: { type: 'item', id: 'login-1' },
    operations: ['USE'],
    purpose: 'Read the invoices',
    expiresAt: null,
    maxUses: 5,
    usedCount: 0,
    approvalMode: 'none',
    status: 'active',
    revision: 1,
    createdAt: NOON,
    updatedAt: NOON,
    unmetered: true,
    ...over,
  }
}

/** The request to approve one use of that grant. */
export function anApproval(over: Partial<VaultApproval> = {}): VaultApproval {
  // Taken out first so that the digest is computed from the summary that the record really has. A
  // test that overrides only `inputSummary` gets a matching digest, and one that wants a mismatch
  // overrides `inputDigest` too.
  const { inputSummary = {} } = over
  return {
    kind: 'vaultApproval',
    id: 'approval-1',
    grantId: 'grant-1',
    grantRevision: 1,
    ownerUserId: 'ada',
    agentId: 'bot',
    runId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: 'login-1',
    purpose: 'Read the invoices',
    inputSummary,
    inputDigest: `sha256:${sha256Hex(canonicalJson(inputSummary))}`,
    status: 'pending',
    createdAt: NOON,
    decidedAt: null,
    consumedAt: null,
    decidedBy: null,
    ...over,
  }
}

/** The event that tells of that use, while it runs. */
export function anAuditEvent(over: Partial<VaultAuditEvent> = {}): VaultAuditEvent {
  // `runId` and `traceId` are set separately, so overriding one leaves the other at "run-1".
  return {
    kind: 'vaultAuditEvent',
    version: 1,
    id: 'event-1',
    grantId: 'grant-1',
    ownerUserId: 'ada',
    agentId: 'bot',
    actorId: 'bot',
    runId: 'run-1',
    traceId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: 'login-1',
    purpose: 'Read the invoices',
    eventType: 'execution.started',
    status: 'running',
    authorityRevision: null,
    approvalId: null,
    useOrdinal: 1,
    receiptId: null,
    createdAt: NOON,
    ...over,
  }
}

/** The use of that grant. */
export function aReservationRequest(over: Partial<ReservationRequest> = {}): ReservationRequest {
  // Revision 1 is that of `aGrant`. For a grant at revision 2, `expectedRevision` has to be
  // overridden, or the use ends in a revision conflict.
  return {
    expectedRevision: 1,
    agentId: 'bot',
    runId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: 'login-1',
    purpose: 'Read the invoices',
    ...over,
  }
}
