/**
 * The exact shapes of key bundles, vaults and items.
 *
 * The server holds no key, so form is all that it can check: envelopes are never opened. Whoever calls these functions
 * says which owner and which id the record must have.
 */
import type { Envelope, ItemRecord, KdfParameters, KeyBundle, VaultRecord } from '@orvane-tavra/web-core/records'
import {
  assertOpaqueId,
  assertRevision,
  isBase64,
  isPlainObject,
  isPositiveSafeInteger,
  rejectUnexpected,
  ValidationError,
} from './checks.ts'

/** The weakest password derivation that a key bundle may use; clients hold themselves to the same floor. */
const KDF_FLOOR: Readonly<KdfParameters> = { memoryKiB: 19 * 1024, iterations: 2, parallelism: 1 }
const KDF_FIELDS = ['memoryKiB', 'iterations', 'parallelism'] as const

/** In characters of JSON, some ten times what a vault has: its record holds one key and nothing else. */
const MAX_VAULT_LENGTH = 4096

/** In bytes of JSON, more than a key bundle with the most and the longest passkeys has. It is stored even without room. */
const MAX_KEY_BUNDLE_BYTES = 32_000

const MAX_PASSKEYS = 10
/** The unpadded base64url lengths of 12 and 1024 bytes. */
const CREDENTIAL_ID = /^[A-Za-z0-9_-]{16,1366}$/

const ENVELOPE_FIELDS = ['version', 'algorithm', 'nonce', 'ciphertext']
const PASSKEY_FIELDS = ['credentialId', 'prfSalt', 'label', 'createdAt', 'wrappedUserKey']
const KEY_BUNDLE_FIELDS = [
  'kind',
  'userId',
  'revision',
  'salt',
  'kdf',
  'passwordRevision',
  'wrappedUserKey',
  'recoveryRevision',
  'recoveryWrappedUserKey',
  'passkeys',
]
const VAULT_FIELDS = ['kind', 'id', 'userId', 'revision', 'wrappedVaultKey', 'deleted']
const ITEM_FIELDS = ['kind', 'id', 'vaultId', 'userId', 'revision', 'encryptedItemKey', 'encryptedPayload', 'deleted']

export function assertEnvelope(value: unknown, name = 'envelope'): asserts value is Envelope {
  if (!isPlainObject(value)) throw new ValidationError(`${name} must be an encrypted envelope`)
  const fields = Object.keys(value)
  if (fields.length !== ENVELOPE_FIELDS.length || !fields.every((field) => ENVELOPE_FIELDS.includes(field))) {
    throw new ValidationError(`${name} has unexpected fields`)
  }
  if (value.version !== 1 || value.algorithm !== 1) throw new ValidationError(`${name} uses an unsupported format`)
  if (!isBase64(value.nonce) || !isBase64(value.ciphertext)) {
    throw new ValidationError(`${name} must contain base64 ciphertext material`)
  }
}

/** `allowInsecureTestKdf` lets tests use a derivation below the floor. */
export function assertKeyBundleRecord(
  record: unknown,
  userId: string,
  { allowInsecureTestKdf = false } = {},
): asserts record is KeyBundle {
  if (!isPlainObject(record)) throw new ValidationError('record must be an object')
  rejectUnexpected(record, KEY_BUNDLE_FIELDS)
  if (record.kind !== 'userKeyBundle') throw new ValidationError('invalid key bundle kind')
  assertOpaqueId(record.userId, 'userId')
  if (record.userId !== userId) throw new ValidationError('userId mismatch')
  assertRevision(record.revision)
  if (!isBase64(record.salt)) throw new ValidationError('salt must be base64')
  assertKdf(record.kdf, allowInsecureTestKdf)
  assertRevision(record.passwordRevision)
  assertEnvelope(record.wrappedUserKey, 'wrappedUserKey')
  assertRevision(record.recoveryRevision)
  assertEnvelope(record.recoveryWrappedUserKey, 'recoveryWrappedUserKey')
  if (record.passkeys !== undefined && record.passkeys !== null) assertPasskeyEntries(record.passkeys)
  if (Buffer.byteLength(JSON.stringify(record)) > MAX_KEY_BUNDLE_BYTES) {
    throw new ValidationError('key bundle too large')
  }
}

function assertKdf(value: unknown, allowBelowFloor: boolean): asserts value is KdfParameters {
  if (typeof value !== 'object' || value === null) throw new ValidationError('kdf is required')
  rejectUnexpected(value, KDF_FIELDS)
  const kdf = value as KdfParameters
  for (const name of KDF_FIELDS) {
    if (!isPositiveSafeInteger(kdf[name])) throw new ValidationError(`kdf.${name} must be a positive integer`)
  }
  if (!allowBelowFloor && KDF_FIELDS.some((name) => kdf[name] < KDF_FLOOR[name])) {
    throw new ValidationError('kdf parameters are below the production minimum')
  }
}

function assertPasskeyEntries(entries: unknown): void {
  if (!Array.isArray(entries) || entries.length > MAX_PASSKEYS) {
    throw new ValidationError(`passkeys must be a list of at most ${MAX_PASSKEYS}`)
  }
  const credentialIds = new Set<string>()
  for (const entry of entries as unknown[]) {
    if (!isPlainObject(entry)) throw new ValidationError('passkey entry is invalid')
    rejectUnexpected(entry, PASSKEY_FIELDS)
    const { credentialId, prfSalt, label, createdAt, wrappedUserKey } = entry
    if (typeof credentialId !== 'string' || !CREDENTIAL_ID.test(credentialId)) {
      throw new ValidationError('passkey credentialId must be base64url')
    }
    if (credentialIds.has(credentialId)) throw new ValidationError('duplicate passkey credentialId')
    credentialIds.add(credentialId)
    if (!isBase64(prfSalt) || Buffer.from(prfSalt, 'base64').length !== 32) {
      throw new ValidationError('passkey prfSalt must be 32 bytes')
    }
    if (typeof label !== 'string' || label.length > 64) throw new ValidationError('passkey label is invalid')
    if (typeof createdAt !== 'string' || Number.isNaN(Date.parse(createdAt))) {
      throw new ValidationError('passkey createdAt is invalid')
    }
    assertEnvelope(wrappedUserKey, 'passkey.wrappedUserKey')
  }
}

/** The key of a deleted vault is not examined. */
export function assertVaultRecord(record: unknown, userId: string, vaultId: string): asserts record is VaultRecord {
  if (!isPlainObject(record)) throw new ValidationError('record must be an object')
  rejectUnexpected(record, VAULT_FIELDS)
  if (record.kind !== 'vault') throw new ValidationError('invalid vault kind')
  for (const name of ['id', 'userId']) assertOpaqueId(record[name], name)
  if (record.id !== vaultId || record.userId !== userId) throw new ValidationError('vault identity mismatch')
  assertRevision(record.revision)
  if (record.deleted !== true) assertEnvelope(record.wrappedVaultKey, 'wrappedVaultKey')
  assertDeletedFlag(record.deleted)
  if (JSON.stringify(record).length > MAX_VAULT_LENGTH) throw new ValidationError('vault record too large')
}

/**
 * The envelopes of a deleted item are not examined. The store checks that the vault belongs to the owner. When no path
 * names the item, the route's handler gives the record's own id.
 */
export function assertItemRecord(record: unknown, userId: string, itemId: unknown): asserts record is ItemRecord {
  if (!isPlainObject(record)) throw new ValidationError('record must be an object')
  rejectUnexpected(record, ITEM_FIELDS)
  if (record.kind !== 'item') throw new ValidationError('invalid item kind')
  for (const name of ['id', 'vaultId', 'userId']) assertOpaqueId(record[name], name)
  if (record.id !== itemId || record.userId !== userId) throw new ValidationError('item identity mismatch')
  assertRevision(record.revision)
  if (record.deleted !== true) {
    for (const name of ['encryptedItemKey', 'encryptedPayload']) assertEnvelope(record[name], name)
  }
  assertDeletedFlag(record.deleted)
}

function assertDeletedFlag(deleted: unknown): void {
  if (deleted !== undefined && typeof deleted !== 'boolean') throw new ValidationError('deleted must be boolean')
}
