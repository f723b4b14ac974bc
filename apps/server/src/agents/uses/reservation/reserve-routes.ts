/**
 * The route by which an older client, which holds the unlocked vault, spends one use of a grant for an agent. It does so
 * on its owner's session.
 */
import { inputDigest } from '@orvane-tavra/agent-broker'
import type { AgentUseReservationRequest } from '@orvane-tavra/web-core/records'
import { immediateKeeping } from '../../../database/transaction.ts'
import { json } from '../../../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson } from '../../../http/api-request.ts'
import { LEGACY_USER } from '../../../http/callers.ts'
import { route } from '../../../http/routes.ts'
import { AccessDeniedError } from '../../../lib/refusals.ts'
import { assertAgentUseReservationRequest } from '../../../validate/agent-records/reservation-request.ts'
import type { AgentCredentials } from '../../access/credentials/agent-credentials.ts'
import { optsInToApprovalContract } from '../../access/decision/approval-contract.ts'
import { decideUse, type PassportRules } from '../../access/decision/use-decision.ts'
import { assertMayStoreMore, OWNER } from '../../access/growth-refusal.ts'
import { type ApprovalPosture, agentUseCategory } from '../../access/posture/agent-shield-approval.ts'
import type { ReceiptSigner } from '../../evidence/receipts/receipt-signer.ts'
import type { AgentStore } from '../agent-store.ts'
import { AccountCapRefusal } from '../caps/account-cap-refusal.ts'
import { type DecidedReservation, reserveDecided } from './reserve-decided.ts'

interface ReserveServices {
  store: AgentStore
  agentCredentials: AgentCredentials | null
  passports: PassportRules | null
  posture: ApprovalPosture
  receiptSigner: ReceiptSigner | null
  now: () => number
}

type ReserveRequest = CallerRequest & ReserveServices

export const reserveRoutes: readonly ApiRoute<ReserveServices>[] = [
  route('POST', '/api/agent/grants/:id/reserve', LEGACY_USER, reserveUse),
]

async function reserveUse(asked: ReserveRequest, grantId: string) {
  const { request, principal, store, posture, receiptSigner, now } = asked
  const body = await readCallerJson(asked)
  assertAgentUseReservationRequest(body)
  // This comes before the transaction and applies to each kind of operation, because a reservation
  // adds records to the owner's account.
  assertMayStoreMore(store.db, principal.userId, OWNER)
  // Operations other than `USE` skip the decision and its approvals. The store still checks them
  // against the grant. Neither path sets `allowDelegated`, so a grant that was handed on is
  // refused here.
  if (body.operation !== 'USE') {
    if (posture.categoriesMode) throw new AccessDeniedError('legacy category reservations only support USE')
    const context = { now: now(), signer: receiptSigner }
    return json(200, store.reserveAgentGrantUse(principal.userId, grantId, body, context))
  }

  const knowsApprovals = optsInToApprovalContract(request)
  // The decision and the spending share one transaction, so the grant and the approval can't
  // change in between. A refusal by the account's limits still commits what it wrote, such as its
  // audit event or a pending approval, and then reaches the client. Other errors roll everything
  // back.
  const reserved = immediateKeeping(
    store.db,
    (error) => error instanceof AccountCapRefusal,
    () => reserveAsDecided(asked, grantId, body, knowsApprovals),
  )
  // Without categories this is undefined, and the JSON answer then has no such field.
  const category = posture.categoriesMode ? agentUseCategory(reserved.grant) : undefined
  return json(200, { ...(knowsApprovals ? reserved : asOlderClientsKnowIt(reserved)), category })
}

function reserveAsDecided(
  { principal, store, agentCredentials, passports, posture, receiptSigner, now }: ReserveRequest,
  grantId: string,
  request: AgentUseReservationRequest,
  consumeApproval: boolean,
): DecidedReservation {
  const accountId = principal.userId
  // The grant is read inside the transaction, so the decision is about the same revision that the
  // reservation counts on.
  const grant = store.getAgentGrant(accountId, grantId)
  if (!grant) throw new AccessDeniedError('grant unavailable')
  const { agentId, operation, targetType, targetId } = request
  // The session is the owner's, so the agent is merely named by the request. `decideUse` is told
  // so by the kind of the actor.
  const decision = decideUse(
    { store, credentials: agentCredentials, passports, now, ...posture },
    { accountId, grant, actor: { kind: 'legacy_user', agentId }, operation, targetType, targetId },
  )
  // The request cites no approval by id, so the digest of its input has to find it. A request
  // without a digest is treated as one with an empty input, and matches an approval that was asked
  // for with `{}`.
  const approval = { inputDigest: request.inputDigest ?? inputDigest({}) }
  const reservationContext = { now: now(), signer: receiptSigner }
  const use = { accountId, grant, request, approval, reservationContext, consumeApproval }
  return reserveDecided({ store }, decision, use)
}

/** An older client consumes the approval of the use by itself. It only learns that a paused agent goes on. */
function asOlderClientsKnowIt(reserved: DecidedReservation) {
  // Removes the four approval fields and puts `approvalConsumed` back only for an approval that
  // ended a pause. An approval for the use itself is not mentioned, since this client still has to
  // consume it.
  const { approvalConsumed, approvalId, capApprovalConsumed, capApprovalId, ...reservation } = reserved
  return capApprovalConsumed ? { ...reservation, approvalConsumed: true } : reservation
}
