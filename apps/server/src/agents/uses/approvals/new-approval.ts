import { randomUUID } from 'node:crypto'
import { inputDigest, type VaultApproval, type VaultUse } from '@orvane-tavra/agent-broker'
import { AuthError } from '../../../http/auth-error.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import type { AuditFields } from '../../evidence/audit/audit-writer.ts'
import type { AgentStore } from '../agent-store.ts'

/** Returns a request to the owner to approve this use, for the store to keep. `now` is in milliseconds. */
export function newApproval(use: VaultUse, now: number): VaultApproval {
  return {
    kind: 'vaultApproval',
    id: randomUUID(),
    ...use,
    inputDigest: inputDigest(use.inputSummary),
    status: 'pending',
    createdAt: new Date(now).toISOString(),
    decidedAt: null,
    consumedAt: null,
    decidedBy: null,
  }
}

/** Far more than an owner would read. */
const MAX_WAITING = 100

/**
 * To be called after an agent's request is stored. An agent that asks without end would bury what the owner is really
 * asked.
 */
export function assertFewWaiting(store: AgentStore, { userId, agentId }: AgentPrincipal) {
  if (store.countWaitingApprovals(userId, agentId) > MAX_WAITING) {
    throw new AuthError('too many requests wait for the owner', 429, 'rate_limited')
  }
}

/** Returns what the log says when an agent has asked for this approval. */
export function approvalRequested(
  { userId, agentId, agentUid, channel }: AgentPrincipal,
  { id, grantId, runId, operation, targetType, targetId, purpose }: VaultApproval,
): AuditFields {
  return {
    accountId: userId,
    agentId,
    agentUid,
    actorId: agentId,
    channel,
    grantId,
    runId,
    traceId: runId,
    operation,
    targetType,
    targetId,
    purpose,
    eventType: 'approval.requested',
    status: 'awaiting_approval',
    approvalId: id,
  }
}
