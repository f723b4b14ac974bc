/**
 * PKCE (RFC 7636): a client makes up a secret, the verifier, and asks for a code with its hash, the challenge. Only
 * whoever shows the verifier can exchange the code.
 */
import { createHash } from 'node:crypto'
import { sameText } from '../lib/tokens.ts'

export function isVerifier(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9._~-]{43,128}$/.test(value)
}

export function isChallenge(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_-]{43}$/.test(value)
}

/** Returns the challenge by the method S256, the only one that this server takes. */
export function challengeOf(verifier: string): string {
  return createHash('sha256').update(verifier).digest('base64url')
}

export function isVerifierOf(verifier: unknown, challenge: string): boolean {
  return isVerifier(verifier) && sameText(challengeOf(verifier), challenge)
}
