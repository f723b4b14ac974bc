/** The public half of the key with which an agent signs its intents, as a JSON Web Key. */
import { createHash } from 'node:crypto'
import { base64urlToBytes } from '@orvane-tavra/agent-broker'
import { isExactObject } from '../../../http/bodies.ts'
import { ValidationError } from '../../../validate/checks.ts'

export interface IntentPublicKey {
  kty: 'OKP'
  crv: 'Ed25519'
  /** The 32 bytes of the key in base64url. */
  x: string
}

/** Refuses every other member too, so that nobody sends the private half by mistake and has it accepted. */
export function assertIntentPublicKey(value: unknown): asserts value is IntentPublicKey {
  if (!isIntentPublicKey(value)) throw new ValidationError('publicKeyJwk must be a public Ed25519 JWK')
}

/** Returns the key's thumbprint, as RFC 7638 defines it. */
export function intentKeyId({ crv, kty, x }: IntentPublicKey): string {
  return createHash('sha256').update(JSON.stringify({ crv, kty, x })).digest('base64url')
}

export function intentPublicKey(x: string): IntentPublicKey {
  return { kty: 'OKP', crv: 'Ed25519', x }
}

export function isIntentPublicKey(value: unknown): value is IntentPublicKey {
  if (!isExactObject(value, ['kty', 'crv', 'x'])) return false
  const { kty, crv, x } = value
  // Of the several ways to write the same bytes only one is accepted, since each would get another key id.
  return kty === 'OKP' && crv === 'Ed25519' && base64urlToBytes(x)?.length === 32
}
