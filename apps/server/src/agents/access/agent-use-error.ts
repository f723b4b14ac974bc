/** Why something about a use is refused. */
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

/** The use breaks a rule of signed uses. */
export type SignedUseCode =
  'signed_use_required' | 'grant_not_signed_use' | 'cost_above_signed_max' | 'mission_budget_exhausted'

/** The signed intent itself is refused. */
export type UseIntentCode =
  | 'intent_v2_disabled'
  | 'malformed'
  | 'unsupported'
  | 'bad_signature'
  | 'wrong_key'
  | 'wrong_audience'
  | 'expired'
  | 'not_yet_valid'
  | 'invalid_field'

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
