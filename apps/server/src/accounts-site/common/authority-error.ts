/** Refusals of the accounts site and of the back channel. Their code is all that a caller learns. */
import { randomUUID } from 'node:crypto'
import type { Answer } from '../../http/answers.ts'
import { AuthError } from '../../http/auth-error.ts'
import { BodyTooLargeError } from '../../http/bodies.ts'
import { type AnswerFailure, failureTable } from '../../http/failures.ts'
import { errorName } from '../../lib/error-name.ts'
import { DeletionPendingError, OperationConflictError } from '../../lib/refusals.ts'
import { ValidationError } from '../../validate/checks.ts'
import { siteJson } from './site-answers.ts'

/** The refusals of a deletion, which have the same status on every route. */
const DELETION_STATUS = {
  invalid_request: 400,
  invalid_intent: 401,
  unauthorised: 401,
  reauth_required: 401,
  invalid_proof: 401,
  invalid_second_factor: 401,
  wrong_audience: 403,
  wrong_action: 403,
  forbidden: 403,
  account_deleting: 403,
  operation_not_found: 404,
  generation_mismatch: 409,
  operation_conflict: 409,
  deletion_pending: 409,
  receipt_conflict: 409,
  last_owner: 409,
}

const STATUSES = {
  ...DELETION_STATUS,
  invalid_client: 400,
  invalid_grant: 400,
  invalid_scope: 400,
  invalid_redirect_uri: 400,
  invalid_pkce: 400,
  csrf_failed: 403,
  membership_required: 403,
  stale_session: 403,
  invite_email_mismatch: 403,
  not_found: 404,
  org_not_found: 404,
  method_not_allowed: 405,
  binding_conflict: 409,
  idempotency_conflict: 409,
  already_established: 409,
  already_member: 409,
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
  readonly status: number
  /** How long a caller who came too often has to wait. */
  readonly retryAfterSeconds: number
  constructor(code: AuthorityErrorCode, retryAfterSeconds = 60) {
    super(code)
    this.code = code
    this.status = STATUSES[code]
    this.retryAfterSeconds = retryAfterSeconds
  }
}

export function refusalAnswer({ code, status, retryAfterSeconds }: AuthorityError, more: object = {}): Answer {
  const headers: Answer['headers'] = {}
  if (code === 'rate_limited') headers['retry-after'] = String(retryAfterSeconds)
  // The rest of the body is not read, so the connection can't carry another request.
  if (code === 'payload_too_large') headers.connection = 'close'
  return siteJson(status, { version: 1, error: code, ...more }, headers)
}

/** The answer to a failure on the site's own routes and on the back channel. */
export const answerSiteFailure = refusalTable(() => ({ requestId: randomUUID() }))
/** The answer to a failure between the servers that delete across applications. It has no request id. */
export const answerPeerFailure = refusalTable(() => ({}))

function refusalTable(more: () => object): AnswerFailure {
  const known = (error: unknown) => {
    const refusal = refusalOf(error)
    return refusal && refusalAnswer(refusal, more())
  }
  return failureTable([known], (error) => {
    console.error(`authority v1: unexpected failure (${errorName(error)})`)
    return refusalAnswer(new AuthorityError('storage_unavailable'), more())
  })
}

/** Returns the refusal that a known failure stands for, and undefined for an unexpected failure. */
export function refusalOf(error: unknown): AuthorityError | undefined {
  if (error instanceof AuthorityError) return error
  if (error instanceof BodyTooLargeError) return new AuthorityError('payload_too_large')
  if (error instanceof ValidationError) return new AuthorityError('invalid_request')
  if (error instanceof OperationConflictError) return new AuthorityError(error.code)
  if (error instanceof AuthError || error instanceof DeletionPendingError) {
    return new AuthorityError(isKnown(error.code) ? error.code : 'unauthorised')
  }
  return undefined
}

function isKnown(code: string): code is AuthorityErrorCode {
  return Object.hasOwn(STATUSES, code)
}
