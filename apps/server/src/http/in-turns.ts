import { setImmediate } from 'node:timers/promises'
import { type Answer, jsonText } from './answers.ts'

/** Answers JSON text that can be long: it goes out in pieces, and other requests get their turn between them. */
export function jsonInTurns(pieces: Generator<string, void>): Answer {
  // Read before the answer begins, while a failure can still be told.
  const { value: firstPiece = '' } = pieces.next()
  return jsonText(200, inTurns([firstPiece], pieces))
}

async function* inTurns(firstPieces: string[], laterPieces: Iterable<string>) {
  // Taken out, since a client can be slow and this would hold it until the end.
  yield* firstPieces.splice(0)
  for (const piece of laterPieces) {
    // Waiting for the client alone would let nobody in: a fast one is always ready for more.
    await setImmediate()
    yield piece
  }
}
