/**
 * The signatures of receipts.
 *
 * One Ed25519 key signs the receipts of all accounts. Whoever has the public key can check a receipt alone: the signed
 * claims are in its `attestation`, and everything beside it is a copy for readers.
 */
import { createPrivateKey, createPublicKey, KeyObject, sign, verify } from 'node:crypto'
import { promisify } from 'node:util'
import { type Attestation, RECEIPT_ALGORITHM, receiptDigest, signedBytes, signedPart } from '@orvane-tavra/agent-broker'

const KEY_ID = /^[A-Za-z0-9._:-]{1,128}$/

const verifyAside = promisify<null, Uint8Array, KeyObject, Uint8Array, boolean>(verify)

/** The server's one signing key. Its private half never leaves this object. */
export interface ReceiptSigner {
  readonly keyId: string
  readonly publicKeyInfo: Readonly<{ keyId: string; algorithm: 'Ed25519'; publicKey: string }>
  signBytes(bytes: Uint8Array): Uint8Array
  attest(envelope: Record<string, unknown>): Attestation
}

interface SigningKey {
  /** PEM, or a parsed key. */
  privateKey: string | Buffer | KeyObject
  /** The operator's name for the key. */
  keyId: string
}

export function createReceiptSigner({ privateKey, keyId }: SigningKey): ReceiptSigner {
  const key = privateKey instanceof KeyObject ? privateKey : createPrivateKey(privateKey)
  if (!isEd25519(key)) throw new Error('the receipt signing key must be Ed25519')
  if (!isReceiptKeyId(keyId)) throw new Error('the receipt key id must be 1-128 characters of A-Z, a-z, 0-9, . _ : -')

  const publicKey = createPublicKey(key).export({ type: 'spki', format: 'pem' }).toString()
  const signBytes = (bytes: Uint8Array) => sign(null, bytes, key)

  function attest({ sig: _sig, digest: _digest, integrity: _integrity, ...claims }: Record<string, unknown>) {
    const envelope = { ...claims, keyId, algorithm: RECEIPT_ALGORITHM }
    const sig = signBytes(signedBytes(envelope)).toString('base64url')
    return {
      envelope,
      integrity: { keyId, algorithm: RECEIPT_ALGORITHM, sig, digest: receiptDigest(envelope, sig) },
    } satisfies Attestation
  }

  return Object.freeze({
    keyId,
    publicKeyInfo: Object.freeze({ keyId, algorithm: RECEIPT_ALGORITHM, publicKey }),
    signBytes,
    attest,
  })
}

/**
 * Whether this key has signed these claims, and they keep their contract. Says nothing about other receipts.
 *
 * `publicKey` is PEM or a parsed key. It throws only for a PEM that holds no key.
 */
export function verifyAttestation(attestation: unknown, publicKey: string | KeyObject): attestation is Attestation {
  const signed = signedPart(attestation)
  if (!signed) return false
  const key = publicKey instanceof KeyObject ? publicKey : createPublicKey(publicKey)
  return isEd25519(key) && verify(null, signed.bytes, key, signed.signature)
}

/** The same in another thread, for many receipts: a signature takes longer than everything else about a receipt. */
export async function verifyAttestationAside(attestation: unknown, key: KeyObject): Promise<boolean> {
  const signed = signedPart(attestation)
  return signed !== null && verifyAside(null, signed.bytes, key, signed.signature)
}

export function isReceiptKeyId(value: unknown): value is string {
  return typeof value === 'string' && KEY_ID.test(value)
}

export function isEd25519({ asymmetricKeyType }: KeyObject): boolean {
  return asymmetricKeyType === 'ed25519'
}
