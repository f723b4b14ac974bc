import { setImmediate } from 'node:timers/promises'
import type { Steps } from '../lib/steps.ts'
import { type Answer, jsonText } from './answers.ts'

/** In characters. An answer that ends within them is sent whole: most are that short, and pieces take twice as long. */
const SHORT_ANSWER = 100_000

/**
 * Returns an answer whose JSON text can be long. It is sent in pieces, so that other requests get their turn. An empty
 * piece only lets them have it.
 */
export function jsonInPieces(pieces: Iterator<string, void> & Iterable<string>, status = 200): Answer {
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

/**
 * Like `json`, for a value with lists that can be long. Its text is made before the first piece is sent. So a slow client
 * keeps only the text in memory, and not what it is made of.
 */
export function* largeJson(status: number, value: object): Steps<Answer> {
  const pieces: string[] = []
  let keeps = 0
  let text = ''
  for (const part of partsOf(value)) {
    text += part
    if (text.length < SHORT_ANSWER) continue
    pieces.push(text)
    keeps += text.length
    text = ''
    yield
  }
  pieces.push(text)
  return { ...jsonInPieces(pieces.values(), status), keeps }
}

function* partsOf(value: object): Generator<string, void> {
  let separator = '{'
  for (const [name, inner] of Object.entries(value)) {
    if (inner === undefined) continue
    yield `${separator}${JSON.stringify(name)}:`
    separator = ','
    if (Array.isArray(inner)) yield* listParts(inner)
    else if (hasList(inner)) yield* partsOf(inner)
    else yield JSON.stringify(inner)
  }
  yield separator === ',' ? '}' : '{}'
}

/** What lists hold is short, and so isn't taken apart any further. */
function* listParts(list: readonly unknown[]): Generator<string, void> {
  let separator = '['
  for (const element of list) {
    yield separator + JSON.stringify(element)
    separator = ','
  }
  yield separator === ',' ? ']' : '[]'
}

function hasList(value: unknown): value is object {
  return typeof value === 'object' && value !== null && Object.values(value).some(Array.isArray)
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
