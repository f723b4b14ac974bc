/**
 * Envelopes and key derivation.
 *
 * Every key and payload that leaves the device is sealed with AES-256-GCM. The associated data names the
 * purpose, the object, its vault and its revision, so a ciphertext that is copied anywhere else fails to open.
 * Stored vaults depend on every byte of it: labels, order and byte order never change.
 */
import { type Bytes, base64ToBytes, bytesToBase64, concatBytes, encodeU32, utf8, writeText } from './encoding.ts'
import { deriveKekUnchecked } from './kdf-internal.ts'
import type { Envelope, KdfParameters } from './records/index.ts'

export const ENVELOPE_VERSION = 1
export const AES_GCM_ALGORITHM = 1
export const KEY_BYTES = 32
export const NONCE_BYTES = 12
const TAG_BYTES = 16

export const EnvelopePurpose = Object.freeze({
  passwordWrappedUserKey: 1,
  userWrappedVaultKey: 2,
  vaultWrappedItemKey: 3,
  itemPayload: 4,
  recoveryWrappedUserKey: 5,
  backupArchive: 6,
  passkeyWrappedUserKey: 7,
  deviceWrappedUserKey: 8,
})
export type EnvelopePurpose = (typeof EnvelopePurpose)[keyof typeof EnvelopePurpose]

/** What an envelope belongs to. */
export interface EnvelopeContext {
  objectId: string
  vaultId?: string | null
  /** Bound as an unsigned 64-bit integer. */
  revision: number | bigint
}

export const KDF_FLOOR: Readonly<KdfParameters> = Object.freeze({ memoryKiB: 19 * 1024, iterations: 2, parallelism: 1 })
export const DEFAULT_KDF = KDF_FLOOR

const AAD_HEADER = concatBytes(utf8('orvane-tavra/envelope/1'), Uint8Array.of(ENVELOPE_VERSION, AES_GCM_ALGORITHM))
const PASSKEY_LABEL = utf8('orvane-tavra/passkey-user-key/v1')
const PURPOSES: readonly number[] = Object.values(EnvelopePurpose)
/** The purpose, the lengths of two texts, the vault flag and the revision. */
const AAD_NUMBERS_BYTES = 1 + 4 + 4 + 1 + 8

function webCrypto(): Crypto {
  const platform = globalThis.crypto
  if (!platform?.subtle || typeof platform.getRandomValues !== 'function') throw new Error('WebCrypto is required')
  return platform
}

export function randomBytes(length: number): Bytes {
  return webCrypto().getRandomValues(new Uint8Array(length))
}

/** Zero-fills bytes in place; anything else is left alone. */
export function wipe(bytes: unknown): void {
  if (bytes instanceof Uint8Array) bytes.fill(0)
}

/** Lends `bytes` to `run` and zero-fills them afterwards, even when `run` fails. */
export async function withBytes<T>(bytes: Bytes, run: (bytes: Bytes) => T | Promise<T>): Promise<T> {
  try {
    return await run(bytes)
  } finally {
    wipe(bytes)
  }
}

/** Returns the key that a password yields, and refuses parameters that would make guessing cheap. */
export function deriveKek(
  password: string | Uint8Array,
  salt: Uint8Array,
  kdf: KdfParameters = DEFAULT_KDF,
  { allowInsecureTestKdf = false } = {},
): Bytes {
  if (!isKdf(kdf)) throw new Error('invalid KDF parameters')
  if (!allowInsecureTestKdf && isBelowFloor(kdf)) throw new Error('kdf parameters are below the minimum')
  return deriveKekUnchecked(password, salt, kdf)
}

export function isKdf(kdf: unknown): kdf is KdfParameters {
  const { memoryKiB, iterations, parallelism } = (kdf ?? {}) as Partial<KdfParameters>
  return [memoryKiB, iterations, parallelism].every((value) => Number.isSafeInteger(value) && value! > 0)
}

export function isBelowFloor(kdf: KdfParameters): boolean {
  return (
    kdf.memoryKiB < KDF_FLOOR.memoryKiB ||
    kdf.iterations < KDF_FLOOR.iterations ||
    kdf.parallelism < KDF_FLOOR.parallelism
  )
}

export function encodeEnvelopeAad(purpose: EnvelopePurpose, { objectId, vaultId, revision }: EnvelopeContext): Bytes {
  if (!PURPOSES.includes(purpose)) throw new Error('unsupported envelope purpose')
  const vault = typeof vaultId === 'string' ? vaultId : ''
  // A single buffer with room for the longest UTF-8, cut to size at the end: this runs twice for every opened item.
  const bytes = new Uint8Array(AAD_HEADER.length + AAD_NUMBERS_BYTES + 3 * (objectId.length + vault.length))
  const view = new DataView(bytes.buffer)
  bytes.set(AAD_HEADER)
  let end = AAD_HEADER.length
  bytes[end++] = purpose
  end = writeText(view, end, objectId)
  bytes[end++] = vault ? 1 : 0
  if (vault) end = writeText(view, end, vault)
  view.setBigUint64(end, boundRevision(revision))
  return bytes.subarray(0, end + 8)
}

/**
 * Returns a revision as the associated data holds it: an unsigned 64-bit integer. A larger number is refused. It would
 * wrap around, and a server could pass an old record off as the newest.
 */
export function boundRevision(revision: number | bigint): bigint {
  const isNumber = typeof revision === 'number' || typeof revision === 'bigint'
  const bound = isNumber ? BigInt(revision) : -1n
  if (BigInt.asUintN(64, bound) !== bound) throw new RangeError('malformed revision')
  return bound
}

export async function seal(
  key: Bytes,
  purpose: EnvelopePurpose,
  context: EnvelopeContext,
  plaintext: Bytes,
): Promise<Envelope> {
  const { subtle } = webCrypto()
  const iv = randomBytes(NONCE_BYTES)
  const additionalData = encodeEnvelopeAad(purpose, context)
  // Key and plaintext are copied before the first await, since a lock may zero-fill both while this function waits.
  const ciphertext = await withBytes(new Uint8Array(plaintext), async (content) => {
    const aesKey = await subtle.importKey('raw', key, 'AES-GCM', false, ['encrypt'])
    return subtle.encrypt({ name: 'AES-GCM', iv, additionalData, tagLength: 128 }, aesKey, content)
  })
  return {
    version: ENVELOPE_VERSION,
    algorithm: AES_GCM_ALGORITHM,
    nonce: bytesToBase64(iv),
    ciphertext: bytesToBase64(new Uint8Array(ciphertext)),
  }
}

export async function open(
  key: Bytes,
  purpose: EnvelopePurpose,
  context: EnvelopeContext,
  envelope: Envelope,
): Promise<Bytes> {
  const { nonce, ciphertext } = envelopeBytes(envelope, base64ToBytes)
  const additionalData = encodeEnvelopeAad(purpose, context)
  const { subtle } = webCrypto()
  const aesKey = await subtle.importKey('raw', key, 'AES-GCM', false, ['decrypt'])
  try {
    const algorithm = { name: 'AES-GCM', iv: nonce, additionalData, tagLength: 128 }
    return new Uint8Array(await subtle.decrypt(algorithm, aesKey, ciphertext))
  } catch {
    throw new Error('ciphertext authentication failed')
  }
}

/** Checks the form of an envelope, before any key is used on it, and returns its binary parts. */
export function envelopeBytes<Part>(
  envelope: { version: number; algorithm: number; nonce: Part; ciphertext: Part } | null | undefined,
  toBytes: (part: Part) => Bytes,
) {
  if (envelope?.version !== ENVELOPE_VERSION || envelope.algorithm !== AES_GCM_ALGORITHM) {
    throw new Error('unsupported encrypted envelope')
  }
  const nonce = toBytes(envelope.nonce)
  if (nonce.length !== NONCE_BYTES) throw new Error('malformed encrypted envelope')
  const ciphertext = toBytes(envelope.ciphertext)
  if (ciphertext.length < TAG_BYTES) throw new Error('malformed encrypted envelope')
  return { nonce, ciphertext }
}

export function wrapKey(wrappingKey: Bytes, purpose: EnvelopePurpose, context: EnvelopeContext, key: Bytes) {
  return seal(wrappingKey, purpose, context, key)
}

export async function unwrapKey(
  wrappingKey: Bytes,
  purpose: EnvelopePurpose,
  context: EnvelopeContext,
  envelope: Envelope,
): Promise<Bytes> {
  return wholeKey(await open(wrappingKey, purpose, context, envelope))
}

/** Returns an opened key. A key of the wrong length is zero-filled and refused. */
export function wholeKey(key: Bytes): Bytes {
  if (key.length === KEY_BYTES) return key
  wipe(key)
  throw new Error('malformed wrapped key')
}

/** Returns the key that wraps the User Key for one passkey. The credential id binds the key to that passkey. */
export async function derivePasskeyWrappingKey(prfOutput: Bytes, prfSalt: Bytes, credentialId: string): Promise<Bytes> {
  if (!(prfOutput instanceof Uint8Array) || prfOutput.length < 32) throw new Error('passkey PRF output is required')
  const { subtle } = webCrypto()
  const material = await subtle.importKey('raw', prfOutput, 'HKDF', false, ['deriveBits'])
  const id = utf8(credentialId)
  const info = concatBytes(PASSKEY_LABEL, encodeU32(id.length), id)
  return new Uint8Array(await subtle.deriveBits({ name: 'HKDF', hash: 'SHA-256', salt: prfSalt, info }, material, 256))
}
