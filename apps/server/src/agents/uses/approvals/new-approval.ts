import { randomUUID } from 'node:crypto'
import { inputDigest, type VaultApproval, type VaultUse } from '@orvane-tavra/agent-broker'
import type { AgentPrincipal } from '../../../http/callers.ts'
import type { AuditFields } from '../../evidence/audit/audit-writer.ts'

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
