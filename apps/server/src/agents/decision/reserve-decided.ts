/**
 * Spends a use as it was decided.
 *
 * When the decision asks for the owner's approval, the approval has to match this very use, and no other use can have it
 * afterwards. When the decision allows the use, an approval that the caller cites is left as it is.
 */
import { isDeepStrictEqual } from 'node:util'
import type { AccessGrant, Destination, VaultApproval } from '@orvane-tavra/agent-broker'
import { query } from '../../database/query.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import type { AgentStore, SoughtBinding } from '../agent-store.ts'
import type { Reservation, ReservationContext, ReservationRequest } from '../reservation/reservation-types.ts'
import type { AskReason, DenyReason, UseDecision } from './use-decision.ts'

/** The use is refused. The reason stays on the server. */
export class UseRefusal extends AccessDeniedError {
  override name = 'UseRefusal'
  readonly reason: DenyReason | 'approval_mismatch' | 'approval_denied'
  constructor(reason: UseRefusal['reason']) {
    super(reason)
    this.reason = reason
  }
}

/** The owner has to approve the use first. */
export class ApprovalRequiredError extends AccessDeniedError {
  override name = 'ApprovalRequiredError'
  readonly code = 'approval_required'
  readonly reason: AskReason
  constructor(reason: AskReason) {
    super('approval required')
    this.reason = reason
  }
}

/**
 * The approval that a caller means: by its id, or by everything that it has to bind. Beside the id stands what the use
 * brings of it: the intent that the agent has signed, and where the secret goes.
 */
export type CitedApproval =
  { id: string; intentHash?: string | null; destination?: Destination | null } | { binding: SoughtBinding }

export interface DecidedUse {
  accountId: string
  grant: AccessGrant
  request: ReservationRequest
  approval?: CitedApproval | null
  reservationContext?: ReservationContext
  /** False when the caller consumes the approval by itself. */
  consumeApproval?: boolean
}

export interface DecidedReservation extends Omit<Reservation, 'approvalConsumed'> {
  /** The use has consumed an approval, of whichever kind. */
  approvalConsumed: boolean
  /** The approval for this use. Null when it needed none. */
  approvalId: string | null
  capApprovalConsumed: boolean
  /** The approval that let a paused agent go on with this use. */
  capApprovalId: string | null
}

/** Takes part in the transaction in which the use was decided. */
export function reserveDecided(
  { store }: { store: AgentStore },
  decided: UseDecision,
  use: DecidedUse,
): DecidedReservation {
  if (decided.decision === 'deny') throw new UseRefusal(decided.reason)
  const approvalId = decided.decision === 'ask' ? givenApproval(store, use, decided.reason).id : null

  const { accountId, grant, request, reservationContext, consumeApproval = true } = use
  const context = { ...reservationContext, validatedShieldApprovalId: approvalId }
  const reservation = store.reserveAgentGrantUse(accountId, grant.id, request, context)
  const consumed = approvalId !== null && consumeApproval
  if (consumed) store.consumeAgentApproval(accountId, approvalId)

  const capApprovalId = reservation.accountCap.stepUpApprovalId
  const capApprovalConsumed = capApprovalId !== null
  const approvalConsumed = consumed || capApprovalConsumed
  return { ...reservation, approvalConsumed, approvalId, capApprovalConsumed, capApprovalId }
}

/** Returns the owner's approval of this use. Fails when there is none, or none yet. */
function givenApproval(store: AgentStore, use: DecidedUse, reason: AskReason): VaultApproval {
  const approval = citedApproval(store, use)
  if (!approval || approval.status === 'pending') throw new ApprovalRequiredError(reason)
  if (approval.status === 'denied') throw new UseRefusal('approval_denied')
  if (approval.status !== 'approved') throw new UseRefusal('approval_mismatch')
  return approval
}

const BOUND_FIELDS = ['agentId', 'runId', 'operation', 'targetType', 'targetId', 'purpose'] as const

/** Returns null when no approval is cited, or none was ever asked for. Refuses an approval of anything but this use. */
function citedApproval(
  store: AgentStore,
  { accountId, grant, request, approval: cited }: DecidedUse,
): VaultApproval | null {
  if (!cited) return null
  const byId = 'id' in cited
  const approval = byId ? findById(store, accountId, cited.id) : store.findAgentApproval(accountId, cited.binding)
  if (!approval && !byId) return null
  const isMatch =
    approval?.ownerUserId === accountId &&
    approval.grantId === grant.id &&
    approval.grantRevision === request.expectedRevision &&
    BOUND_FIELDS.every((field) => approval[field] === request[field]) &&
    (byId || approval.inputDigest === cited.binding.inputDigest) &&
    (!byId || namesDestination(approval, cited.destination)) &&
    // An approval for a signed intent is for that intent alone, and never for a use without one.
    (approval.inputSummary.intentHash ?? null) === ((byId && cited.intentHash) || null)
  if (!isMatch) throw new UseRefusal('approval_mismatch')
  return approval
}

/** What the owner has approved for one destination is for that one alone. */
function namesDestination({ inputSummary }: VaultApproval, used: Destination | null = null): boolean {
  return inputSummary.destination === undefined || isDeepStrictEqual(inputSummary.destination, used)
}

/** Finds nothing that the owner approved to end an agent's pause: that approves no use. */
function findById(store: AgentStore, accountId: string, approvalId: string): VaultApproval | null {
  const endsPause = query(store.db, 'SELECT 1 FROM tavra_agent_cap_approvals WHERE account_id = ? AND approval_id = ?')
  return endsPause.get(accountId, approvalId) ? null : store.getAgentApproval(accountId, approvalId)
}
