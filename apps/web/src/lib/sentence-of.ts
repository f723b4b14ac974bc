import { isPieceMissing, PIECE_MISSING } from './missing-piece.ts'

/** What to tell a person about a failure: the error's own message, which our code writes as a sentence. */
export function sentenceOf(error: unknown, fallback = 'Something went wrong. Try again.'): string {
  if (isPieceMissing(error)) return PIECE_MISSING
  return (error instanceof Error && error.message) || fallback
}
