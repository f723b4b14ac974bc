import type { OutgoingHttpHeaders } from 'node:http'

/**
 * A refusal as OAuth gives it: `error` and `error_description` (RFC 6749, section 5.2). Both reach the client word for
 * word.
 */
export class OAuthError extends Error {
  override name = 'OAuthError'
  readonly code: string
  readonly description: string | undefined
  readonly status: number
  readonly headers: OutgoingHttpHeaders
  constructor(code: string, description?: string, status = 400, headers: OutgoingHttpHeaders = {}) {
    super(description ?? code)
    this.code = code
    this.description = description
    this.status = status
    this.headers = headers
  }
}

export function invalidRequest(description: string): OAuthError {
  return new OAuthError('invalid_request', description)
}
