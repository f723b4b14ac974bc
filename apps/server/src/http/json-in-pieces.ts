import { type Answer, jsonText } from './answers.ts'

/** In characters. An answer that ends within them is sent whole: most are that short, and pieces take twice as long. */
const SHORT_ANSWER = 100_000

/**
 * Returns an answer whose JSON text can be long. It is sent in pieces, so that other requests get their turn. An empty
 * piece only lets them have it.
 */
export function jsonInPieces(pieces: Generator<string, void>): Answer {
  // Read before the answer begins, while a failure can still become an error answer.
  const { value: firstPiece = '' } = pieces.next()
  const firstPieces = [firstPiece]
  if (firstPiece !== '' && firstPiece.length < SHORT_ANSWER) {
    const second = pieces.next()
    if (second.done) return jsonText(200, firstPiece)
    firstPieces.push(second.value)
  }
  return jsonText(200, inPieces(firstPieces, pieces))
}

/**
 * Returns an answer with a list of records behind its other members. A long list is made and sent in pieces, so that
 * other requests get their turn. They also get it wherever the list has `undefined` in place of a record.
 */
export function recordsInPieces(members: object, records: Iterable<unknown>, name = 'records'): Answer {
  return jsonInPieces(recordsText(members, records, name))
}

function* recordsText(members: object, records: Iterable<unknown>, name: string): Generator<string, void> {
  let text = JSON.stringify({ ...members, [name]: [] }).slice(0, -']}'.length)
  let separator = ''
  for (const record of records) {
    if (record === undefined) {
      yield ''
      continue
    }
    text += separator + JSON.stringify(record)
    separator = ','
    if (text.length >= SHORT_ANSWER) {
      yield text
      text = ''
    }
  }
  yield `${text}]}`
}

async function* inPieces(firstPieces: string[], laterPieces: Iterable<string>) {
  // Removed from the list, which would otherwise keep the pieces in memory until a slow client has taken everything.
  yield* firstPieces.splice(0)
  yield* laterPieces
}
