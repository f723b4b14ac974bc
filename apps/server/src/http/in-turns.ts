import { setImmediate } from 'node:timers/promises'
import { type Answer, jsonText } from './answers.ts'

/** Returns an answer whose JSON text can be long. It is sent in pieces, so that other requests get their turn. */
export function jsonInTurns(pieces: Generator<string, void>): Answer {
  // Read before the answer begins, while a failure can still become an error answer.
  const { value: firstPiece = '' } = pieces.next()
  return jsonText(200, inTurns([firstPiece], pieces))
}

async function* inTurns(firstPieces: string[], laterPieces: Iterable<string>) {
  // Removed from the list, which would otherwise keep the piece in memory until a slow client has taken everything.
  yield* firstPieces.splice(0)
  for (const piece of laterPieces) {
    // Waiting for the client is not enough: a fast client is always ready, and other requests would get no turn.
    await setImmediate()
    yield piece
  }
}
