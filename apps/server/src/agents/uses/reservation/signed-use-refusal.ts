import { AccessDeniedError } from '../../../lib/refusals.ts'

export type SignedUseCode =
  'signed_use_required' | 'grant_not_signed_use' | 'cost_above_signed_max' | 'mission_budget_exhausted'

/** A use breaks a rule of signed uses: it lacks the intent that the agent must sign, or costs more than may be spent. */
export class SignedUseRefusal extends AccessDeniedError {
  override name = 'SignedUseRefusal'
  readonly code: SignedUseCode
  constructor(code: SignedUseCode) {
    super(code)
    this.code = code
  }
}
