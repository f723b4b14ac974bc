/** What the OpenID Connect provider and the resource tokens answer to a failure. */
import { type AnswerFailure, failure, failureTable } from '../../http/failures.ts'
import { errorName } from '../../lib/error-name.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'
import { siteJson } from '../common/site-answers.ts'

export function tooMany(description: string, retryAfterSeconds = 60): OAuthError {
  return new OAuthError('rate_limited', description, 429, { 'retry-after': String(retryAfterSeconds) })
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
