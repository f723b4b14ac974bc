/*
 * Checks which sentence a person reads for a refusal, given its status and the server's answer.
 * Each case builds both kinds of error from the same answer and expects the same sentence from
 * them.
 */
import { ApiRequestError, refusalIn } from '@orvane-tavra/web-core'
import { AccountError } from '@orvane-tavra/web-core/accounts'
import { expect, it } from 'vitest'
import { sentenceOf } from './sentence-of.ts'

const SESSION_ENDED = 'Your session has ended. Lock the vault and sign in again.'
const UNREACHABLE = "The server can't be reached. Check your connection and try again."
const UNKNOWN = 'Something went wrong. Try again.'
const LAST_OWNER = 'Name another owner first.'

// A message is shown only if it differs from the code: `last_owner` brings a sentence of its own,
// `unauthorised` just repeats itself. Without a usable message, a status of 500 or more blames the
// connection, and a lower one gives the general sentence.
it.each<[string, number, object, string]>([
  ['another device has ended the session', 401, { error: 'unauthorised', message: 'unauthorised' }, SESSION_ENDED],
  ['a proxy finds no server', 502, {}, UNREACHABLE],
  ['the server fails', 500, { error: 'internal_error' }, UNREACHABLE],
  ['the server refuses with a code alone', 403, { error: 'forbidden' }, UNKNOWN],
  ['a proxy refuses', 403, {}, UNKNOWN],
  ['the server says why it refuses', 409, { error: 'last_owner', message: LAST_OWNER }, LAST_OWNER],
])('tells a person in words that %s', (_what, status, answer, sentence) => {
  const refusal = refusalIn({ ok: false, status, answer })
  for (const error of [new ApiRequestError(status, answer), new AccountError(refusal.message, refusal)]) {
    expect(sentenceOf(error)).toBe(sentence)
  }
})
