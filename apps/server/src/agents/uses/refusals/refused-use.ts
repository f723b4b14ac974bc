import type { VaultUse } from '@orvane-tavra/agent-broker'

/** Returns what the receipt and the log both say about a refused use, in the order in which receipts are written. */
export function refusedUse(
  { grantId, grantRevision, ownerUserId, agentId, runId, operation, targetType, targetId, purpose }: VaultUse,
  { actorId = agentId, traceId = runId }: { actorId?: string; traceId?: string },
) {
  const asked = { actorId, runId, traceId, operation, targetType, targetId, purpose }
  return { grantId, grantRevision, ownerUserId, agentId, ...asked }
}
