/** Returns a fresh UUID. A page that came over plain HTTP has no secure source of them. */
export function secureRandomUuid(): string {
  if (typeof globalThis.crypto?.randomUUID !== 'function') throw new Error('secure randomUUID is unavailable')
  return crypto.randomUUID()
}
