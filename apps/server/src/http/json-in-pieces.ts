import { setImmediate } from 'node:timers/promises'
import { type Answer, jsonText } from './answers.ts'

/** In characters. An answer that ends within them is sent whole: most are that short, and pieces take twice as long. */
const SHORT_ANSWER = 100_000

/**
 * Returns an answer whose JSON text can be long. It is sent in pieces, so that other requests get their turn. An empty
 * piece only lets them have it.
 */
export function jsonInPieces(pieces: Generator<string, void>, status = 200): Answer {
  // Read before the answer begins, while a failure can still become an error answer.
  const { value: firstPiece = '' } = pieces.next()
  const firstPieces = [firstPiece]
  if (firstPiece !== '' && firstPiece.length < SHORT_ANSWER) {
    const second = pieces.next()
    if (second.done) return jsonText(status, firstPiece)
    firstPieces.push(second.value)
  }
  return jsonText(status, inPieces(firstPieces, pieces))
}

/**
 * Returns an answer with a list of records behind its other members. A long list is made and sent in pieces, so that
 * other requests get their turn. They also get it wherever the list has `undefined` in place of a record.
 */
export function recordsInPieces(members: object, records: Iterable<unknown>): Answer {
  return jsonInPieces(recordsText(members, records))
}

function* recordsText(members: object, records: Iterable<unknown>): Generator<string, void> {
  let text = JSON.stringify({ ...members, records: [] }).slice(0, -']}'.length)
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

/** Like `json`, for a value with lists that can be long. */
export function largeJson(status: number, value: object): Answer {
  return jsonInPieces(largeText(value), status)
}

function* largeText(value: object): Generator<string, void> {
  let text = ''
  for (const part of partsOf(value)) {
    text += part
    if (text.length < SHORT_ANSWER) continue
    yield text
    text = ''
  }
  yield text
}

function* partsOf(value: object): Generator<string, void> {
  let separator = Array.isArray(value) ? '[' : '{'
  for (const [name, inner] of Object.entries(value)) {
    if (inner === undefined) continue
    yield Array.isArray(value) ? separator : `${separator}${JSON.stringify(name)}:`
    // Records are short: only lists and what holds them are taken apart.
    if (hasList(inner)) yield* partsOf(inner)
    else yield JSON.stringify(inner)
    separator = ','
  }
  if (separator !== ',') yield separator
  yield Array.isArray(value) ? ']' : '}'
}

function hasList(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false
  return Array.isArray(value) || Object.values(value).some(Array.isArray)
}

async function* inPieces(firstPieces: string[], laterPieces: Iterable<string>) {
  // Removed from the list, which would otherwise keep the pieces in memory until a slow client has taken everything.
  yield* firstPieces.splice(0)
  for (const piece of laterPieces) {
    // Waiting for the client is not enough: a fast client is always ready, and other requests would get no turn.
    if (piece !== '') await setImmediate()
    yield piece
  }
}
