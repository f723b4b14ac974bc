/** Refusals in the form that OAuth and OpenID Connect give them: `error` and `error_description`. */
import type { OutgoingHttpHeaders } from 'node:http'
import { type AnswerFailure, failure, failureTable } from '../../http/failures.ts'
import { errorName } from '../../lib/error-name.ts'
import { siteJson } from '../common/site-answers.ts'

export class OAuthError extends Error {
  override name = 'OAuthError'
  readonly status: number
  readonly code: string
  readonly description: string | undefined
  readonly headers: OutgoingHttpHeaders
  constructor(status: number, code: string, description?: string, headers: OutgoingHttpHeaders = {}) {
    super(description ?? code)
    this.status = status
    this.code = code
    this.description = description
    this.headers = headers
  }
}

export function invalidRequest(description: string): OAuthError {
  return new OAuthError(400, 'invalid_request', description)
}

export function tooMany(description: string, retryAfterSeconds = 60): OAuthError {
  return new OAuthError(429, 'rate_limited', description, { 'retry-after': String(retryAfterSeconds) })
}

/** The same error whatever is wrong with a code, so that a stranger can't find out which parts were right. */
export function invalidCode(): OAuthError {
  return new OAuthError(400, 'invalid_grant', 'the code is invalid, expired, used or not bound to this request')
}

/** Turns failures into answers. Of an unexpected failure, only the name of the error is logged. */
export function oauthFailures(log: (line: string) => void = console.info): AnswerFailure {
  const refused = failure(OAuthError, ({ status, code, description, headers }) =>
    siteJson(status, { error: code, error_description: description }, headers),
  )
  return failureTable([refused], (error) => {
    log(`oidc: unexpected failure (${errorName(error)})`)
    return siteJson(500, { error: 'server_error' })
  })
}
