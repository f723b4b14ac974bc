/**
 * Reads JSON that another party sent.
 *
 * One sweep over the text checks everything first: grammar, nesting, the number of members, keys and characters. Only a
 * text that passes is parsed, so a hostile document costs no more than being read once.
 */
import { CredentialReason, refuse } from './reasons.ts'

export interface StrictJsonLimits {
  maxBytes?: number
  /** How deep objects and lists may nest; the outermost is level 1. */
  maxDepth?: number
  /** How many members and elements the whole document may hold. */
  maxMembers?: number
}

/** An object or a list whose end hasn't come yet. */
interface OpenContainer {
  end: '}' | ']'
  /** The keys of an object so far; a list has none. */
  keys: Set<string> | null
  isEmpty: boolean
}

/** Keys that could change the prototype of objects instead of adding a member. */
const RESERVED_KEYS: readonly string[] = ['__proto__', 'constructor', 'prototype']

const WORDS = ['true', 'false', 'null']
const NUMBER = /-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?/y
const FOUR_HEX_DIGITS = /^[\da-fA-F]{4}$/
/** Drops one leading byte-order mark. */
const decoder = new TextDecoder('utf-8', { fatal: true })

export function isReservedKey(key: string): boolean {
  return RESERVED_KEYS.includes(key)
}

export function parseStrictJson(
  bytes: Uint8Array,
  { maxBytes = 65_536, maxDepth = 16, maxMembers = 1024 }: StrictJsonLimits = {},
): unknown {
  if (!(bytes instanceof Uint8Array)) refuse(CredentialReason.INVALID_INPUT, 'JSON input must be UTF-8 bytes')
  if (bytes.length > maxBytes) refuse(CredentialReason.SIZE, 'JSON input is too large')
  const text = decodeUtf8(bytes)
  checkDocument(text, maxDepth, maxMembers)
  try {
    return JSON.parse(text)
  } catch {
    return badSyntax()
  }
}

function decodeUtf8(bytes: Uint8Array): string {
  try {
    return decoder.decode(bytes)
  } catch {
    return refuse(CredentialReason.UTF8, 'JSON input is not valid UTF-8')
  }
}

function checkDocument(text: string, maxDepth: number, maxMembers: number): void {
  // A list instead of recursion, so that no `maxDepth` that a caller chooses can exhaust the stack.
  const open: OpenContainer[] = []
  let members = 0
  let at = startValue(skipSpace(text, 0))

  while (open.length > 0) {
    const container = open.at(-1)!
    at = skipSpace(text, at)
    if (text[at] === container.end) {
      open.pop()
      at++
      continue
    }

    if (!container.isEmpty) {
      if (text[at] !== ',') badSyntax()
      at = skipSpace(text, at + 1)
      if (text[at] === container.end) badSyntax()
    }
    container.isEmpty = false

    const { keys } = container
    if (keys) at = checkKey(text, at, keys)
    if (++members > maxMembers) refuse(CredentialReason.MEMBER_LIMIT, 'JSON has too many members')
    if (keys) at = skipColon(text, at)
    at = startValue(at)
  }
  if (skipSpace(text, at) < text.length) badSyntax()

  /** Enters an object or a list, or checks any other value whole. Returns the position where the reading goes on. */
  function startValue(start: number): number {
    const first = text[start]
    if (first !== '{' && first !== '[') return checkScalar(text, start)
    if (open.length >= maxDepth) refuse(CredentialReason.DEPTH, 'JSON nesting is too deep')
    open.push(first === '{' ? { end: '}', keys: new Set(), isEmpty: true } : { end: ']', keys: null, isEmpty: true })
    return start + 1
  }
}

/** Like the checks below, returns the position after what it has checked. */
function checkKey(text: string, start: number, keys: Set<string>): number {
  if (text[start] !== '"') badSyntax()
  const end = checkText(text, start)
  // Decoded first, since escapes can spell one key in several ways.
  const key: string = JSON.parse(text.slice(start, end))
  if (isReservedKey(key)) refuse(CredentialReason.FORBIDDEN_KEY, 'JSON contains a forbidden key')
  if (keys.has(key)) refuse(CredentialReason.DUPLICATE_KEY, 'JSON contains a duplicate key')
  keys.add(key)
  return end
}

function skipColon(text: string, start: number): number {
  const colon = skipSpace(text, start)
  if (text[colon] !== ':') badSyntax()
  return skipSpace(text, colon + 1)
}

function checkScalar(text: string, start: number): number {
  const first = text[start]
  if (first === '"') return checkText(text, start)
  if (first === '-' || isDigit(first)) return checkNumber(text, start)
  const word = WORDS.find((known) => text.startsWith(known, start)) ?? badSyntax()
  return start + word.length
}

function checkText(text: string, start: number): number {
  let at = start + 1
  while (text[at] !== '"') {
    // Past the end the code is NaN, which isn't >= 0x20 either.
    if (!(text.charCodeAt(at) >= 0x20)) badText()
    at = text[at] === '\\' ? checkEscape(text, at) : at + 1
  }
  return at + 1
}

function checkEscape(text: string, start: number): number {
  const kind = text[start + 1]
  if (kind !== 'u') {
    if (!kind || !'"\\/bfnrt'.includes(kind)) badText()
    return start + 2
  }
  const unit = escapedUnit(text, start)
  if (unit < 0xd800 || unit > 0xdfff) return start + 6

  // A surrogate is half a character: it is only valid as a first half with a second half right after it.
  const isPair = unit < 0xdc00 && text.startsWith('\\u', start + 6) && isSecondHalf(escapedUnit(text, start + 6))
  if (!isPair) refuse(CredentialReason.SYNTAX, 'JSON string has an unpaired surrogate')
  return start + 12
}

function escapedUnit(text: string, start: number): number {
  const digits = text.slice(start + 2, start + 6)
  if (!FOUR_HEX_DIGITS.test(digits)) badText()
  return Number.parseInt(digits, 16)
}

function isSecondHalf(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff
}

function checkNumber(text: string, start: number): number {
  NUMBER.lastIndex = start
  const digits = NUMBER.exec(text)?.[0] ?? badNumber()
  const end = start + digits.length
  if (end < text.length && !' \t\n\r,}]'.includes(text[end]!)) badNumber()
  if (!Number.isFinite(Number(digits))) {
    refuse(CredentialReason.NUMBER, 'JSON number is outside the supported range')
  }
  return end
}

function skipSpace(text: string, start: number): number {
  let at = start
  while (text[at] === ' ' || text[at] === '\n' || text[at] === '\r' || text[at] === '\t') at++
  return at
}

function isDigit(char: string | undefined): boolean {
  return char !== undefined && char >= '0' && char <= '9'
}

function badSyntax(): never {
  return refuse(CredentialReason.SYNTAX, 'JSON syntax is invalid')
}

function badText(): never {
  return refuse(CredentialReason.SYNTAX, 'JSON string is invalid')
}

function badNumber(): never {
  return refuse(CredentialReason.SYNTAX, 'JSON number is invalid')
}
