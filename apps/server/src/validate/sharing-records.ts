/**
 * The exact shapes of everything that people share with one another.
 *
 * The server neither opens an envelope nor verifies a signature: the recipient's client does. Times are only for people
 * to read and are not examined. The owner always comes from the caller, never from the request. When the path names no
 * member, recipient or item, the expected id comes from the request's body and can be any value: an id that is no text
 * never matches.
 */
import type {
  ItemKeyEnvelope,
  ItemShare,
  SharingIdentity,
  VaultKeyEnvelope,
  VaultMembership,
} from '@orvane-tavra/web-core/records'
import {
  assertGeneration,
  assertKeyId,
  assertOneOf,
  assertOpaqueId,
  assertRevision,
  isBase64,
  isPlainObject,
  type PlainObject,
  rejectUnexpected,
  ValidationError,
} from './checks.ts'

/**
 * In characters of JSON, about twice what the largest valid record has. One answer brings a person everything that
 * others share with them, so no record may be much larger than it needs to be.
 */
const MAX_RECORD_LENGTH = 4096
const SHARE_STATUSES = ['active', 'revoked'] as const

const IDENTITY_FIELDS = [
  'kind',
  'version',
  'userId',
  'revision',
  'keyId',
  'hpkePublicKey',
  'signingPublicKey',
  'createdAt',
]
const MEMBERSHIP_FIELDS = [
  'kind',
  'vaultId',
  'ownerUserId',
  'memberUserId',
  'revision',
  'generation',
  'role',
  'status',
  'createdAt',
  'updatedAt',
]
const ITEM_SHARE_FIELDS = [
  'kind',
  'itemId',
  'vaultId',
  'ownerUserId',
  'recipientUserId',
  'revision',
  'generation',
  'status',
  'envelope',
  'createdAt',
  'updatedAt',
]
const SHARE_ENVELOPE_FIELDS = [
  'kind',
  'version',
  'vaultId',
  'ownerUserId',
  'recipientUserId',
  'recipientKeyId',
  'generation',
  'signerKeyId',
  'encapsulatedSecret',
  'ciphertext',
  'signature',
]
const VAULT_KEY_ENVELOPE_FIELDS = [...SHARE_ENVELOPE_FIELDS, 'role']
const ITEM_KEY_ENVELOPE_FIELDS = [...SHARE_ENVELOPE_FIELDS, 'itemId']
const REQUIRED_SHARE_TEXTS = [
  'ownerUserId',
  'recipientUserId',
  'recipientKeyId',
  'signerKeyId',
  'encapsulatedSecret',
  'ciphertext',
  'signature',
]

export function assertSharingIdentityRecord(record: unknown, userId: string): asserts record is SharingIdentity {
  if (!isPlainObject(record)) throw new ValidationError('record must be an object')
  rejectUnexpected(record, IDENTITY_FIELDS)
  if (record.kind !== 'sharingIdentity' || record.version !== 1) throw new ValidationError('invalid sharing identity')
  assertOpaqueId(record.userId, 'userId')
  if (record.userId !== userId) throw new ValidationError('userId mismatch')
  assertRevision(record.revision)
  assertKeyId(record.keyId)
  if (!isBase64(record.hpkePublicKey) || !isBase64(record.signingPublicKey)) {
    throw new ValidationError('sharing public keys must be base64')
  }
}

export function assertVaultMembershipRecord(
  record: unknown,
  ownerId: string,
  vaultId: string,
  memberId: unknown,
): asserts record is VaultMembership {
  if (!isPlainObject(record)) throw new ValidationError('record must be an object')
  rejectUnexpected(record, MEMBERSHIP_FIELDS)
  if (record.kind !== 'vaultMembership') throw new ValidationError('invalid membership kind')
  if (!hasIds(record, { vaultId, ownerUserId: ownerId, memberUserId: memberId })) {
    throw new ValidationError('membership identity mismatch')
  }
  assertRevision(record.revision)
  assertGeneration(record.generation)
  if (record.role !== 'viewer') throw new ValidationError('unsupported membership role')
  assertOneOf(record.status, SHARE_STATUSES, 'invalid membership status')
  assertSmall(record)
}

export function assertVaultKeyEnvelopeRecord(
  record: unknown,
  ownerId: string,
  vaultId: string,
  recipientId: unknown,
): asserts record is VaultKeyEnvelope {
  rejectUnexpected(record, VAULT_KEY_ENVELOPE_FIELDS)
  assertSignedShareEnvelope(record, 'vaultKeyEnvelope')
  if (!hasIds(record, { ownerUserId: ownerId, vaultId, recipientUserId: recipientId })) {
    throw new ValidationError('vault envelope identity mismatch')
  }
  if (record.role !== 'viewer') throw new ValidationError('unsupported vault envelope role')
  assertSmall(record)
}

/** The envelope of a revoked share is not examined: its owner sends none. */
export function assertItemShareRecord(
  record: unknown,
  ownerId: string,
  itemId: unknown,
  recipientId: unknown,
): asserts record is ItemShare {
  if (!isPlainObject(record)) throw new ValidationError('record must be an object')
  rejectUnexpected(record, ITEM_SHARE_FIELDS)
  if (record.kind !== 'itemShare') throw new ValidationError('invalid item share kind')
  if (!hasIds(record, { ownerUserId: ownerId, itemId, recipientUserId: recipientId })) {
    throw new ValidationError('item share identity mismatch')
  }
  assertRevision(record.revision)
  assertGeneration(record.generation)
  assertOneOf(record.status, SHARE_STATUSES, 'invalid item share status')
  assertSmall(record)
  if (record.status !== 'active') return

  const { envelope } = record
  rejectUnexpected(envelope, ITEM_KEY_ENVELOPE_FIELDS)
  assertSignedShareEnvelope(envelope, 'itemKeyEnvelope')
  if (!hasIds(envelope, { itemId, recipientUserId: recipientId, ownerUserId: ownerId })) {
    throw new ValidationError('item envelope identity mismatch')
  }
  if (envelope.generation !== record.generation) throw new ValidationError('item share generation mismatch')
}

function assertSmall(record: PlainObject) {
  if (JSON.stringify(record).length > MAX_RECORD_LENGTH) throw new ValidationError('sharing record too large')
}

function hasIds(record: PlainObject, expected: PlainObject): boolean {
  return Object.entries(expected).every(([name, id]) => typeof id === 'string' && record[name] === id)
}

/** What the envelopes of a Vault Key and of an Item Key have in common. */
function assertSignedShareEnvelope(
  value: unknown,
  kind: VaultKeyEnvelope['kind'] | ItemKeyEnvelope['kind'],
): asserts value is PlainObject {
  if (!isPlainObject(value)) throw new ValidationError('share envelope must be an object')
  if (value.kind !== kind || value.version !== 1) throw new ValidationError('invalid share envelope')
  for (const name of REQUIRED_SHARE_TEXTS) {
    if (!value[name]) throw new ValidationError(`share envelope missing ${name}`)
  }
  assertKeyId(value.recipientKeyId, 'recipientKeyId')
  assertKeyId(value.signerKeyId, 'signerKeyId')
  assertGeneration(value.generation)
  if (!isBase64(value.encapsulatedSecret) || !isBase64(value.ciphertext) || !isBase64(value.signature)) {
    throw new ValidationError('share envelope cryptographic fields must be base64')
  }
}
