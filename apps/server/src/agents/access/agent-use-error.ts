import type { SignedUseCode } from '../uses/reservation/signed-use-refusal.ts'
import type { UseIntentCode } from '../uses/signed-uses/use-intent-error.ts'

type AgentUseCode =
  | 'operation_not_allowed'
  | 'use_refused'
  | 'revision_conflict'
  | 'destination_not_allowed'
  | SignedUseCode
  | UseIntentCode
  | 'no_intent_key'
  | 'intent_already_used'
  | 'not_found'
  | 'daily_limit'
  | 'rate_limited'
  | 'result_already_recorded'
  | 'receipts_unsigned'
  | 'request_approved'
  | 'request_denied'
  | 'request_expired'
  | 'grant_unavailable'

/** A use or its result is refused. The agent learns the code and the message. */
export class AgentUseError extends Error {
  override name = 'AgentUseError'
  readonly code: AgentUseCode
  readonly status: number
  constructor(code: AgentUseCode, status: number, message: string = code) {
    super(message)
    this.code = code
    this.status = status
  }
}
