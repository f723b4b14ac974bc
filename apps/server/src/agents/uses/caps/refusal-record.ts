/** What the account keeps of a use that one of the owner's limits has stopped: a receipt, and a line in the audit log. */
import type { AccessGrant, VaultApproval, VaultUse } from '@orvane-tavra/agent-broker'
import { createAuditWriter } from '../../evidence/audit/audit-writer.ts'
import { createReceiptWriter, proofOfRefusal, refusalReceipt } from '../../evidence/receipts/receipt-writer.ts'
import type { AgentStore } from '../agent-store.ts'
import { refusedUse } from '../refusals/refused-use.ts'
import type { AccountCapOptions } from '../reservation/reservation-types.ts'
import { type AccountCapCode, AccountCapRefusal } from './account-cap-refusal.ts'

const PAUSED = 'agent_velocity_paused'

/** A use of a grant, with what its caller tells the receipt about it. */
export interface PricedUse extends Omit<AccountCapOptions, 'lineage' | 'intentSummary'> {
  grant: AccessGrant
  use: VaultUse
  costCents: number
}

/** Writes in the caller's transaction that the use was stopped, and returns the refusal for the caller to throw. */
export function recordRefusal(
  store: AgentStore,
  { grant, use, now, signer = null, channel = null, costCents, ...told }: PricedUse,
  code: AccountCapCode,
  stepUp: VaultApproval | null = null,
): AccountCapRefusal {
  const about = refusedUse(use, told)
  const approvals = {
    approvalId: null,
    capApprovalId: null,
    capChallengeId: stepUp?.id ?? null,
    validatedShieldApprovalId: told.validatedShieldApprovalId ?? null,
    unverifiedApprovalCited: told.unverifiedApprovalCited ?? false,
  }

  const writeReceipt = createReceiptWriter({ receipts: store, signer })
  const refusal = { error: code, refusedAt: now, channel, attemptedSpendCents: costCents }
  const { id: receiptId } = writeReceipt(refusalReceipt({ ...about, ...approvals }, refusal), proofOfRefusal(grant))

  const writeAuditEvent = createAuditWriter(store, () => now)
  const event = { eventType: 'grant.consume_failed', status: 'denied', receiptId, detail: code } as const
  writeAuditEvent(
    { accountId: use.ownerUserId, ...about, ...event, channel },
    { grantRevision: use.grantRevision, ...approvals },
  )
  return new AccountCapRefusal(code, receiptId, stepUp)
}

const DAY_MS = 24 * 60 * 60_000
const MAX_OF_PAUSED_A_DAY = 20

/**
 * Like `recordRefusal`, for an agent that was paused before. It may retry each second until its owner answers, and would
 * bury their log. So each request to the owner is told once a day, and only 20 of them: after that, the refusal names a
 * receipt that is there.
 */
export function recordRefusalOfPaused(
  store: AgentStore,
  priced: PricedUse,
  stepUp: VaultApproval | null,
  { isNew = false } = {},
): AccountCapRefusal {
  const { use, now } = priced
  const told = store
    .listAgentReceipts(use.ownerUserId, MAX_OF_PAUSED_A_DAY, use.agentId)
    .filter(({ error, createdAt }) => error === PAUSED && now - Date.parse(createdAt) < DAY_MS)
  const isEnough = told.length === MAX_OF_PAUSED_A_DAY
  const receipt =
    told.find(({ capChallengeId }) => capChallengeId === (stepUp?.id ?? null)) ?? (isEnough ? told[0] : undefined)
  if (!receipt) return recordRefusal(store, priced, PAUSED, stepUp)
  return new AccountCapRefusal(PAUSED, receipt.id, stepUp, { isRepeated: !isNew })
}
