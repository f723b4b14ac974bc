import { AccessDeniedError } from '../../../lib/refusals.ts'
import type { SignedUseCode } from '../../access/agent-use-error.ts'

/** A use breaks a rule of signed uses: it lacks the intent that the agent must sign, or costs more than may be spent. */
export class SignedUseRefusal extends AccessDeniedError {
  override name = 'SignedUseRefusal'
  readonly code: SignedUseCode
  constructor(code: SignedUseCode) {
    super(code)
    this.code = code
  }
}
