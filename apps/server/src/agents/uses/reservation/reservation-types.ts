import type { AccessGrant, Destination, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type { AgentUseReservationRequest } from '@orvane-tavra/web-core/records'
import type { ReceiptSigner } from '../../evidence/receipts/receipt-signer.ts'

/** One use of a grant, as the caller asks for it. */
export type ReservationRequest = Omit<AgentUseReservationRequest, 'inputDigest'>

export interface ReservationContext {
  /** Milliseconds. */
  now?: number
  /** Without it, a grant that one agent handed to another is refused. */
  allowDelegated?: boolean
  /** Null for a use that no signed intent asks for. */
  signedIntent?: { maxSpendCents: number; summary: IntentSummary } | null
  signer?: ReceiptSigner | null
  channel?: VaultAuditEvent['channel']
  traceId?: string
  actorId?: string
  unverifiedApprovalCited?: boolean
  /** The approval that the decision has already matched with this use. */
  validatedShieldApprovalId?: string | null
}

export interface IntentSummary {
  intentHash: string
  maxSpendCents: number
  destination?: Destination
}

export interface Reservation {
  /** The grant after this use: `usedCount` and `revision` are one higher. */
  grant: AccessGrant
  accountCap: { spendCents: number; currency: 'AUD'; stepUpApprovalId: string | null }
  /** Only present when the use consumed an approval that lets a paused agent go on. */
  approvalConsumed?: true
  /** 1 for the grant's first use. */
  useOrdinal: number
  reservationId: string
}

/** The owner's limits on everything that the account's agents spend and on how fast they go. */
export interface AccountCaps {
  /**
   * Charges one use, inside the transaction that reserves it. Throws an `AccountCapRefusal` when a limit stops the use.
   * `grant` carries what the use costs, which can be more than the stored grant says.
   */
  reserve(grant: AccessGrant, request: ReservationRequest, options: AccountCapOptions): Reservation['accountCap']
}

/** What the use is charged to, and what the receipt of a refusal says about it. */
export interface AccountCapOptions extends Omit<ReservationContext, 'now' | 'allowDelegated' | 'signedIntent'> {
  now: number
  /** The grant, the one it was handed on from, and so on. */
  lineage: readonly AccessGrant[]
  /** Null for a use that no signed intent asks for. */
  intentSummary: IntentSummary | null
}
