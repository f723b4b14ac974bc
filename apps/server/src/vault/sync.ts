import { setImmediate } from 'node:timers/promises'
import { jsonText } from '../http/answers.ts'
import type { RouteContext } from '../http/context.ts'
import { ValidationError } from '../validate/checks.ts'

/**
 * Answers every change of the account after the cursor. Devices read from the start each time, so the answer can
 * be long: it goes out in pieces, and other requests get their turn between them.
 */
export function readChanges({ query, principal, store }: RouteContext) {
  const after = Number(query.get('after') ?? 0)
  if (!Number.isSafeInteger(after) || after < 0) throw new ValidationError('invalid sync cursor')

  const pieces = store.syncText(principal.userId, after)
  // Read before the answer begins, while a failure can still be told.
  const { value: firstPiece = '' } = pieces.next()
  return jsonText(200, inTurns(firstPiece, pieces))
}

async function* inTurns(firstPiece: string, laterPieces: Iterable<string>) {
  yield firstPiece
  for (const piece of laterPieces) {
    // Waiting for the client alone would let nobody in: a fast one is always ready for more.
    await setImmediate()
    yield piece
  }
}
