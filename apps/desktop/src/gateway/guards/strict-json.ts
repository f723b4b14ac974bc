import { refuse } from '../gateway-error.ts'

/** The longest body of a request, in bytes. */
export const MAX_BODY = 1024 * 1024
/** The most values in one body: objects, lists and whatever is in them. */
export const MAX_NODES = MAX_BODY / 2
/** How many objects and lists a value may be in. */
const MAX_DEPTH = 128

const [SPACE, QUOTE, BACKSLASH, COLON, OPEN_OBJECT, CLOSE_OBJECT, OPEN_LIST, CLOSE_LIST] = Buffer.from(' "\\:{}[]')
/** A byte order mark stays, and is no JSON. */
const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

/**
 * Reads the body of a request: a JSON object that every reader understands alike.
 *
 * The price of a call is worked out from what is read here, while the provider reads the bytes themselves. Of a member that
 * stands there twice, each could take another one. `JSON.parse` keeps the last, so fewer members are left than were written.
 */
export function parseStrictJsonBody(bytes: Uint8Array): Record<string, unknown> {
  try {
    const written = countWrittenMembers(bytes)
    const body: unknown = JSON.parse(utf8.decode(bytes))
    const isObject = typeof body === 'object' && body !== null && !Array.isArray(body)
    if (isObject && countMembers(body) === written) return body as Record<string, unknown>
  } catch {
    // Refused below, like a body that is no object.
  }
  refuse(400, 'invalid_json')
}

/**
 * Counts the colons outside of texts: a valid JSON text has one for each member. Throws where a value is too deep, since
 * half a million levels would take long to parse and too much stack to visit.
 */
function countWrittenMembers(json: Uint8Array): number {
  let members = 0
  let depth = 0
  let isInText = false
  for (let index = 0; index < json.length; index++) {
    const byte = json[index]!
    const isValue = byte > SPACE! && byte !== CLOSE_OBJECT && byte !== CLOSE_LIST
    if (depth > MAX_DEPTH && isValue) throw new RangeError('too deep')
    if (byte === QUOTE) isInText = !isInText
    else if (byte === BACKSLASH) index++
    else if (isInText) continue
    else if (byte === COLON) members++
    else if (byte === OPEN_OBJECT || byte === OPEN_LIST) depth++
    else if (byte === CLOSE_OBJECT || byte === CLOSE_LIST) depth--
  }
  return members
}

/** Counts the members of all objects in a body. Throws where there are too many values, or half a character. */
function countMembers(body: object): number {
  let members = 0
  let nodes = 0

  function visit(value: unknown) {
    if (++nodes > MAX_NODES) throw new RangeError('too many values')
    if (typeof value === 'string') {
      assertWellFormed(value)
    } else if (Array.isArray(value)) {
      // The first time, half a million numbers take an iteration three times as long.
      for (let index = 0; index < value.length; index++) visit(value[index])
    } else if (typeof value === 'object' && value !== null) {
      for (const name in value) {
        assertWellFormed(name)
        members++
        visit((value as Record<string, unknown>)[name])
      }
    }
  }

  visit(body)
  return members
}

/** UTF-8 has no half characters, but an escape such as "\ud83d" can write one. */
function assertWellFormed(text: string) {
  if (!text.isWellFormed()) throw new SyntaxError('half a character')
}
