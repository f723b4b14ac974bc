/*
 * Turns whatever was thrown while a request was handled into the HTTP answer for it. Each table
 * entry is a function that tests the error's class and builds the answer, and `errorAnswer` tries
 * them in order until one returns something. New kinds of error need an entry, or they end as a
 * bare 500.
 */
import { AuthError } from '../accounts/errors.ts'
import { AuthorityError, authorityErrorAnswer } from '../accounts-site/errors.ts'
import { AccessDeniedError, NotFoundError, RevisionConflictError } from '../store/errors.ts'
import { ValidationError } from '../validate/checks.ts'
import { type Answer, json } from './answers.ts'
import { BodyTooLargeError } from './bodies.ts'

/** The first match answers, so a subclass stands above its parent. */
const errorAnswers = [
  answerFor(RevisionConflictError, ({ currentRevision }) => json(409, { error: 'revision_conflict', currentRevision })),
  answerFor(NotFoundError, () => json(404, { error: 'not_found' })),
  answerFor(AccessDeniedError, () => json(403, { error: 'forbidden' })),
  answerFor(BodyTooLargeError, ({ message }) => json(400, invalidRequest(message), { connection: 'close' })),
  answerFor(ValidationError, ({ message }) => json(400, invalidRequest(message))),
  answerFor(AuthorityError, (error) => ({ ...authorityErrorAnswer(error, {}), cors: true })),
  answerFor(AuthError, ({ statusCode, code, message }) => json(statusCode, { error: code, message })),
]

/** A failure that nobody foresaw answers without any detail. */
export function errorAnswer(error: unknown): Answer {
  for (const answer of errorAnswers) {
    const found = answer(error)
    if (found) return found
  }
  return json(500, { error: 'internal_error' })
}

function answerFor<Failure extends Error>(
  type: new (...values: never[]) => Failure,
  answer: (error: Failure) => Answer,
) {
  // `undefined` means "not mine" and lets the loop go on to the next entry. `instanceof` accepts
  // subclasses too, which is why the order of the table matters.
  return (error: unknown) => (error instanceof type ? answer(error) : undefined)
}

function invalidRequest(message: string) {
  return { error: 'invalid_request', message }
}
