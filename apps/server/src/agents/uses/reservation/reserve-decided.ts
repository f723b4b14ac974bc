/**
 * Spends a use as it was decided.
 *
 * When the decision asks for the owner's approval, the approval has to match this very use, and no other use can have it
 * afterwards. When the decision allows the use, an approval that the caller cites is left as it is.
 */
import { type AccessGrant, approvalIsFor, type Destination, type VaultApproval } from '@orvane-tavra/agent-broker'
import { sharedQuery } from '../../../database/query.ts'
import { AccessDeniedError } from '../../../lib/refusals.ts'
import type { AskReason, DenyReason, UseDecision } from '../../access/decision/use-decision.ts'
import type { AgentStore } from '../agent-store.ts'
import { requestedUse } from './requested-use.ts'
import type { Reservation, ReservationContext, ReservationRequest } from './reservation-types.ts'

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

/** An approval by its id, and what has to agree with it: the intent that the agent signed, and where the secret goes. */
interface NamedApproval {
  id: string
  intentHash?: string | null
  destination?: Destination | null
}

export interface DecidedUse {
  accountId: string
  grant: AccessGrant
  request: ReservationRequest
  /** The approval that the caller means: by its id, or by the digest of what the owner has read about the input. */
  approval?: NamedApproval | { inputDigest: string } | null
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
  const { approval: cited } = use
  const approval =
    cited && ('id' in cited ? approvalById(store, use, cited) : approvalByInput(store, use, cited.inputDigest))
  if (!approval || approval.status === 'pending') throw new ApprovalRequiredError(reason)
  if (approval.status === 'denied') throw new UseRefusal('approval_denied')
  if (approval.status !== 'approved') throw new UseRefusal('approval_mismatch')
  return approval
}

const FIND_STEP_UP = 'SELECT 1 FROM tavra_agent_cap_approvals WHERE account_id = ? AND approval_id = ?'

/** An id that leads to no approval is refused like the approval of another use. */
function approvalById(store: AgentStore, use: DecidedUse, { id, intentHash, destination }: NamedApproval) {
  const { accountId, grant, request } = use
  // What the owner approved to end an agent's pause approves no use.
  const endsPause = sharedQuery(store.db, FIND_STEP_UP)
  const approval = endsPause.get(accountId, id) ? null : store.getAgentApproval(accountId, id)
  const asked = requestedUse(accountId, grant.id, request, { intentHash, destination })
  if (!approval || !approvalIsFor(approval, asked)) throw new UseRefusal('approval_mismatch')
  return approval
}

/** Returns null when the owner was never asked. */
function approvalByInput(store: AgentStore, { accountId, grant, request }: DecidedUse, inputDigest: string) {
  const asked = { ...requestedUse(accountId, grant.id, request), inputDigest }
  const approval = store.findAgentApproval(accountId, asked)
  if (approval && !approvalIsFor(approval, asked)) throw new UseRefusal('approval_mismatch')
  return approval
}
