/** Refusals of the accounts site and of the back channel. Their code is all that a caller learns. */
import { randomUUID } from 'node:crypto'
import { AuthError } from '../accounts/errors.ts'
import type { Answer } from '../http/answers.ts'
import { BodyTooLargeError } from '../http/bodies.ts'
import { errorName } from '../lib/error-name.ts'
import { DeletionPendingError } from '../store/errors.ts'
import { ValidationError } from '../validate/checks.ts'
import { siteJson } from './answers.ts'

/**
 * Serves as the type of the codes and as the list that `isKnown` consults at run time. Adding a
 * code here therefore also lets an account error with that code through under its own name,
 * instead of as `unauthorised`.
 */
const STATUSES = {
  invalid_request: 400,
  invalid_client: 400,
  invalid_grant: 400,
  invalid_scope: 400,
  invalid_redirect_uri: 400,
  invalid_pkce: 400,
  unauthorised: 401,
  csrf_failed: 403,
  forbidden: 403,
  wrong_audience: 403,
  account_deleting: 403,
  membership_required: 403,
  stale_session: 403,
  invite_email_mismatch: 403,
  not_found: 404,
  org_not_found: 404,
  method_not_allowed: 405,
  generation_mismatch: 409,
  deletion_pending: 409,
  idempotency_conflict: 409,
  already_established: 409,
  already_member: 409,
  last_owner: 409,
  org_limit: 409,
  payload_too_large: 413,
  unsupported_media_type: 415,
  rate_limited: 429,
  storage_unavailable: 503,
}

export type AuthorityErrorCode = keyof typeof STATUSES

export class AuthorityError extends Error {
  override name = 'AuthorityError'
  readonly code: AuthorityErrorCode
  /** When somebody who came too often may try again. */
  readonly retryAfterSeconds: number
  /**
   * The wait reaches the caller only with `rate_limited`; for other codes the default of 60 is
   * carried along unused.
   */
  constructor(code: AuthorityErrorCode, retryAfterSeconds = 60) {
    super(code)
    this.code = code
    this.retryAfterSeconds = retryAfterSeconds
  }
}

/** The answer to any failure. One that nobody foresaw is logged and answered without a detail. */
export function authorityErrorAnswer(error: unknown): Answer {
  const refusal = refusalOf(error)
  // Only the name of the error is logged. A `storage_unavailable` that was thrown on purpose is a
  // refusal, so it gives the same 503 without a log line.
  if (!refusal) console.error(`authority v1: unexpected failure (${errorName(error)})`)
  const { code, retryAfterSeconds } = refusal ?? new AuthorityError('storage_unavailable')

  const headers: Answer['headers'] = {}
  if (code === 'rate_limited') headers['retry-after'] = String(retryAfterSeconds)
  // The rest of the body is not read.
  if (code === 'payload_too_large') headers.connection = 'close'
  return siteJson(STATUSES[code], { version: 1, error: code, requestId: randomUUID() }, headers)
}

/**
 * Translates errors of other modules into codes of the table. Undefined means that nobody foresaw
 * the error, which is what makes the caller log it.
 */
function refusalOf(error: unknown): AuthorityError | undefined {
  if (error instanceof AuthorityError) return error
  if (error instanceof BodyTooLargeError) return new AuthorityError('payload_too_large')
  if (error instanceof ValidationError) return new AuthorityError('invalid_request')
  if (error instanceof AuthError || error instanceof DeletionPendingError) {
    // Only the code is carried over, so a `rate_limited` from the accounts is answered with the
    // default wait of 60 seconds. A code that the table lacks becomes `unauthorised`, hence 401.
    return new AuthorityError(isKnown(error.code) ? error.code : 'unauthorised')
  }
  return undefined
}

function isKnown(code: string): code is AuthorityErrorCode {
  // `hasOwn` looks at the table's own keys; `in` would also accept inherited names such as
  // `toString`, which have no status.
  return Object.hasOwn(STATUSES, code)
}
