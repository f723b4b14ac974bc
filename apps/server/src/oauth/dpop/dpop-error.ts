import { OAuthError } from '../oauth-error.ts'

/** A proof is refused. */
export class DpopError extends OAuthError {
  override name = 'DpopError'
  /** What the client's next proof must carry, when the proof was refused for its nonce alone. */
  readonly nonce: string | null
  constructor(message: string, nonce: string | null = null) {
    const headers = nonce === null ? {} : { 'dpop-nonce': nonce }
    super(nonce === null ? 'invalid_dpop_proof' : 'use_dpop_nonce', message, 400, headers)
    this.nonce = nonce
  }
}
