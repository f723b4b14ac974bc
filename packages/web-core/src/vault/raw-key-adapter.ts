/*
 * Implements the vault's key operations directly on raw bytes by passing each call to the crypto
 * module. Wrapping and unwrapping look up the envelope purpose by method name, while payloads have
 * one fixed purpose.
 */
import { EnvelopePurpose, open, randomBytes, seal, unwrapKey, wipe, wrapKey } from '../crypto.ts'
import type { Bytes } from '../encoding.ts'
import { deriveKekUnchecked, prepareKdf } from '../kdf-internal.ts'
import type { KeyAdapter } from './key-adapter.ts'

/**
 * Both directions of a key share one purpose, so what `wrapItemKey` seals, `unwrapItemKey` can
 * open. A pair that differed would leave envelopes that don't open again.
 */
const PURPOSES = {
  unwrapUserKey: EnvelopePurpose.passwordWrappedUserKey,
  wrapUserKey: EnvelopePurpose.passwordWrappedUserKey,
  unwrapVaultKey: EnvelopePurpose.userWrappedVaultKey,
  wrapVaultKey: EnvelopePurpose.userWrappedVaultKey,
  unwrapItemKey: EnvelopePurpose.vaultWrappedItemKey,
  wrapItemKey: EnvelopePurpose.vaultWrappedItemKey,
}

/** The adapter of kind "js": a key is 32 raw bytes, and releasing it zero-fills them. */
export const rawKeyAdapter: KeyAdapter<Bytes> = {
  kind: 'js',
  randomKey: async () => randomBytes(32),
  async deriveKek(password, salt, kdf) {
    // The derivation starts only once this has settled.
    await prepareKdf()
    return deriveKekUnchecked(password, salt, kdf)
  },
  unwrap: (method, wrappingKey, envelope, context) => unwrapKey(wrappingKey, PURPOSES[method], context, envelope),
  wrap: (method, wrappingKey, key, context) => wrapKey(wrappingKey, PURPOSES[method], context, key),
  encrypt: (itemKey, plaintext, context) => seal(itemKey, EnvelopePurpose.itemPayload, context, plaintext),
  decrypt: (itemKey, envelope, context) => open(itemKey, EnvelopePurpose.itemPayload, context, envelope),
  free: wipe,
}
