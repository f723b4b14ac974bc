/**
 * What a signed receipt carries in its `attestation`: the signed claims, and what proves them.
 *
 * Here stand all rules of an attestation. The server checks the signature itself with Node's cryptography, since it must
 * answer inside a transaction; everybody else calls `verifyAttestation`.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'
import { canonicalJson } from '../canonical-json.ts'
import { isPlainObject } from '../field-checks.ts'
import { type PublicKey, verifySignature } from './ed25519.ts'
import { type Bytes, base64urlToBytes } from './encodings.ts'

/** What a receipt promises that stands alone. */
export const RECEIPT_CONTRACT_VERSION_V1 = 'orvane.tavra.usage-receipt.v1'
/** What a receipt promises that is a link of its account's chain. */
export const RECEIPT_CONTRACT_VERSION = 'orvane.tavra.usage-receipt.v2'
export const RECEIPT_ALGORITHM = 'Ed25519'

const DIGEST = /^[0-9a-f]{64}$/
/** The claims that the server doesn't repeat beside the attestation. */
const ONLY_SIGNED = new Set(['contractVersion', 'keyId', 'algorithm'])

export interface Attestation {
  envelope: Record<string, unknown>
  integrity: { keyId: string; algorithm: 'Ed25519'; sig: string; digest: string }
}

/** Whether this key has signed these claims, and they keep their contract. Says nothing about other receipts. */
export async function verifyAttestation(attestation: unknown, publicKey: PublicKey): Promise<boolean> {
  const signed = signedPart(attestation)
  return signed !== null && verifySignature(publicKey, signed.signature, signed.bytes)
}

/**
 * Whether a receipt tells its readers what was signed. Beside the attestation, which must be genuine, all claims are
 * repeated and nothing is added. The attestation may also stand alone.
 */
export function repeatsClaims({ attestation, signed = true, ...copies }: Record<string, unknown>): boolean {
  const { envelope } = attestation as Attestation
  const isAlone = Object.keys(copies).length === 0
  const isRepeated = (name: string) =>
    isSame(copies[name], envelope[name]) || (ONLY_SIGNED.has(name) && copies[name] === undefined)
  return signed === true && (isAlone || Object.keys({ ...envelope, ...copies }).every(isRepeated))
}

function isSame(copy: unknown, claim: unknown): boolean {
  if (typeof copy !== 'object' || typeof claim !== 'object') return copy === claim
  return canonicalJson(copy) === canonicalJson(claim)
}

/** Returns the signature and what it must cover, or null when the attestation is unsound whatever the signature. */
export function signedPart(attestation: unknown): { signature: Bytes; bytes: Bytes } | null {
  const { envelope, integrity } = isPlainObject(attestation) ? attestation : {}
  if (!isPlainObject(envelope) || !isPlainObject(integrity)) return null
  if (integrity.algorithm !== RECEIPT_ALGORITHM || envelope.algorithm !== RECEIPT_ALGORITHM) return null
  if (integrity.keyId !== envelope.keyId || !keepsContract(envelope)) return null

  const signature = base64urlToBytes(integrity.sig)
  if (signature?.length !== 64 || receiptDigest(envelope, integrity.sig) !== integrity.digest) return null
  return { signature, bytes: signedBytes(envelope) }
}

/** Returns what the signature of a receipt covers. */
export function signedBytes(envelope: Record<string, unknown>): Bytes {
  return new TextEncoder().encode(canonicalJson(envelope))
}

/** By this digest the next receipt of the account refers to this one. */
export function receiptDigest(envelope: Record<string, unknown>, sig: unknown): string {
  return bytesToHex(sha256(signedBytes({ ...envelope, sig })))
}

export function isReceiptDigest(value: unknown): value is string {
  return typeof value === 'string' && DIGEST.test(value)
}

function keepsContract({ contractVersion, sequence, previousDigest }: Record<string, unknown>): boolean {
  if (contractVersion === RECEIPT_CONTRACT_VERSION_V1) return sequence === undefined && previousDigest === undefined
  if (contractVersion !== RECEIPT_CONTRACT_VERSION || !Number.isSafeInteger(sequence)) return false
  return sequence === 1 ? previousDigest === null : (sequence as number) > 1 && isReceiptDigest(previousDigest)
}
