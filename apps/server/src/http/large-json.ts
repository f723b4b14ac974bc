/**
 * Parses JSON that is so long that everybody would notice: new keys for a large vault come in 60 MB. Nearly all of that is
 * records in lists. So the elements of each list are parsed a few at a time, and what is around the lists at the end. There,
 * `[0]` stands for the first list, `[1]` for the second. What lies within an element is parsed with it.
 */
import type { Steps } from '../lib/steps.ts'
import { MAX_JSON_DEPTH, ValidationError } from '../validate/checks.ts'
import { assertQuickToParse } from '../validate/quick-json.ts'

/** In bytes. They take a millisecond or two. */
const STEP = 200_000
/** No honest record is half as long. */
const MAX_PART = 2_000_000

/** As constants, these are compared ten times as fast. */
const QUOTE = 0x22
const COMMA = 0x2c
const OPENS_LIST = 0x5b
const BACKSLASH = 0x5c
const CLOSES_LIST = 0x5d
const OPENS_OBJECT = 0x7b
const CLOSES_OBJECT = 0x7d

export function parseJson(text: string, reviver?: (name: string, value: unknown) => unknown): unknown {
  try {
    return JSON.parse(text, reviver)
  } catch {
    throw new ValidationError('invalid JSON')
  }
}

export function* parseLargeJson(body: Buffer, step = STEP): Steps<unknown> {
  const lists: unknown[][] = []
  let around = ''
  /** Where the part begins that has yet to be parsed. */
  let start = 0
  let depth = 0
  /** Of the list that is being parsed, or 0. */
  let listDepth = 0
  let inText = false

  for (let position = 0; position < body.length; position++) {
    if (position - start + around.length > MAX_PART) throw new ValidationError('a part of the JSON is too long')
    const sign = body[position]
    if (inText) {
      // A backslash escapes the sign after it.
      if (sign === BACKSLASH) position++
      else if (sign === QUOTE) inText = false
    } else if (sign === QUOTE) {
      inText = true
    } else if (sign === OPENS_LIST || sign === OPENS_OBJECT) {
      depth++
      if (depth > MAX_JSON_DEPTH) throw new ValidationError('JSON is nested too deeply')
      if (sign === OPENS_OBJECT || listDepth > 0) continue
      around += `${body.toString('utf8', start, position)}[${lists.length}]`
      lists.push([])
      listDepth = depth
      start = position + 1
    } else if (sign === COMMA || sign === CLOSES_LIST || sign === CLOSES_OBJECT) {
      const isEnd = sign !== COMMA
      if (listDepth > 0 && depth === listDepth && (isEnd || position - start >= step)) {
        const list = lists.at(-1)!
        const elements = parsePart(`[${body.toString('utf8', start, position)}]`) as unknown[]
        const isEmptyList = sign === CLOSES_LIST && list.length === 0
        if (sign === CLOSES_OBJECT || (elements.length === 0 && !isEmptyList)) throw new ValidationError('invalid JSON')
        for (const element of elements) list.push(element)
        start = position + 1
        if (isEnd) listDepth = 0
        yield
      }
      if (isEnd) depth--
    }
  }
  if (listDepth > 0) throw new ValidationError('invalid JSON')
  around += body.toString('utf8', start)
  return parsePart(around, (_name, value) => (Array.isArray(value) ? lists[value[0]] : value))
}

function parsePart(text: string, reviver?: (name: string, value: unknown) => unknown): unknown {
  assertQuickToParse(text)
  return parseJson(text, reviver)
}
