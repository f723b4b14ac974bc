import type { CredentialsRetry } from './credentials-finish.ts'

interface AccountErrorDetails {
  status?: number
  code?: string
  retry?: CredentialsRetry
  cause?: AccountError
}

/** Every failure of the account client but the transport's own. */
export class AccountError extends Error {
  override name = 'AccountError'
  /** The HTTP status, or 0 when no answer stands behind the error. */
  readonly status: number
  readonly code: string
  /** Settles a credential change whose outcome is unknown. */
  declare readonly retry?: CredentialsRetry

  constructor(message: string, { status = 0, code = '', retry, cause }: AccountErrorDetails = {}) {
    super(message, cause && { cause })
    this.status = status
    this.code = code
    if (retry) this.retry = retry
  }
}
