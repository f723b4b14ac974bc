/** The key in a proof's header, and the signatures that it makes. */
import { createHash, createPublicKey, type KeyObject, verify } from 'node:crypto'
import { isPlainObject, type PlainObject } from '../../validate/checks.ts'
import { DpopError } from './dpop-error.ts'

/** The signature algorithms, in the order in which clients are told of them. */
export const DPOP_ALGS = ['ES256', 'EdDSA'] as const
export type DpopAlg = (typeof DPOP_ALGS)[number]

export interface ProofKey {
  publicKey: KeyObject
  /** The key's thumbprint (RFC 7638), to which tokens are bound. */
  jkt: string
}

const PRIVATE_MEMBERS = ['d', 'p', 'q', 'dp', 'dq', 'qi', 'oth', 'k']

export function isDpopAlg(value: unknown): value is DpopAlg {
  return DPOP_ALGS.includes(value as DpopAlg)
}

export function readProofKey(jwk: unknown, alg: DpopAlg): ProofKey {
  if (!isPlainObject(jwk)) throw new DpopError('The DPoP proof needs a public jwk header')
  if (PRIVATE_MEMBERS.some((name) => name in jwk)) throw new DpopError('The DPoP proof jwk must be a public key')
  const key = publicMembers(jwk, alg)
  if (!key) throw new DpopError('The DPoP proof key does not match its algorithm')
  try {
    const publicKey = createPublicKey({ key, format: 'jwk' })
    return { publicKey, jkt: createHash('sha256').update(JSON.stringify(key)).digest('base64url') }
  } catch {
    throw new DpopError('The DPoP proof key is not valid')
  }
}

/** Returns what makes up the key, in the order that its thumbprint needs, or null for a key of another algorithm. */
function publicMembers({ crv, kty, x, y }: PlainObject, alg: DpopAlg): PlainObject | null {
  if (alg === 'ES256') return kty === 'EC' && crv === 'P-256' ? { crv, kty, x, y } : null
  return kty === 'OKP' && crv === 'Ed25519' ? { crv, kty, x } : null
}

export function isSignedByProofKey(text: string, signature: Uint8Array, { publicKey }: ProofKey): boolean {
  // An Ed25519 signature names no hash of its own. ES256 signatures are two numbers of 32 bytes each, not DER.
  const hash = publicKey.asymmetricKeyType === 'ed25519' ? null : 'sha256'
  return verify(hash, Buffer.from(text), { key: publicKey, dsaEncoding: 'ieee-p1363' }, signature)
}
