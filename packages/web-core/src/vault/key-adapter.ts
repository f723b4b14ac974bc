import type { EnvelopeContext } from '../crypto.ts'
import type { Bytes } from '../encoding.ts'
import type { Envelope, KdfParameters } from '../records/index.ts'

/** "js": keys are 32 raw bytes. "wasm": keys are handles of the vault core module, which never shows their bytes. */
export type AdapterKind = 'js' | 'wasm'
export type KeyName = 'UserKey' | 'VaultKey' | 'ItemKey'
export type UnwrapMethod = 'unwrapUserKey' | 'unwrapVaultKey' | 'unwrapItemKey'
export type WrapMethod = 'wrapUserKey' | 'wrapVaultKey' | 'wrapItemKey'

/** How a session holds and uses keys. Both kinds write and open the same envelopes. */
export interface KeyAdapter<Key = unknown> {
  readonly kind: AdapterKind
  randomKey(name: KeyName): Promise<Key>
  /** Returns the key that a password yields with stored parameters, even if those are weaker than today's minimum. */
  deriveKek(password: string | Uint8Array, salt: Bytes, kdf: KdfParameters): Promise<Key>
  unwrap(method: UnwrapMethod, wrappingKey: Key, envelope: Envelope, context: EnvelopeContext): Promise<Key>
  wrap(method: WrapMethod, wrappingKey: Key, key: Key, context: EnvelopeContext): Promise<Envelope>
  encrypt(itemKey: Key, plaintext: Bytes, context: EnvelopeContext): Promise<Envelope>
  /** The caller zero-fills the plaintext. */
  decrypt(itemKey: Key, envelope: Envelope, context: EnvelopeContext): Promise<Bytes>
  /** Zero-fills raw bytes or releases a handle; null is left alone. */
  free(key: Key | null | undefined): void
}
