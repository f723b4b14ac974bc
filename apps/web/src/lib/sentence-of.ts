import { isPieceMissing, PIECE_MISSING } from './missing-piece.ts'

export const UNREACHABLE = "The server can't be reached. Check your connection and try again."
const SESSION_ENDED = 'Your session has ended. Lock the vault and sign in again.'

/**
 * What to tell a person about a failure: the error's own message, which our code writes as a sentence. Some refusals
 * bring only a status or the server's code. These say nothing to a person, who reads `fallback` instead.
 */
export function sentenceOf(error: unknown, fallback?: string): string {
  if (isPieceMissing(error)) return PIECE_MISSING
  const { message, status = 0, code }: { message?: string; status?: number; code?: string } = Object(error)
  if (error instanceof Error && message && message !== code && !/^HTTP \d+$/.test(message)) return message
  if (code === 'unauthorised') return SESSION_ENDED
  return fallback ?? (status >= 500 ? UNREACHABLE : 'Something went wrong. Try again.')
}
