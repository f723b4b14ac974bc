/** What a hosted agent sees of the account's records. Whatever isn't named here never leaves the server. */
import type { AccessGrant, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { SafeAuditEvent, type SafeGrant, SafeReceipt, shownAs } from '@orvane-tavra/tavra-mcp/tools'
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
    effectiveMode,
    hasItemExceptions: itemExceptions.length > 0,
    itemExceptionsTruncated,
    status: grant.status,
    revision: grant.revision,
    createdAt: grant.createdAt,
    updatedAt: grant.updatedAt,
  }
}

/**
 * Returns null for a receipt that the tools have no words for: one of a delegation, or one in which an id looked like a
 * secret and was taken out.
 */
export function safeReceipt(receipt: ReceiptRecord): SafeReceipt | null {
  const error = receipt.error == null ? null : 'credential operation failed'
  return shownAs(SafeReceipt, { ...receipt, plaintextDisclosed: false, error })
}

/** Returns null like `safeReceipt`. */
export function safeAuditEvent(event: VaultAuditEvent): SafeAuditEvent | null {
  return shownAs(SafeAuditEvent, event)
}
