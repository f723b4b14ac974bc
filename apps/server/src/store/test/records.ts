/*
 * Builds a key bundle, a vault and an item whose default ids fit together: the item "login" lies
 * in the vault "ada-home" of "ada". Each call returns a new object, with the test's `fields` laid
 * over the defaults.
 */
import type { Envelope, KeyBundle, LiveItemRecord, VaultRecord } from '@orvane-tavra/web-core/records'

/** Records as clients send them. The store never opens an envelope, so its content doesn't matter. */
const envelope: Envelope = { version: 1, algorithm: 1, nonce: 'AAECAwQFBgcICQoL', ciphertext: 'c2VhbGVk'.repeat(40) }

export function aKeyBundle(fields: Partial<KeyBundle> = {}): KeyBundle {
  return {
    kind: 'userKeyBundle',
    userId: 'ada',
    revision: 1,
    salt: 'AAECAwQFBgcICQoLDA0ODw==',
    kdf: { memoryKiB: 19456, iterations: 2, parallelism: 1 },
    passwordRevision: 1,
    wrappedUserKey: envelope,
    recoveryRevision: 1,
    recoveryWrappedUserKey: envelope,
    ...fields,
  }
}

export function aVault(fields: Partial<VaultRecord> = {}): VaultRecord {
  return {
    kind: 'vault',
    id: 'ada-home',
    userId: 'ada',
    revision: 1,
    wrappedVaultKey: envelope,
    deleted: false,
    ...fields,
  }
}

/**
 * The envelope object is shared by all records here, so replace it through `fields` rather than
 * changing it in place.
 */
export function anItem(fields: Partial<LiveItemRecord> = {}): LiveItemRecord {
  return {
    kind: 'item',
    id: 'login',
    vaultId: 'ada-home',
    userId: 'ada',
    revision: 1,
    encryptedItemKey: envelope,
    encryptedPayload: envelope,
    deleted: false,
    ...fields,
  }
}
