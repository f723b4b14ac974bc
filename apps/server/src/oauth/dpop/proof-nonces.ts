/**
 * The nonces that proofs must carry, so that nobody can prepare proofs for later.
 *
 * Nothing is stored: a nonce follows from the time and a key that only this process has. After a restart each client's
 * next proof is refused once, and the refusal gives it a new nonce.
 */
import { createHmac, randomBytes } from 'node:crypto'
import { sameText } from '../../lib/tokens.ts'

const BUCKET_MS = 5 * 60_000
const NONCE_LENGTH = 32

export function createProofNonces(secret: Uint8Array = randomBytes(32)) {
  function nonceOf(bucket: number): string {
    return createHmac('sha256', secret).update(`dpop-nonce:${bucket}`).digest('base64url').slice(0, NONCE_LENGTH)
  }

  const bucketOf = (now: number) => Math.floor(now / BUCKET_MS)

  return {
    current: (now: number) => nonceOf(bucketOf(now)),

    /** A nonce works for five to ten minutes: until the end of the bucket after its own. */
    isValid(nonce: unknown, now: number): boolean {
      if (typeof nonce !== 'string') return false
      return sameText(nonce, nonceOf(bucketOf(now))) || sameText(nonce, nonceOf(bucketOf(now) - 1))
    },
  }
}
