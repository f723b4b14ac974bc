/** What becomes of a use that is refused: what stays of it in the database, and what the agent learns. */
import { AuthError } from '../../../http/auth-error.ts'
import { AccessDeniedError, RevisionConflictError } from '../../../lib/refusals.ts'
import { AgentUseError } from '../../access/agent-use-error.ts'
import type { DecisionSource } from '../../access/decision/use-decision.ts'
import { TooMuchStored } from '../../access/growth-refusal.ts'
import { ChildGrantError } from '../../access/lineage/child-grants.ts'
import { AccountCapRefusal } from '../caps/account-cap-refusal.ts'
import { ApprovalRequiredError, UseRefusal } from '../reservation/reserve-decided.ts'
import { SignedUseRefusal } from '../reservation/signed-use-refusal.ts'

/** The grant names the hosts to which the secret may go, and the agent wants to send it elsewhere. */
export class DestinationRefusal extends AgentUseError {
  override name = 'DestinationRefusal'
  constructor() {
    super('destination_not_allowed', 403, 'the destination is not allowed by this grant')
  }
}

/** The agent was refused so often that its uses aren't even tried for a while. */
export class TooManyRefusals extends AgentUseError {
  override name = 'TooManyRefusals'
  constructor({ isPaused }: { isPaused: boolean }) {
    const whatHelps = isPaused
      ? 'this agent is paused until the account owner lets it go on'
      : 'too many uses were refused; wait a minute, then retry'
    super('rate_limited', 429, whatHelps)
  }
}

/** Whether the refusal has written a receipt. Its transaction is committed, where any other failure leaves nothing. */
export function leavesReceipt(error: unknown): boolean {
  return error instanceof DestinationRefusal || error instanceof AccountCapRefusal
}

/** What the log says of a refused use beside the reason. */
export interface RefusalNotes {
  /** About an approval that the agent has cited and nobody has checked. */
  citation: string | null
  /** The rule that decided about the use. Null when it was refused before that. */
  source: DecisionSource | null
}

/** Whether somebody has said no, and nothing has failed. */
function isRefusal(error: unknown): error is Error {
  return [AccessDeniedError, RevisionConflictError, ChildGrantError].some((type) => error instanceof type)
}

/** Returns what the log says about a refused use, or null when the failure isn't a refusal or has written its own event. */
export function refusalDetail(error: unknown, { citation, source }: RefusalNotes): string | null {
  if (error instanceof AuthError) return joinNotes('credential_not_live', citation)
  if (error instanceof TooManyRefusals) return joinNotes('not_tried_after_many_refusals', citation)
  if (error instanceof TooMuchStored) return joinNotes('not_tried_after_many_uses', citation)
  if (!isRefusal(error)) return null
  // Agents read the log too. One more word, and they could tell a login that is missing from one that isn't theirs.
  if (error instanceof UseRefusal && error.reason === 'target_unavailable') return 'use_refused'
  return joinNotes(error.message, citation, source && sourceNote(source))
}

export function sourceNote(source: DecisionSource): string {
  return `source ${JSON.stringify(source)}`
}

export function joinNotes(...notes: (string | null)[]): string {
  return notes.filter((note) => note !== null).join('; ')
}

/** Returns the failure as the agent learns of it. */
export function refusalForAgent(error: unknown): unknown {
  // How much these two tell depends on whether the agent knows approvals.
  if (error instanceof UseRefusal || error instanceof ApprovalRequiredError) return error
  if (error instanceof RevisionConflictError) return new AgentUseError('revision_conflict', 409, 'the grant changed')
  if (error instanceof SignedUseRefusal) return new AgentUseError(error.code, 403)
  return isRefusal(error) ? new AgentUseError('use_refused', 403, error.message) : error
}
