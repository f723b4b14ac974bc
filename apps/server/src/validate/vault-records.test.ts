/*
 * Checks the assertions on envelopes, key bundles, vaults and items, each against a valid sample
 * that the tables change in one place. One envelope serves as every wrapped key and payload, so a
 * change to it reaches all samples. The order of checks matters to the expected messages: a record
 * is refused for the first rule it breaks, and the size of a key bundle is measured last.
 */
import { expect, it } from 'vitest'
import { ValidationError } from './checks.ts'
import { assertEnvelope, assertItemRecord, assertKeyBundleRecord, assertVaultRecord } from './vault-records.ts'

/**
 * Nonce and ciphertext are only checked for being base64, not for their length, which is why an
 * empty nonce is accepted below.
 */
const envelope = { version: 1, algorithm: 1, nonce: 'AAAAAAAAAAAAAAAA', ciphertext: 'AAAAAAAAAAAAAAAAAAAAAA==' }

/**
 * This entry sits on several limits: the id has 16 characters, the fewest allowed, and the label
 * is empty. The 43 letters and one padding sign of the salt decode to exactly 32 bytes.
 */
const passkey = {
  credentialId: 'credential_id-01',
  prfSalt: `${'A'.repeat(43)}=`,
  label: '',
  createdAt: '2026-01-02T03:04:05.678Z',
  wrappedUserKey: envelope,
}

/**
 * The derivation equals the floor in all three numbers, 19456 being 19 * 1024, so lowering memory
 * or iterations by one is enough for a refusal.
 */
const keyBundle = {
  kind: 'userKeyBundle',
  userId: 'ada',
  revision: 1,
  salt: 'AAAAAAAAAAAAAAAAAAAAAA==',
  kdf: { memoryKiB: 19456, iterations: 2, parallelism: 1 },
  passwordRevision: 1,
  wrappedUserKey: envelope,
  recoveryRevision: 1,
  recoveryWrappedUserKey: envelope,
}

const vault = { kind: 'vault', id: 'home', userId: 'ada', revision: 1, wrappedVaultKey: envelope, deleted: false }

const item = {
  kind: 'item',
  id: 'bank',
  vaultId: 'home',
  userId: 'ada',
  revision: 1,
  encryptedItemKey: envelope,
  encryptedPayload: envelope,
  deleted: false,
}

/**
 * The ids must differ, or the list would be refused for a duplicate.
 */
const tenPasskeys = Array.from({ length: 10 }, (_, index) => ({ ...passkey, credentialId: `credential_id-0${index}` }))

/**
 * A label may have 64 characters, but the bundle is measured in bytes, and a euro sign takes three
 * in UTF-8. Ids and labels alone come to 10 * (1366 + 192) = 15,580 bytes, and the whole bundle
 * must still fit into 32,000.
 */
const tenLongest = tenPasskeys.map((entry, index) => ({
  ...entry,
  credentialId: `${index}`.repeat(1366),
  label: '€'.repeat(64),
}))

// Null passkeys count as absent, although null is refused for other fields. Once deleted is true,
// keys and payload are skipped, so they may be missing or hold a number.
it.each([
  ['an envelope with an empty nonce', () => assertEnvelope({ ...envelope, nonce: '' })],
  ['a key bundle with the weakest derivation allowed', () => assertKeyBundleRecord(keyBundle, 'ada')],
  ['null for no passkeys', () => assertKeyBundleRecord({ ...keyBundle, passkeys: null }, 'ada')],
  ['ten passkeys', () => assertKeyBundleRecord({ ...keyBundle, passkeys: tenPasskeys }, 'ada')],
  [
    'ten passkeys with the longest ids and labels',
    () => assertKeyBundleRecord({ ...keyBundle, passkeys: tenLongest }, 'ada'),
  ],
  ['a live vault', () => assertVaultRecord(vault, 'ada', 'home')],
  [
    'a deleted vault without its key',
    () => assertVaultRecord({ ...vault, deleted: true, wrappedVaultKey: undefined }, 'ada', 'home'),
  ],
  ['a live item', () => assertItemRecord(item, 'ada', 'bank')],
  [
    'a deleted item, whatever its envelopes hold',
    () => assertItemRecord({ ...item, deleted: true, encryptedItemKey: undefined, encryptedPayload: 7 }, 'ada', 'bank'),
  ],
])('accepts %s', (_case, check) => {
  expect(check).not.toThrow()
})

// Counting the fields is not enough: the fourth case has four, but one has the wrong name. Version
// and algorithm are compared strictly, so the text 1 is not the number 1.
it.each([
  ['a list', [envelope], 'key must be an encrypted envelope'],
  ['a fifth field', { ...envelope, note: 1 }, 'key has unexpected fields'],
  ['no ciphertext', { version: 1, algorithm: 1, nonce: '' }, 'key has unexpected fields'],
  [
    'another field in place of the ciphertext',
    { version: 1, algorithm: 1, nonce: '', a: '' },
    'key has unexpected fields',
  ],
  ['a version written as text', { ...envelope, version: '1' }, 'key uses an unsupported format'],
  ['another algorithm', { ...envelope, algorithm: 2 }, 'key uses an unsupported format'],
  ['a nonce that is no base64', { ...envelope, nonce: '!' }, 'key must contain base64 ciphertext material'],
  ['a ciphertext that is no text', { ...envelope, ciphertext: 7 }, 'key must contain base64 ciphertext material'],
])('envelope: %s', (_case, value, refusal) => {
  // The second argument is the name that opens each message, which lets callers say which of their
  // envelopes is wrong.
  expect(() => assertEnvelope(value, 'key')).toThrow(new ValidationError(refusal))
})

// The long salt is valid base64 of 32,000 characters, so it passes its own check and the rest of
// the bundle pushes the total over the limit. A list counts as an object for the derivation: its
// indexes are refused as fields, while an empty one has none and fails on the missing memoryKiB.
// The three revisions share one message, as the check is not told their names.
it.each([
  ['an unknown field', { hint: 'dog' }, 'unexpected record fields: hint'],
  ['another kind', { kind: 'vault' }, 'invalid key bundle kind'],
  ['a user id that is no text', { userId: { id: 'ada' } }, 'userId must be an opaque id'],
  ['the bundle of somebody else', { userId: 'eve' }, 'userId mismatch'],
  ['revision 0', { revision: 0 }, 'revision must be a positive safe integer'],
  ['a salt that is no base64', { salt: 'salt!' }, 'salt must be base64'],
  ['a salt that takes the room of items', { salt: 'salt'.repeat(8000) }, 'key bundle too large'],
  ['no derivation', { kdf: null }, 'kdf is required'],
  ['a list as derivation', { kdf: [19456, 2, 1] }, 'unexpected record fields: 0, 1, 2'],
  ['an empty list as derivation', { kdf: [] }, 'kdf.memoryKiB must be a positive integer'],
  ['a salt inside the derivation', { kdf: { ...keyBundle.kdf, salt: '' } }, 'unexpected record fields: salt'],
  ['half an iteration', { kdf: { ...keyBundle.kdf, iterations: 2.5 } }, 'kdf.iterations must be a positive integer'],
  [
    'too little memory',
    { kdf: { ...keyBundle.kdf, memoryKiB: 19455 } },
    'kdf parameters are below the production minimum',
  ],
  [
    'too few iterations',
    { kdf: { ...keyBundle.kdf, iterations: 1 } },
    'kdf parameters are below the production minimum',
  ],
  ['password revision 0', { passwordRevision: 0 }, 'revision must be a positive safe integer'],
  ['no key under the password', { wrappedUserKey: undefined }, 'wrappedUserKey must be an encrypted envelope'],
  ['recovery revision 0', { recoveryRevision: 0 }, 'revision must be a positive safe integer'],
  [
    'no key under the Recovery Key',
    { recoveryWrappedUserKey: null },
    'recoveryWrappedUserKey must be an encrypted envelope',
  ],
  ['passkeys that are no list', { passkeys: { length: 1 } }, 'passkeys must be a list of at most 10'],
])('key bundle: %s', (_case, change, refusal) => {
  expect(() => assertKeyBundleRecord({ ...keyBundle, ...change }, 'ada')).toThrow(new ValidationError(refusal))
})

it('accepts a weak derivation only where tests are allowed one, and never a wrong one', () => {
  const weak = { ...keyBundle, kdf: { memoryKiB: 8, iterations: 1, parallelism: 1 } }
  // The option only skips the comparison with the floor. Zero is refused earlier, by the check for
  // positive integers, which runs either way.
  const wrong = { ...keyBundle, kdf: { memoryKiB: 0, iterations: 1, parallelism: 1 } }
  const allowed = { allowInsecureTestKdf: true }
  expect(() => assertKeyBundleRecord(weak, 'ada')).toThrow('kdf parameters are below the production minimum')
  expect(() => assertKeyBundleRecord(weak, 'ada', allowed)).not.toThrow()
  expect(() => assertKeyBundleRecord(wrong, 'ada', allowed)).toThrow('kdf.memoryKiB must be a positive integer')
})

// The id with padding has 16 characters, so its length is fine and only the equals sign is
// refused. The salt of 31 bytes is as long in base64 as one of 32, 44 characters, so it has to be
// decoded to tell them apart. A numeric time needs the check for text, because Date.parse would
// turn the number into text first.
it.each([
  [
    'eleven entries',
    [...tenPasskeys, { ...passkey, credentialId: 'a'.repeat(16) }],
    'passkeys must be a list of at most 10',
  ],
  ['no object', [null], 'passkey entry is invalid'],
  ['an unknown field', [{ ...passkey, rpId: 'x' }], 'unexpected record fields: rpId'],
  ['an id of 15 characters', [{ ...passkey, credentialId: 'a'.repeat(15) }], 'passkey credentialId must be base64url'],
  [
    'an id with padding',
    [{ ...passkey, credentialId: `${'a'.repeat(15)}=` }],
    'passkey credentialId must be base64url',
  ],
  ['one id twice', [passkey, passkey], 'duplicate passkey credentialId'],
  ['a salt of 16 bytes', [{ ...passkey, prfSalt: keyBundle.salt }], 'passkey prfSalt must be 32 bytes'],
  ['a salt of 31 bytes', [{ ...passkey, prfSalt: `${'A'.repeat(42)}==` }], 'passkey prfSalt must be 32 bytes'],
  ['a label of 65 characters', [{ ...passkey, label: 'x'.repeat(65) }], 'passkey label is invalid'],
  ['a text that is no time', [{ ...passkey, createdAt: 'soon' }], 'passkey createdAt is invalid'],
  ['a time written as a number', [{ ...passkey, createdAt: 0 }], 'passkey createdAt is invalid'],
  ['no wrapped key', [{ ...passkey, wrappedUserKey: 'AAAA' }], 'passkey.wrappedUserKey must be an encrypted envelope'],
])('passkeys: %s', (_case, passkeys, refusal) => {
  expect(() => assertKeyBundleRecord({ ...keyBundle, passkeys }, 'ada')).toThrow(new ValidationError(refusal))
})

// A wrong id and a wrong owner give the same message. The flag may be absent, but null is not
// absence. Only true itself skips the key, so with yes the key is still examined before the flag
// is refused.
it.each([
  ['an unknown field', { name: 'Home' }, 'unexpected record fields: name'],
  ['another kind', { kind: 'item' }, 'invalid vault kind'],
  ['no id', { id: undefined }, 'id must be an opaque id'],
  ['another id than the path', { id: 'work' }, 'vault identity mismatch'],
  ['another owner than the caller', { userId: 'eve' }, 'vault identity mismatch'],
  ['a revision as text', { revision: '1' }, 'revision must be a positive safe integer'],
  ['no key', { wrappedVaultKey: undefined }, 'wrappedVaultKey must be an encrypted envelope'],
  ['deleted as text', { deleted: 'yes' }, 'deleted must be boolean'],
  ['deleted as null', { deleted: null }, 'deleted must be boolean'],
])('vault: %s', (_case, change, refusal) => {
  expect(() => assertVaultRecord({ ...vault, ...change }, 'ada', 'home')).toThrow(new ValidationError(refusal))
})

// The vault id is checked for its form alone, as the assertion is given no vault to compare it
// with. With deleted set to 1 both envelopes are examined first; they are valid here, so the flag
// is what fails.
it.each([
  ['an unknown field', { title: 'Bank' }, 'unexpected record fields: title'],
  ['another kind', { kind: 'vault' }, 'invalid item kind'],
  ['a vault id that is no id', { vaultId: 'my home' }, 'vaultId must be an opaque id'],
  ['another id than the path', { id: 'mail' }, 'item identity mismatch'],
  ['another owner than the caller', { userId: 'eve' }, 'item identity mismatch'],
  ['revision 0', { revision: 0 }, 'revision must be a positive safe integer'],
  ['no item key', { encryptedItemKey: null }, 'encryptedItemKey must be an encrypted envelope'],
  ['no payload', { encryptedPayload: undefined }, 'encryptedPayload must be an encrypted envelope'],
  ['deleted as a number', { deleted: 1 }, 'deleted must be boolean'],
])('item: %s', (_case, change, refusal) => {
  expect(() => assertItemRecord({ ...item, ...change }, 'ada', 'bank')).toThrow(new ValidationError(refusal))
})

// The check for an object has to come first in each assertion: reading a field of null or
// undefined would throw a TypeError in place of this refusal.
it.each([null, undefined, 7, 'record', [], true])('%j is no record at all', (record) => {
  const refusal = new ValidationError('record must be an object')
  expect(() => assertKeyBundleRecord(record, 'ada')).toThrow(refusal)
  expect(() => assertVaultRecord(record, 'ada', 'home')).toThrow(refusal)
  expect(() => assertItemRecord(record, 'ada', 'bank')).toThrow(refusal)
})
