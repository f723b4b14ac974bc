import { sentenceOf } from '../lib/sentence-of.ts'
import { isUnreachable } from './connection.ts'

/** Ends a sentence that began with what went well. */
export function whatHappened(error: unknown): string {
  if (isUnreachable(error)) return 'the server could not be reached.'
  return `something went wrong (${sentenceOf(error, 'no reason given')}).`
}
