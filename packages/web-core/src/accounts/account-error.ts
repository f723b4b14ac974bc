import { type Reply, refusalIn } from '../api/index.ts'
import type { CredentialsRetry } from './credentials-finish.ts'

interface AccountErrorDetails {
  status?: number
  code?: string
  retry?: CredentialsRetry
  cause?: AccountError
}

/** Every failure of the account client except those of the transport, such as a lost connection. */
export class AccountError extends Error {
  override name = 'AccountError'
  /** The HTTP status, or 0 when the error doesn't come from an answer of the server. */
  readonly status: number
  readonly code: string
  /** Set when the outcome of a credential change is unknown. The caller passes it to `retryCredentialsFinish`. */
  declare readonly retry?: CredentialsRetry

  constructor(message: string, { status = 0, code = '', retry, cause }: AccountErrorDetails = {}) {
    super(message, cause && { cause })
    this.status = status
    this.code = code
    if (retry) this.retry = retry
  }
}

/** Returns the server's refusal as an error. */
export function refusalOf(reply: Reply): AccountError {
  const refusal = refusalIn(reply)
  return new AccountError(refusal.message, refusal)
}
