/** The owner's signature over an envelope: ECDSA on P-256 with SHA-256, written as the numbers r and s without DER. */
import { withBytes } from '../crypto.ts'
import { base64ToBytes, bytesToBase64, utf8 } from '../encoding.ts'
import type { SharingIdentity } from '../records/index.ts'
import type { SealedKey } from './hpke.ts'
import type { PrivateSharingIdentity } from './identity.ts'
import type { ShareMetadata } from './metadata.ts'
import { subtleCrypto } from './web-crypto.ts'

/**
 * Generating and importing share this algorithm, so a stored key has to be imported on the curve
 * it was made for.
 */
const KEY_ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256' }
const SIGNATURE_ALGORITHM = { name: 'ECDSA', hash: 'SHA-256' }

interface SignedFields extends SealedKey {
  signerKeyId: string
}

/**
 * The keys must be extractable, because both are exported at once. The formats, raw for the public
 * key and PKCS#8 for the private one, have to match the two import functions below.
 */
export async function generateSigningKeys() {
  const subtle = subtleCrypto()
  const { publicKey, privateKey } = await subtle.generateKey(KEY_ALGORITHM, true, ['sign', 'verify'])
  return {
    signingPublicKey: bytesToBase64(new Uint8Array(await subtle.exportKey('raw', publicKey))),
    signingPrivateKey: await withBytes(new Uint8Array(await subtle.exportKey('pkcs8', privateKey)), bytesToBase64),
  }
}

export async function signEnvelope(
  owner: PrivateSharingIdentity,
  metadata: ShareMetadata,
  fields: SignedFields,
): Promise<string> {
  const key = await importSigningPrivate(owner)
  const signature = await subtleCrypto().sign(SIGNATURE_ALGORITHM, key, signatureBytes(metadata, fields))
  return bytesToBase64(new Uint8Array(signature))
}

/**
 * Resolves with no value when the signature holds and rejects otherwise, so a caller must await it
 * before using the envelope.
 */
export async function verifyEnvelope(
  owner: SharingIdentity,
  metadata: ShareMetadata,
  envelope: SignedFields & { signature: string },
): Promise<void> {
  // The public key comes from the owner that the caller passes in, not from the envelope, which
  // just names its signer.
  if (envelope.signerKeyId !== owner.keyId) throw new Error('share signer key mismatch')
  const key = await importSigningPublic(owner)
  const signature = base64ToBytes(envelope.signature)
  const signed = signatureBytes(metadata, envelope)
  // WebCrypto reports a wrong signature as false and doesn't throw, so the result has to be
  // tested.
  if (!(await subtleCrypto().verify(SIGNATURE_ALGORITHM, key, signature, signed))) {
    throw new Error('share envelope signature verification failed')
  }
}

/**
 * Signing and verifying both build their bytes here. JSON keeps the borders between fields:
 * ["ab","c"] and ["a","bc"] give different bytes. Another order or another field would invalidate
 * the signatures that are already stored.
 */
function signatureBytes(metadata: ShareMetadata, { signerKeyId, encapsulatedSecret, ciphertext }: SignedFields) {
  return utf8(JSON.stringify([...metadata, signerKeyId, encapsulatedSecret, ciphertext]))
}

/**
 * The imported key can't be exported again and can do nothing but sign.
 */
function importSigningPrivate({ signingPrivateKey }: PrivateSharingIdentity): Promise<CryptoKey> {
  return withBytes(base64ToBytes(signingPrivateKey), (key) =>
    subtleCrypto().importKey('pkcs8', key, KEY_ALGORITHM, false, ['sign']),
  )
}

function importSigningPublic({ signingPublicKey }: SharingIdentity): Promise<CryptoKey> {
  return subtleCrypto().importKey('raw', base64ToBytes(signingPublicKey), KEY_ALGORITHM, false, ['verify'])
}
