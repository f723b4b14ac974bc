/** What a client sent is not acceptable. The message reaches the client word for word. */
export class ValidationError extends Error {
  override name = 'ValidationError'
}

export type PlainObject = Record<string, unknown>

/** A JSON object: neither null nor a list. */
export function isPlainObject(value: unknown): value is PlainObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
