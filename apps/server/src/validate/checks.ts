/** What a client sent is not acceptable. The message reaches the client word for word. */
export class ValidationError extends Error {
  override name = 'ValidationError'
}

export type PlainObject = Record<string, unknown>

/** Far deeper than any record goes, and far from where walking or writing JSON would exhaust the stack. */
export const MAX_JSON_DEPTH = 64
const MAX_NAMED_POSITIONS = 1000

const OPAQUE_ID = /^[A-Za-z0-9._:-]{1,128}$/
const KEY_ID = /^sha256:[0-9a-f]{64}$/
/** The source of a pattern for UUIDs as this system writes them: in lower case. */
export const UUID = '[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}'
const WHOLE_UUID = new RegExp(`^${UUID}$`)
const OUTSIDE_BASE64 = /[^A-Za-z0-9+/]/

/** A JSON object: neither null nor a list. */
export function isPlainObject(value: unknown): value is PlainObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function isPositiveSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0
}

export function isUuid(value: unknown): value is string {
  return typeof value === 'string' && WHOLE_UUID.test(value)
}

/** "sha256:" and 64 hexadecimal digits, as the ids of keys and the digests of inputs are written. */
export function isKeyId(value: unknown): value is string {
  return typeof value === 'string' && KEY_ID.test(value)
}

/** Standard base64 with padding, the empty text included. */
export function isBase64(value: unknown): value is string {
  if (typeof value !== 'string' || value.length % 4 !== 0) return false
  // Searches once for the first character outside base64: a megabyte is too long for a pattern that backtracks.
  const end = value.search(OUTSIDE_BASE64)
  return end === -1 || ['=', '=='].includes(value.slice(end))
}

/**
 * Refuses JSON that is nested too deeply to be written out again. Some fields are stored without being examined, so
 * this runs on a whole request body before anything else does.
 */
export function assertShallow(value: unknown, levelsLeft = MAX_JSON_DEPTH): void {
  if (typeof value !== 'object' || value === null) return
  if (levelsLeft === 0) throw new ValidationError('JSON is nested too deeply')
  for (const inner of Object.values(value)) assertShallow(inner, levelsLeft - 1)
}

/** Refuses fields beyond the allowed ones and names them. The fields of a text or a list are its positions. */
export function rejectUnexpected(record: unknown, allowed: readonly string[]): void {
  // A text may be as long as the whole body: the names of all its positions would take a hundred times its memory.
  const named = typeof record === 'string' ? record.slice(0, MAX_NAMED_POSITIONS) : record
  const unexpected = Object.keys(named ?? {}).filter((name) => !allowed.includes(name))
  if (unexpected.length > 0) throw new ValidationError(`unexpected record fields: ${unexpected.join(', ')}`)
}

export function assertOneOf<T>(value: unknown, allowed: readonly T[], message: string): asserts value is T {
  if (!allowed.includes(value as T)) throw new ValidationError(message)
}

export function assertOpaqueId(value: unknown, name: string): asserts value is string {
  if (typeof value !== 'string' || !OPAQUE_ID.test(value)) throw new ValidationError(`${name} must be an opaque id`)
}

export function assertRevision(value: unknown): asserts value is number {
  if (!isPositiveSafeInteger(value)) throw new ValidationError('revision must be a positive safe integer')
}

export function assertGeneration(value: unknown): asserts value is number {
  if (!isPositiveSafeInteger(value)) throw new ValidationError('generation must be a positive safe integer')
}

export function assertKeyId(value: unknown, name = 'keyId'): asserts value is string {
  if (!isKeyId(value)) throw new ValidationError(`${name} is invalid`)
}
