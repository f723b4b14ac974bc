/** A proof is refused. The message reaches the client word for word. */
export class DpopError extends Error {
  override name = 'DpopError'
  readonly code: 'invalid_dpop_proof' | 'use_dpop_nonce'
  /** What the client's next proof must carry, when the proof was refused for its nonce alone. */
  readonly nonce: string | null
  constructor(message: string, nonce: string | null = null) {
    super(message)
    this.code = nonce === null ? 'invalid_dpop_proof' : 'use_dpop_nonce'
    this.nonce = nonce
  }
}
