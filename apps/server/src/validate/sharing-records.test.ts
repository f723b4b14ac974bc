/*
 * Checks the four assertions on sharing records against one valid sample of each kind. The refusal
 * tables mostly spread a small change over such a sample, so that a single rule is broken and its
 * message can be expected. The samples fit together: the same people, vault and key id recur, and
 * the item share holds an item envelope derived from the vault-key envelope. The ids passed to the
 * assertions stand for what the server expects, here ada as owner and ben as the other person.
 */
import { expect, it } from 'vitest'
import { ValidationError } from './checks.ts'
import {
  assertItemShareRecord,
  assertSharingIdentityRecord,
  assertVaultKeyEnvelopeRecord,
  assertVaultMembershipRecord,
} from './sharing-records.ts'

const keyId = `sha256:${'0f'.repeat(32)}`
const time = '2026-01-02T03:04:05.678Z'

const identity = {
  kind: 'sharingIdentity',
  version: 1,
  userId: 'ada',
  revision: 1,
  keyId,
  hpkePublicKey: 'AAAA',
  signingPublicKey: 'AAAA',
  createdAt: time,
}

const membership = {
  kind: 'vaultMembership',
  vaultId: 'home',
  ownerUserId: 'ada',
  memberUserId: 'ben',
  revision: 1,
  generation: 1,
  role: 'viewer',
  status: 'active',
  createdAt: time,
  updatedAt: time,
}

/**
 * The cryptographic fields hold AAAA because they must be both non-empty and base64. Nothing opens
 * or verifies them, so any short base64 text does.
 */
const vaultKeyEnvelope = {
  kind: 'vaultKeyEnvelope',
  version: 1,
  vaultId: 'home',
  ownerUserId: 'ada',
  recipientUserId: 'ben',
  recipientKeyId: keyId,
  generation: 1,
  role: 'viewer',
  signerKeyId: keyId,
  encapsulatedSecret: 'AAAA',
  ciphertext: 'AAAA',
  signature: 'AAAA',
}

/**
 * An item envelope may not carry a role: it is not among its permitted fields, so leaving it in
 * would get every active item share refused.
 */
const { role: _role, ...sharedFields } = vaultKeyEnvelope
/**
 * The new kind and generation must come after the spread, or the values of the vault-key envelope
 * would win. Generation 3 equals that of the share below and leaves room for an older, still valid
 * generation 2.
 */
const itemKeyEnvelope = { ...sharedFields, kind: 'itemKeyEnvelope', itemId: 'bank', generation: 3 }

const itemShare = {
  kind: 'itemShare',
  itemId: 'bank',
  vaultId: 'home',
  ownerUserId: 'ada',
  recipientUserId: 'ben',
  revision: 1,
  generation: 3,
  status: 'active',
  envelope: itemKeyEnvelope,
  createdAt: time,
  updatedAt: time,
}

// Each call is wrapped in a function, so that a refusal is thrown inside the expectation and not
// while the table is built. The revoked share passes with null because the assertion returns
// before it looks at the envelope.
it.each([
  ['a published identity', () => assertSharingIdentityRecord(identity, 'ada')],
  ['an active member', () => assertVaultMembershipRecord(membership, 'ada', 'home', 'ben')],
  ['a revoked member', () => assertVaultMembershipRecord({ ...membership, status: 'revoked' }, 'ada', 'home', 'ben')],
  ['a sealed Vault Key', () => assertVaultKeyEnvelopeRecord(vaultKeyEnvelope, 'ada', 'home', 'ben')],
  ['an active item share', () => assertItemShareRecord(itemShare, 'ada', 'bank', 'ben')],
  [
    'a revoked item share without its envelope',
    () => assertItemShareRecord({ ...itemShare, status: 'revoked', envelope: null }, 'ada', 'bank', 'ben'),
  ],
])('accepts %s', (_case, check) => {
  expect(check).not.toThrow()
})

it.each([
  ['a private key', { privateKey: 'AAAA' }, 'unexpected record fields: privateKey'],
  ['another version', { version: 2 }, 'invalid sharing identity'],
  ['a user id that is no id', { userId: '' }, 'userId must be an opaque id'],
  ['the identity of somebody else', { userId: 'eve' }, 'userId mismatch'],
  ['revision 0', { revision: 0 }, 'revision must be a positive safe integer'],
  ['a key id of another hash', { keyId: 'md5:00' }, 'keyId is invalid'],
  ['a key that is no base64', { signingPublicKey: 'key' }, 'sharing public keys must be base64'],
])('sharing identity: %s', (_case, change, refusal) => {
  // An error object makes toThrow compare the whole message, where a plain string would also match
  // a part of it.
  expect(() => assertSharingIdentityRecord({ ...identity, ...change }, 'ada')).toThrow(new ValidationError(refusal))
})

// Field lists only refuse extra names, so a missing revision is caught by its own check. Times are
// not examined, so only the size limit stops the junk: 4000 characters plus the rest of the record
// exceed 4096.
it.each([
  ['an unknown field', { note: '' }, 'unexpected record fields: note'],
  ['another kind', { kind: 'itemShare' }, 'invalid membership kind'],
  ['another vault', { vaultId: 'work' }, 'membership identity mismatch'],
  ['another owner', { ownerUserId: 'eve' }, 'membership identity mismatch'],
  ['another member', { memberUserId: 'eve' }, 'membership identity mismatch'],
  ['no revision', { revision: undefined }, 'revision must be a positive safe integer'],
  ['generation 0', { generation: 0 }, 'generation must be a positive safe integer'],
  ['a member who may write', { role: 'editor' }, 'unsupported membership role'],
  ['a status that does not exist', { status: 'paused' }, 'invalid membership status'],
  ['junk in place of a time', { updatedAt: ['junk'.repeat(1000)] }, 'sharing record too large'],
])('vault membership: %s', (_case, change, refusal) => {
  const record = { ...membership, ...change }
  expect(() => assertVaultMembershipRecord(record, 'ada', 'home', 'ben')).toThrow(new ValidationError(refusal))
})

// Unexpected fields are looked for before the value is known to be an object, which is why the
// text ab is refused for its indexes 0 and 1. Of two missing fields, the one that comes first in
// the list of required texts is named, and 0 counts as missing. The junk ciphertext is valid
// base64, 4000 characters long, so it passes every check but the last one, on size.
it.each([
  ['none', undefined, 'share envelope must be an object'],
  ['null', null, 'share envelope must be an object'],
  ['an empty list', [], 'share envelope must be an object'],
  ['a text', 'ab', 'unexpected record fields: 0, 1'],
  ['an unknown field', { ...vaultKeyEnvelope, note: 1 }, 'unexpected record fields: note'],
  ['the key of an item', { ...vaultKeyEnvelope, kind: 'itemKeyEnvelope' }, 'invalid share envelope'],
  ['another version', { ...vaultKeyEnvelope, version: '1' }, 'invalid share envelope'],
  ['two fields missing', { ...vaultKeyEnvelope, signature: '', signerKeyId: 0 }, 'share envelope missing signerKeyId'],
  ['an empty signature', { ...vaultKeyEnvelope, signature: '' }, 'share envelope missing signature'],
  ['a recipient key that is no key id', { ...vaultKeyEnvelope, recipientKeyId: 'x' }, 'recipientKeyId is invalid'],
  ['a signer key that is no key id', { ...vaultKeyEnvelope, signerKeyId: 'x' }, 'signerKeyId is invalid'],
  ['no generation', { ...vaultKeyEnvelope, generation: null }, 'generation must be a positive safe integer'],
  [
    'a ciphertext that is no base64',
    { ...vaultKeyEnvelope, ciphertext: '?' },
    'share envelope cryptographic fields must be base64',
  ],
  ['another owner', { ...vaultKeyEnvelope, ownerUserId: 'eve' }, 'vault envelope identity mismatch'],
  ['another vault', { ...vaultKeyEnvelope, vaultId: 'work' }, 'vault envelope identity mismatch'],
  ['another recipient', { ...vaultKeyEnvelope, recipientUserId: 'eve' }, 'vault envelope identity mismatch'],
  ['a recipient who may write', { ...vaultKeyEnvelope, role: 'editor' }, 'unsupported vault envelope role'],
  ['junk in place of a key', { ...vaultKeyEnvelope, ciphertext: 'junk'.repeat(1000) }, 'sharing record too large'],
])('vault-key envelope: %s', (_case, record, refusal) => {
  expect(() => assertVaultKeyEnvelopeRecord(record, 'ada', 'home', 'ben')).toThrow(new ValidationError(refusal))
})

// The size check comes before the early return for revoked shares, so even an envelope that is not
// examined cannot be large. A vault-key envelope is refused for its role before its kind is
// compared. In the last case both generations are valid by themselves, but 2 in the envelope does
// not match 3 in the share.
it.each([
  ['an unknown field', { note: '' }, 'unexpected record fields: note'],
  ['another kind', { kind: 'vaultMembership' }, 'invalid item share kind'],
  ['another item', { itemId: 'mail' }, 'item share identity mismatch'],
  ['another owner', { ownerUserId: 'eve' }, 'item share identity mismatch'],
  ['another recipient', { recipientUserId: 'eve' }, 'item share identity mismatch'],
  ['revision 0', { revision: 0 }, 'revision must be a positive safe integer'],
  ['half a generation', { generation: 3.5 }, 'generation must be a positive safe integer'],
  ['a status that does not exist', { status: ['active'] }, 'invalid item share status'],
  [
    'junk in the envelope of a revoked share',
    { status: 'revoked', envelope: 'junk'.repeat(1000) },
    'sharing record too large',
  ],
  ['active without an envelope', { envelope: null }, 'share envelope must be an object'],
  ['a role in the envelope', { envelope: vaultKeyEnvelope }, 'unexpected record fields: role'],
  [
    'the envelope of another item',
    { envelope: { ...itemKeyEnvelope, itemId: 'mail' } },
    'item envelope identity mismatch',
  ],
  [
    'the envelope of another recipient',
    { envelope: { ...itemKeyEnvelope, recipientUserId: 'eve' } },
    'item envelope identity mismatch',
  ],
  [
    'the envelope of an older generation',
    { envelope: { ...itemKeyEnvelope, generation: 2 } },
    'item share generation mismatch',
  ],
])('item share: %s', (_case, change, refusal) => {
  expect(() => assertItemShareRecord({ ...itemShare, ...change }, 'ada', 'bank', 'ben')).toThrow(
    new ValidationError(refusal),
  )
})

// The list in this table reaches the test whole, since the other entries are not lists.
it.each([undefined, null, 7, true, ['ben']])(
  'refuses %j as a person, even where the request itself names them',
  (person) => {
    const member = { ...membership, memberUserId: person }
    // A revoked share needs no envelope, so if the id check let this person through, nothing after
    // it would refuse the record.
    const share = { ...itemShare, status: 'revoked', envelope: null, recipientUserId: person }
    // The record and the expected id hold the very same value, so comparing them finds no
    // difference. Only the demand that an expected id is text refuses it.
    expect(() => assertVaultMembershipRecord(member, 'ada', 'home', person)).toThrow('membership identity mismatch')
    expect(() => assertItemShareRecord(share, 'ada', 'bank', person)).toThrow('item share identity mismatch')
  },
)
