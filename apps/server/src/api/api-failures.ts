/*
 * Turns whatever a request to the vault API threw into its HTTP answer. Refused uses of agents are
 * tried first, together with the request. Everything else goes through a table in which the first
 * match wins, and which ends in a 500 that tells nothing of the cause.
 */
import type { IncomingMessage } from 'node:http'
import { refusedUseAnswer, useFailures } from '../agents/uses/refusals/use-failures.ts'
import { databaseErrorName } from '../database/sqlite-errors.ts'
import { type Answer, json } from '../http/answers.ts'
import { AuthError } from '../http/auth-error.ts'
import { BodyTooLargeError } from '../http/bodies.ts'
import { failure, failureTable } from '../http/failures.ts'
import {
  AccessDeniedError,
  NotFoundError,
  RevisionConflictError,
  ShareLimitError,
  StorageLimitError,
} from '../lib/refusals.ts'
import { ValidationError } from '../validate/checks.ts'
import { routeFailures } from './api-routes.ts'

/**
 * Where an entry passes on `message`, the caller reads it word for word, so these errors must not
 * carry anything private in their text.
 */
const answerFailure = failureTable(
  [
    // First, since some are subclasses of the failures below.
    ...routeFailures,
    ...useFailures,
    failure(RevisionConflictError, ({ currentRevision }) => json(409, { error: 'revision_conflict', currentRevision })),
    failure(NotFoundError, () => json(404, { error: 'not_found' })),
    failure(AccessDeniedError, () => json(403, { error: 'forbidden' })),
    failure(ShareLimitError, ({ message }) => json(403, { error: 'share_limit', message })),
    failure(StorageLimitError, ({ message }) => json(403, { error: 'storage_limit', message })),
    failure(BodyTooLargeError, ({ message }) => json(400, invalidRequest(message), { connection: 'close' })),
    failure(ValidationError, ({ message }) => json(400, invalidRequest(message))),
    failure(AuthError, ({ statusCode, code, message }) => json(statusCode, { error: code, message })),
    answerFullDisk,
  ],
  () => json(500, { error: 'internal_error' }),
)

/** Returns the answer that the vault API gives to a failure. */
export function answerApiFailure(error: unknown, request: IncomingMessage): Answer {
  // Needs the request because the error alone doesn't settle the answer: one
  // `ApprovalRequiredError` becomes approval_required, use_refused or forbidden, depending on the
  // contract header and the path.
  return refusedUseAnswer(error, request) ?? answerFailure(error)
}

function invalidRequest(message: string) {
  return { error: 'invalid_request', message }
}

/** Somebody whose vault is on their own computer can only do something about it if they know. */
function answerFullDisk(error: unknown): Answer | undefined {
  // Undefined means that this isn't its failure, which leaves the error to the general 500.
  if (databaseErrorName(error) !== 'SQLITE_FULL') return undefined
  const message = 'The disk that your vault is on is full. Free some space there, then try again.'
  return json(500, { error: 'disk_full', message })
}
