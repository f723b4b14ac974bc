/** The form of a code, a handle, a state or a nonce. */
export function isToken(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_-]{43,1024}$/.test(value)
}
