/** The forms of codes, handles and the values that are sent with them. */
import { createHash } from 'node:crypto'

/** A code, a handle, a state or a nonce. */
export function isToken(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_-]{43,1024}$/.test(value)
}

/** A PKCE verifier, the secret that a client keeps (RFC 7636). */
export function isVerifier(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9._~-]{43,128}$/.test(value)
}

/** A PKCE challenge, the SHA-256 of the verifier. */
export function isChallenge(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_-]{43}$/.test(value)
}

export function challengeOf(verifier: string): string {
  return createHash('sha256').update(verifier).digest('base64url')
}
