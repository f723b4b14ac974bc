/** What a hosted agent sees of the account's records. Whatever isn't named here never leaves the server. */
import type { AccessGrant, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { SafeAuditEvent, type SafeGrant, SafeReceipt } from '@orvane-tavra/tavra-mcp/tools'
import type { AgentGrantView } from '@orvane-tavra/web-core/records'
import type { ItemExceptions } from '../../agents/access/overview/item-exceptions.ts'
import type { ReceiptRecord } from '../../agents/evidence/receipts/receipt-store.ts'

/** What is decided about a grant at this moment. */
interface DecidedAccess extends Partial<ItemExceptions> {
  effectiveMode?: AgentGrantView['effectiveMode']
}

export function safeGrant(grant: AccessGrant, decided: DecidedAccess = {}): SafeGrant {
  const { effectiveMode, itemExceptions = [], itemExceptionsTruncated = false } = decided
  return {
    id: grant.id,
    target: { type: grant.target.type, id: grant.target.id },
    operations: grant.operations.includes('USE') ? ['USE'] : [],
    purpose: grant.purpose,
    expiresAt: grant.expiresAt ?? null,
    maxUses: grant.maxUses,
    usedCount: grant.usedCount,
    // Leads the agent to expect a wait for the owner. The stored grant stays as it is.
    approvalMode: effectiveMode === 'ask' ? 'per_use' : grant.approvalMode,
    ...(effectiveMode && { effectiveMode }),
    hasItemExceptions: itemExceptions.length > 0 || itemExceptionsTruncated,
    itemExceptionsTruncated,
    status: grant.status,
    revision: grant.revision,
    createdAt: grant.createdAt,
    updatedAt: grant.updatedAt,
  }
}

/**
 * Returns null for a receipt that the tools have no words for: one of a delegation, or one in which an id looked like a
 * secret and was taken out. Agents refuse an answer with such a receipt as a whole.
 */
export function safeReceipt(receipt: ReceiptRecord): SafeReceipt | null {
  const seen = {
    ...aboutUse(receipt),
    grantRevision: receipt.grantRevision,
    status: receipt.status,
    runtimeAdapterId: receipt.runtimeAdapterId ?? null,
    plaintextDisclosed: false,
    error: receipt.error == null ? null : 'credential operation failed',
  }
  return SafeReceipt.safeParse(seen).data ?? null
}

/** Returns null like `safeReceipt`. */
export function safeAuditEvent(event: VaultAuditEvent): SafeAuditEvent | null {
  const { eventType, status, receiptId = null } = event
  return SafeAuditEvent.safeParse({ ...aboutUse(event), eventType, status, receiptId }).data ?? null
}

function aboutUse(record: VaultAuditEvent | ReceiptRecord) {
  return {
    id: record.id,
    grantId: record.grantId,
    agentId: record.agentId,
    runId: record.runId,
    traceId: record.traceId,
    operation: record.operation,
    targetType: record.targetType,
    targetId: record.targetId,
    purpose: record.purpose,
    authorityRevision: record.authorityRevision ?? null,
    approvalId: record.approvalId ?? null,
    useOrdinal: record.useOrdinal ?? null,
    createdAt: record.createdAt,
  }
}
