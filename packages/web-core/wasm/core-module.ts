/**
 * The vault core module: keys that never show their bytes.
 *
 * A key lives in a handle, which lends it to the functions of this file only and zero-fills it when it is
 * released. The functions check the class of every handle, so that no key serves in place of another kind. They are
 * all synchronous. The envelopes are those of `crypto.ts`: what one file seals, the other opens.
 */
import { gcm } from '@noble/ciphers/aes.js'
import {
  AES_GCM_ALGORITHM,
  ENVELOPE_VERSION,
  type EnvelopeContext,
  EnvelopePurpose,
  encodeEnvelopeAad,
  envelopeBytes,
  KEY_BYTES,
  NONCE_BYTES,
  randomBytes,
  wholeKey,
  wipe,
} from '../src/crypto.ts'
import type { Bytes } from '../src/encoding.ts'
import { deriveKekUnchecked, loadFastKdf } from '../src/kdf-internal.ts'
import { decodeRecoveryKey, encodeRecoveryKey } from '../src/vault/recovery-code.ts'

/**
 * `never[]` lets classes with different constructors match, and `abstract` admits those that can't
 * be instantiated. Only `instanceof` uses the class.
 */
type HandleClass<Content> = abstract new (...parts: never[]) => Handle<Content>

/** Returns what a handle holds. Throws when the handle is of another class or has been released. */
let contentOf: <Content>(handle: Handle<Content>, expected: HandleClass<Content>) => Content

/**
 * Owns its content without copying it: the array given to the constructor is the one that `free`
 * wipes. Undefined content marks a released handle.
 */
abstract class Handle<Content> {
  #content: Content | undefined

  constructor(content: Content) {
    this.#content = content
  }

  free(): void {
    // Wiping has to come first; once the reference is gone, the bytes could no longer be reached.
    wipe(this.#content)
    this.#content = undefined
  }

  /**
   * Only code inside the class body can read `#content`. This block hands that access to
   * `contentOf`, which the module doesn't export, as soon as the class is defined.
   */
  static {
    contentOf = (handle, expected) => {
      // Subclasses pass as well. The class is checked before the release, so a released handle of
      // the wrong class is reported as the wrong class.
      if (!(handle instanceof expected)) throw new TypeError('a handle of another class was expected')
      if (handle.#content === undefined) throw new Error('the handle has been released')
      // The content itself, not a copy. It turns to zeros when the handle is released, so callers
      // use it at once and don't keep it.
      return handle.#content
    }
  }
}

/** What an envelope belongs to. */
export class Context extends Handle<EnvelopeContext> {
  constructor(objectId: string, vaultId: string | undefined, revision: bigint) {
    super({ objectId, vaultId, revision })
  }
}

export class Envelope extends Handle<{ nonce: Bytes; ciphertext: Bytes }> {
  readonly version = ENVELOPE_VERSION
  readonly algorithm = AES_GCM_ALGORITHM

  static fromParts(version: number, algorithm: number, nonce: Bytes, ciphertext: Bytes): Envelope {
    // The parts are bytes already, so the converter returns them unchanged.
    return new Envelope(envelopeBytes({ version, algorithm, nonce, ciphertext }, (bytes) => bytes))
  }

  get nonce(): Bytes {
    return contentOf(this, Envelope).nonce
  }

  get ciphertext(): Bytes {
    return contentOf(this, Envelope).ciphertext
  }
}

type KeyClass<Key> = new (key: Bytes) => Key

abstract class KeyHandle extends Handle<Bytes> {
  /**
   * `new this` makes a key of the class it is called on, so `UserKey.generate()` gives a
   * `UserKey`. The type of `this` rules out a call on the abstract `KeyHandle`.
   */
  static generate<Key>(this: KeyClass<Key>): Key {
    return new this(randomBytes(KEY_BYTES))
  }
}

/**
 * Extends `Handle` directly and so has no `generate`: this key is derived from a password, not
 * drawn at random.
 */
export class KeyEncryptionKey extends Handle<Bytes> {}
/**
 * These three classes have the same shape, so the compiler would take one for another. Only the
 * check in `contentOf` tells them apart.
 */
export class UserKey extends KeyHandle {}
export class VaultKey extends KeyHandle {}
export class ItemKey extends KeyHandle {}

export class RecoveryKey extends KeyHandle {
  static parse(text: string): RecoveryKey {
    return new RecoveryKey(decodeRecoveryKey(text))
  }

  /**
   * The text contains the key and is a string of its own, which `free` can't wipe.
   */
  toDisplayString(): string {
    return encodeRecoveryKey(contentOf(this, RecoveryKey))
  }
}

/** Loads the module's Argon2id. */
export const initialise = loadFastKdf

export function deriveKeyEncryptionKey(
  password: Uint8Array,
  salt: Uint8Array,
  memoryKiB: number,
  iterations: number,
  parallelism: number,
): KeyEncryptionKey {
  return new KeyEncryptionKey(deriveKekUnchecked(password, salt, { memoryKiB, iterations, parallelism }))
}

/**
 * The keys form a chain: the password's key wraps the User Key, that wraps vault keys, a vault key
 * wraps item keys, and an item key seals payloads. The recovery pair is a second way to the same
 * User Key. Both functions of a pair must name the same purpose, because it is part of the
 * associated data. The classes have to be defined above, since these calls run while the module
 * loads.
 */
export const wrapUserKey = wraps(KeyEncryptionKey, UserKey, EnvelopePurpose.passwordWrappedUserKey)
export const unwrapUserKey = unwraps(KeyEncryptionKey, UserKey, EnvelopePurpose.passwordWrappedUserKey)
export const wrapVaultKey = wraps(UserKey, VaultKey, EnvelopePurpose.userWrappedVaultKey)
export const unwrapVaultKey = unwraps(UserKey, VaultKey, EnvelopePurpose.userWrappedVaultKey)
export const wrapItemKey = wraps(VaultKey, ItemKey, EnvelopePurpose.vaultWrappedItemKey)
export const unwrapItemKey = unwraps(VaultKey, ItemKey, EnvelopePurpose.vaultWrappedItemKey)
export const wrapUserKeyForRecovery = wraps(RecoveryKey, UserKey, EnvelopePurpose.recoveryWrappedUserKey)
export const unwrapUserKeyFromRecovery = unwraps(RecoveryKey, UserKey, EnvelopePurpose.recoveryWrappedUserKey)

export function encryptItemPayload(itemKey: ItemKey, plaintext: Uint8Array, context: Context): Envelope {
  return seal(contentOf(itemKey, ItemKey), EnvelopePurpose.itemPayload, context, plaintext)
}

/**
 * The plaintext comes back as plain bytes without a handle, so it is the caller's to wipe.
 */
export function decryptItemPayload(itemKey: ItemKey, envelope: Envelope, context: Context): Bytes {
  return open(contentOf(itemKey, ItemKey), EnvelopePurpose.itemPayload, context, envelope)
}

function wraps<Wrapping extends Handle<Bytes>, Key extends Handle<Bytes>>(
  Wrapping: KeyClass<Wrapping>,
  Key: KeyClass<Key>,
  purpose: EnvelopePurpose,
) {
  // Both keys are checked before anything is encrypted.
  return (wrappingKey: Wrapping, key: Key, context: Context): Envelope =>
    seal(contentOf(wrappingKey, Wrapping), purpose, context, contentOf(key, Key))
}

function unwraps<Wrapping extends Handle<Bytes>, Key extends Handle<Bytes>>(
  Wrapping: KeyClass<Wrapping>,
  Key: KeyClass<Key>,
  purpose: EnvelopePurpose,
) {
  // The opened bytes go straight into a new handle, so the caller never holds the bare key.
  return (wrappingKey: Wrapping, envelope: Envelope, context: Context): Key =>
    new Key(wholeKey(open(contentOf(wrappingKey, Wrapping), purpose, context, envelope)))
}

function seal(key: Bytes, purpose: EnvelopePurpose, context: Context, plaintext: Uint8Array): Envelope {
  // Drawn anew for each envelope: AES-GCM loses its protection when a nonce repeats under the same
  // key.
  const nonce = randomBytes(NONCE_BYTES)
  // The envelope doesn't carry this data. `open` builds it again from its own purpose and context,
  // so an envelope moved to another object or revision doesn't open.
  const associatedData = encodeEnvelopeAad(purpose, contentOf(context, Context))
  const ciphertext = gcm(key, nonce, associatedData).encrypt(plaintext)
  return Envelope.fromParts(ENVELOPE_VERSION, AES_GCM_ALGORITHM, nonce, ciphertext)
}

function open(key: Bytes, purpose: EnvelopePurpose, context: Context, envelope: Envelope): Bytes {
  // Read outside the `try`, so that a released or wrong handle keeps its own message.
  const { nonce, ciphertext } = contentOf(envelope, Envelope)
  const associatedData = encodeEnvelopeAad(purpose, contentOf(context, Context))
  try {
    return gcm(key, nonce, associatedData).decrypt(ciphertext)
  } catch {
    // A wrong key, purpose or context and altered bytes all end here, as the tag doesn't tell
    // which of them was at fault.
    throw new Error('ciphertext authentication failed')
  }
}
