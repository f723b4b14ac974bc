import { isPlainObject, type PlainObject } from '../../../validate/checks.ts'

/**
 * Reads a JSON object that is written in the one way in which `JSON.stringify` writes it, and returns null for any other
 * bytes. A member that stands there twice is refused too: two readers could each take another one of them.
 */
export function readStrictJson(bytes: Uint8Array): PlainObject | null {
  try {
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
    const value: unknown = JSON.parse(text, assertWellFormed)
    return isPlainObject(value) && JSON.stringify(value) === text ? value : null
  } catch {
    return null
  }
}

/** Half a character can be written in JSON, but not in UTF-8. A database would store another text. */
function assertWellFormed(name: string, value: unknown): unknown {
  if (!name.isWellFormed() || (typeof value === 'string' && !value.isWellFormed())) {
    throw new SyntaxError('a text holds half a character')
  }
  return value
}
