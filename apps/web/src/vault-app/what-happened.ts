import { sentenceOf } from '../lib/sentence-of.ts'
import { isUnreachable } from './connection.ts'

/** Returns the end of a sentence that begins with what succeeded, such as "Saved 2 of 3 items, then …". */
export function whatHappened(error: unknown): string {
  if (isUnreachable(error)) return 'the server could not be reached.'
  return `something went wrong (${sentenceOf(error, 'no reason given')}).`
}
