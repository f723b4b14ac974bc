/**
 * Parses JSON that is so long that everybody would notice: new keys for a large vault come in 60 MB. Nearly all of that is one
 * long list. So its elements are parsed in steps, a few at a time, and what is around them at the end.
 */
import { isAscii } from 'node:buffer'
import type { Steps } from '../lib/steps.ts'
import { assertShallow, ValidationError } from '../validate/checks.ts'
import { assertQuickToParse } from '../validate/quick-json.ts'

/** In bytes. They take a millisecond or two. */
const STEP = 200_000

/** As constants, these are compared ten times as fast. */
const QUOTE = 0x22
const COMMA = 0x2c
const OPENS_LIST = 0x5b
const BACKSLASH = 0x5c
const CLOSES_LIST = 0x5d
const OPENS_OBJECT = 0x7b
const CLOSES_OBJECT = 0x7d

/** Where something begins that isn't closed yet. */
interface Opened {
  /** For a list, where its next elements begin. */
  start: number
  isList: boolean
  /** What was parsed of a long list. */
  elements?: unknown[]
  /** A long list within it was parsed already, so this one can only be parsed as a whole. */
  holdsLong?: boolean
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new ValidationError('invalid JSON')
  }
}

export function* parseLargeJson(body: Buffer): Steps<unknown> {
  const opened: Opened[] = []
  const lists: unknown[][] = []
  /** What is around the long lists. Each has its number there, in a text that nobody can guess. */
  const mark = crypto.randomUUID()
  let around = ''
  let aroundStart = 0
  let stepEnd = STEP

  function parseElements(list: Opened, end: number) {
    const part = body.subarray(list.start, end)
    // Nearly all of it is plain ASCII, which is read several times as fast.
    const text = part.toString(isAscii(part) ? 'latin1' : 'utf8')
    assertQuickToParse(text)
    const elements = parseJson(`[${text}]`) as unknown[]
    // A comma too many.
    if (elements.length === 0) throw new ValidationError('invalid JSON')
    for (const element of elements) assertShallow(element)
    if (!list.elements) {
      // The list begins with the sign before its first element.
      around += body.toString('utf8', aroundStart, list.start - 1)
      list.elements = []
    }
    for (const element of elements) list.elements.push(element)
    list.start = end + 1
  }

  for (let position = 0; position < body.length; position++) {
    if (position >= stepEnd) {
      stepEnd = position + STEP
      yield
    }
    position = nextSign(body, position)
    const sign = body[position]
    const last = opened.at(-1)
    if (sign === OPENS_LIST || sign === OPENS_OBJECT) {
      opened.push({ start: position + 1, isList: sign === OPENS_LIST })
    } else if (sign === COMMA) {
      if (!last?.isList || last.holdsLong || position - last.start < STEP) continue
      // What is within a long list is parsed with it.
      if (!opened.some((outer) => outer !== last && outer.elements)) parseElements(last, position)
    } else if (sign === CLOSES_LIST || sign === CLOSES_OBJECT) {
      opened.pop()
      if (!last?.elements) continue
      if (sign !== CLOSES_LIST) throw new ValidationError('invalid JSON')
      parseElements(last, position)
      around += JSON.stringify(mark + lists.length)
      lists.push(last.elements)
      for (const outer of opened) outer.holdsLong = true
      aroundStart = position + 1
    }
  }
  around += body.toString('utf8', aroundStart)
  assertQuickToParse(around)
  const value = parseJson(around)
  assertShallow(value)
  return withLists(value, mark, lists)
}

/** Returns the position of the next sign that opens, closes or parts something, outside of texts. */
function nextSign(body: Buffer, start: number): number {
  for (let position = start; position < body.length; position++) {
    const sign = body[position]
    if (sign === QUOTE) {
      position++
      // A backslash escapes the sign after it.
      while (position < body.length && body[position] !== QUOTE) position += body[position] === BACKSLASH ? 2 : 1
    } else if (sign === COMMA || sign === OPENS_LIST || sign === CLOSES_LIST) {
      return position
    } else if (sign === OPENS_OBJECT || sign === CLOSES_OBJECT) {
      return position
    }
  }
  return body.length
}

/** Puts the long lists in their places. */
function withLists(value: unknown, mark: string, lists: readonly unknown[][]): unknown {
  if (typeof value === 'string') return value.startsWith(mark) ? lists[Number(value.slice(mark.length))] : value
  if (typeof value !== 'object' || value === null) return value
  for (const [name, inner] of Object.entries(value)) {
    const placed = withLists(inner, mark, lists)
    // Assigned, a list by the name of "__proto__" would become something else.
    if (placed !== inner) Object.defineProperty(value, name, { value: placed })
  }
  return value
}
