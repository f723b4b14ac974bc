/** What the account keeps of a use that one of the owner's limits has stopped: a receipt, and a line in the audit log. */
import type { VaultApproval } from '@orvane-tavra/agent-broker'
import { createAuditWriter } from '../../evidence/audit/audit-writer.ts'
import { createReceiptWriter, proofOfRefusal, refusalReceipt } from '../../evidence/receipts/receipt-writer.ts'
import type { AgentStore } from '../agent-store.ts'
import type { AccountCapOptions } from '../reservation/reservation-types.ts'
import { type AccountCapCode, AccountCapRefusal } from './account-cap-refusal.ts'
import type { AskedUse } from './step-up-approvals.ts'

/** A use with what its caller tells the receipt about it. */
export interface PricedUse extends AskedUse, Omit<AccountCapOptions, 'lineage' | 'intentSummary'> {
  costCents: number
}

/** Writes in the caller's transaction that the use was stopped, and returns the refusal for the caller to throw. */
export function recordRefusal(
  store: AgentStore,
  use: PricedUse,
  code: AccountCapCode,
  stepUp: VaultApproval | null = null,
): AccountCapRefusal {
  const { grant, request, now, signer = null, channel = null } = use
  const about = {
    grantId: grant.id,
    grantRevision: grant.revision,
    ownerUserId: grant.ownerUserId,
    agentId: grant.agentId,
    actorId: use.actorId ?? grant.agentId,
    runId: request.runId,
    traceId: use.traceId ?? request.runId,
    operation: request.operation,
    targetType: request.targetType,
    targetId: request.targetId,
    purpose: grant.purpose,
  }
  const approvals = {
    approvalId: null,
    capApprovalId: null,
    capChallengeId: stepUp?.id ?? null,
    validatedShieldApprovalId: use.validatedShieldApprovalId ?? null,
    unverifiedApprovalCited: use.unverifiedApprovalCited ?? false,
  }

  const writeReceipt = createReceiptWriter({ receipts: store, signer })
  const refusal = { error: code, refusedAt: now, channel, attemptedSpendCents: use.costCents }
  const { id: receiptId } = writeReceipt(refusalReceipt({ ...about, ...approvals }, refusal), proofOfRefusal(grant))

  const writeAuditEvent = createAuditWriter(store, () => now)
  const event = { eventType: 'grant.consume_failed', status: 'denied', receiptId, detail: code } as const
  writeAuditEvent(
    { accountId: grant.ownerUserId, ...about, ...event, channel },
    { grantRevision: grant.revision, ...approvals },
  )
  return new AccountCapRefusal(code, receiptId, stepUp)
}
