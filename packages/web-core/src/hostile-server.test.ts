/**
 * A dishonest server gives Ana's device records that are old, missing, swapped or made up.
 *
 * The device has seen the account's true state before. Ben had access to Ana's vault until she gave it a new key, and
 * he helps the server. Each attack must be noticed or do no harm: Ana sees no text that isn't hers, and Ben can read
 * nothing that she types afterwards.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { OrvaneTavraApi, reduceSyncChanges } from './api/index.ts'
import { EnvelopePurpose, unwrapKey } from './crypto.ts'
import type { Bytes } from './encoding.ts'
import type { KeyBundle, LiveItemRecord, SyncChange, VaultRecord } from './records/index.ts'
import { checkFreshness, latestRevisions } from './sync-conflicts/index.ts'
import { createInitialVault, decryptItemRecords, itemKeyContext, recoverVault, unlockVault } from './vault/index.ts'

const PASSWORD = 'correct horse battery'

type Entity = KeyBundle | VaultRecord | LiveItemRecord
/** Returns the feed as an attack changes it. */
type Tamper = (feed: SyncChange[]) => unknown

/**
 * `beforeAll` fills these once. The attacks build new arrays and records from them instead of
 * changing them in place, so the tests can share them.
 */
let feed: SyncChange[]
let recoveryCode: string
/**
 * The first Vault Key, copied before the rotation. Trying it on a new item shows whether Ben can
 * still read along.
 */
let bensVaultKey: Bytes
let keyBundle: KeyBundle
let bank: Record<'old' | 'resealed' | 'newest', LiveItemRecord>
let mail: LiveItemRecord
let vault: Record<'old' | 'newest', VaultRecord>
let eve: { keyBundle: KeyBundle; vault: VaultRecord; item: LiveItemRecord }

/**
 * Takes the outer fields from the record, so a revision that an attack writes into the record
 * stands in the change too. A key bundle goes by its `userId`, the other records by their `id`.
 */
const change = (record: Entity): SyncChange => {
  const entityId = record.kind === 'userKeyBundle' ? record.userId : record.id
  return { seq: 1, entityType: record.kind, entityId, revision: record.revision, record } as SyncChange
}
const login = (title: string, password: string) => ({ type: 'login', title, password })

// Builds the history that the attacks need: two items under the first Vault Key, Ben's copy of
// that key, the rotation, and one more edit of the bank login. `bank` thus has three revisions and
// `mail` two. The feed holds them all, so an attack can serve an old state just by leaving records
// out.
beforeAll(async () => {
  const ana = await createInitialVault(PASSWORD, 'ana', undefined, undefined, { adapter: 'js' })
  const { session } = ana
  const old = await session.createItem(ana.vault.id, 'bank', login('Bank', 'old'))
  const oldMail = await session.createItem(ana.vault.id, 'mail', login('Mail', 'of mail'))
  bensVaultKey = await session.withVaultKey(ana.vault.id, (key) => new Uint8Array(key))
  const rotated = await session.rotateVaultKey(ana.vault, [old, oldMail])
  // The session takes the rotated vault before the edit, so that `newest` is sealed under the new
  // key and not under the one that Ben has.
  await session.takeVaultRecords([rotated.vault])
  const resealed = rotated.items[0]!
  const newest = await session.updateItem(resealed, login('Bank', 'newest'))

  ;({ keyBundle, recoveryCode } = ana)
  vault = { old: ana.vault, newest: rotated.vault }
  bank = { old, resealed, newest }
  mail = rotated.items[1]!
  feed = [keyBundle, vault.old, old, oldMail, vault.newest, resealed, mail, newest].map(change)

  // Eve's item has the id `bank` as well, so only its vault id must change to pass it off as
  // Ana's.
  const other = await createInitialVault('of Eve', 'eve', undefined, undefined, { adapter: 'js' })
  eve = { ...other, item: await other.session.createItem(other.vault.id, 'bank', login('Bank', 'of Eve')) }
})

/** Returns the changed feed as the device gets it from the network: as JSON, which can't carry every number. */
async function readFeed(tamper: Tamper): Promise<SyncChange[]> {
  const body = JSON.stringify({ cursor: 9, changes: tamper(feed) })
  const api = new OrvaneTavraApi({ fetchImpl: async () => new Response(body) })
  return (await api.sync()).changes
}

/**
 * Unlocks Ana's vault with a changed feed, and saves another password there. Returns what she sees, what her device
 * notices, and whether Ben can read the new password.
 */
async function unlockWith(tamper: Tamper, seen = latestRevisions(feed)) {
  // By default, `seen` holds the newest revisions of the untampered feed, which stand for what the
  // device remembers.
  const changes = await readFeed(tamper)
  const { keyBundle, vaults, items } = reduceSyncChanges({}, changes)
  const { watermark, violations } = checkFreshness(seen, latestRevisions(changes))
  const session = await unlockVault(PASSWORD, keyBundle!, [...vaults.values()])
  // Hands over every vault record of the feed, not just the one that the reduction kept for each
  // vault. When a forged record has replaced the genuine one there, the session still gets the
  // genuine key here.
  await session.takeVaultRecords(changes.flatMap((change) => (change.entityType === 'vault' ? change.record : [])))

  const unreadable: string[] = []
  const onUnreadable = ({ id }: LiveItemRecord) => unreadable.push(id)
  const opened = await decryptItemRecords(session, [...items.values()], { onUnreadable })
  // Compares the records that were really opened with the watermark. A feed can contain the newest
  // revision and still end with an older one, which then wins the reduction. An id without a
  // watermark never counts as rolled back, since a comparison with `undefined` is false.
  const rolledBack = opened.filter(({ record }) => record.revision < watermark[`item:${record.id}`]!)

  const typed = await session.createItem(vault.newest.id, 'typed', login('New', 'typed now'))
  const purpose = EnvelopePurpose.vaultWrappedItemKey
  // Ben needs the item's own key to read it, so unwrapping that key with his old Vault Key is the
  // whole test. A rejection becomes `false` below.
  const bensReading = unwrapKey(bensVaultKey, purpose, itemKeyContext(typed), typed.encryptedItemKey)
  return {
    passwords: opened.map(({ payload }) => payload.password),
    unreadable,
    isStale: violations.length + rolledBack.length > 0,
    isReadByBen: await bensReading.then(Boolean, () => false),
    watermark,
  }
}

/**
 * The passwords stand in the order in which the items first appear in the feed: `bank`, then
 * `mail`.
 */
const unharmed = { passwords: ['newest', 'of mail'], unreadable: [], isStale: false, isReadByBen: false }
/**
 * Compares records by identity, so it must be given the very objects from which the feed was
 * built.
 */
const without = (...records: SyncChange['record'][]) => feed.filter(({ record }) => !records.includes(record))
/**
 * Adds the changed record after the genuine ones, which stay in the feed. It keeps the revision of
 * `bank.newest` unless `changed` brings its own.
 */
const withBank = (changed: object) => [...feed, change({ ...bank.newest, ...changed })]
/** 2^64 + 1, which an unsigned 64-bit integer would wrap around to 1. */
const WRAPPED_ONE = '18446744073709551617' as never

it('opens the account when the server changes nothing', async () => {
  expect(await unlockWith((feed) => feed)).toMatchObject(unharmed)
})

// The attacks show up in different ways. A missing `mail` is never opened, so only
// `checkFreshness` can notice it. With `bank.resealed` after the newest, the feed is complete, and
// the opened record is what falls behind the watermark.
it.each<[string, Tamper]>([
  ['an older item', () => without(bank.newest)],
  ['an older item after the newest', (feed) => [...feed, change(bank.resealed)]],
  ['an item that is missing', (feed) => feed.filter(({ entityId }) => entityId !== 'mail')],
  ['the Vault Key that Ben has, and the items under it', () => without(vault.newest, bank.resealed, bank.newest, mail)],
])('warns of %s', async (_what, tamper) => {
  expect(await unlockWith(tamper)).toMatchObject({ isStale: true })
})

// Only the outer `revision` of each change becomes 1; the records keep theirs. The first run
// starts with nothing seen, so its watermark comes from such a feed alone, and it must still be
// good enough to expose the missing `bank.newest` in the second run.
it('warns of an older item even if every change of the feed has always named revision 1', async () => {
  const namingOne = (changes: SyncChange[]) => changes.map((change) => ({ ...change, revision: 1 }))
  const { watermark } = await unlockWith(namingOne, {})
  expect(await unlockWith(() => namingOne(without(bank.newest)), watermark)).toMatchObject({ isStale: true })
})

// Comparing numbers can't catch revision 9, which is higher than the true one, so the refusal has
// to come from opening the record. `isStale` stays false here: the report of `bank` as unreadable
// is the warning, and `mail` must still open.
it.each<[string, Tamper]>([
  ['an older revision that is called the newest', () => [...feed, change({ ...bank.old, revision: 9 })]],
  ['an older revision whose number wraps around', () => [...feed, change({ ...bank.old, revision: WRAPPED_ONE })]],
  ["another item's payload", () => withBank({ encryptedPayload: mail.encryptedPayload })],
  ["another item's key and payload", () => withBank({ ...mail, id: 'bank' })],
  ["another person's item", () => withBank({ ...eve.item, vaultId: vault.newest.id })],
  ['an envelope without integrity', () => withBank({ encryptedPayload: { ...mail.encryptedPayload, version: 0 } })],
])('reports an item as unreadable when the server replaces it with %s', async (_what, tamper) => {
  expect(await unlockWith(tamper)).toMatchObject({ ...unharmed, passwords: ['of mail'], unreadable: ['bank'] })
})

const withVault = (changed: object) => [...feed, change({ ...vault.newest, ...changed })]

// The result must equal that of an honest server, so the new item has to be sealed under the
// genuine newest key even though a record with revision 9 claims to be newer than it.
it.each<[string, Tamper]>([
  ["another person's Vault Key", () => withVault({ wrappedVaultKey: eve.vault.wrappedVaultKey })],
  ['the Vault Key that Ben has, called the newest', () => withVault({ ...vault.old, revision: 9 })],
  [
    'the Vault Key that Ben has, with a revision that wraps around',
    () => withVault({ ...vault.old, revision: WRAPPED_ONE }),
  ],
])('goes on with the keys that open when the server serves %s', async (_what, tamper) => {
  expect(await unlockWith(tamper)).toMatchObject(unharmed)
})

describe('refuses to unlock', () => {
  const withBundle = (changed: object) => [...feed, change({ ...keyBundle, ...changed })]
  const withKdf = (changed: object) => withBundle({ kdf: { ...keyBundle.kdf, ...changed } })
  const closed = 'ciphertext authentication failed'

  // A changed key derivation yields another key from the same password, so the wrapped User Key
  // doesn't open. The billion iterations must be refused before the derivation starts, or the
  // refusal would come only after hours.
  it.each<[string, Tamper, string]>([
    ["another person's key bundle", () => withBundle(eve.keyBundle), closed],
    ["another person's User Key", () => withBundle({ wrappedUserKey: eve.keyBundle.wrappedUserKey }), closed],
    ['a weaker key derivation', () => withKdf({ memoryKiB: 8, iterations: 1 }), closed],
    ['a key derivation that takes hours', () => withKdf({ iterations: 1e9 }), 'kdf parameters are above the maximum'],
    ['a text in place of the feed', () => 'Not found', 'The answer did not come from the vault server.'],
    ['a change without a record', (feed) => [...feed, null], 'The answer did not come from the vault server.'],
  ])('with %s', async (_what, tamper, refusal) => {
    await expect(unlockWith(tamper)).rejects.toThrow(refusal)
  })
})

// The recovery code opens the vault although the served parameters are weak. The new bundle
// mustn't inherit them: at 8 KiB and one iteration, guessing the new password would cost next to
// nothing.
it('derives the key of a new password at full strength after a recovery, whatever the server serves', async () => {
  const weak = { ...keyBundle, kdf: { memoryKiB: 8, iterations: 1, parallelism: 1 } }
  const recovered = await recoverVault(recoveryCode, 'a new password', weak, [vault.newest])
  expect(recovered.keyBundle.kdf).toEqual(keyBundle.kdf)
})

// Unlike the feeds above, the records handed over here don't include the newest vault, so the
// session must hold on to the key it already has.
it('goes on with the newest Vault Key when the server gives an unlocked device the one that Ben has', async () => {
  const session = await unlockVault(PASSWORD, keyBundle, [vault.newest])
  await session.takeVaultRecords([vault.old, { ...vault.old, revision: WRAPPED_ONE }])
  const typed = await session.createItem(vault.newest.id, 'typed', login('New', 'typed now'))
  const purpose = EnvelopePurpose.vaultWrappedItemKey
  await expect(unwrapKey(bensVaultKey, purpose, itemKeyContext(typed), typed.encryptedItemKey)).rejects.toThrow()
})

it('seals nothing for a vault whose newest key the server withholds, and goes on with everything else', async () => {
  const session = await unlockVault(PASSWORD, keyBundle, [vault.old], { adapter: 'js' })
  const other = await session.createVault('other')
  // This call makes the session refuse. It returns false because the session has only an older key
  // than the revision named here; without the call, as in `unlockWith`, an item would be sealed
  // under that older key.
  expect(session.expectVaultKey(vault.newest.id, vault.newest.revision)).toBe(false)
  const title = { type: 'login', title: 'New' }
  for (const seal of [
    () => session.createItem(vault.newest.id, 'typed', title),
    () => session.updateItem(bank.old, title),
    () => session.rotateItemKey(bank.old),
    () => session.rotateVaultKey(vault.old, [bank.old]),
  ]) {
    await expect(seal()).rejects.toThrow("The server withholds this vault's newest key")
  }
  // Reading and deleting still work, and so does the other vault: the refusal covers only new
  // seals in the vault whose key is missing.
  expect(await session.decryptItem(bank.old)).toMatchObject({ password: 'old' })
  expect(session.deleteItem(bank.old)).toMatchObject({ deleted: true })
  expect(await session.createItem(other.id, 'typed', title)).toMatchObject({ revision: 1 })

  // The genuine record ends the refusal without another unlock.
  await session.takeVaultRecords([vault.newest])
  expect(session.expectVaultKey(vault.newest.id, vault.newest.revision)).toBe(true)
  expect(await session.createItem(vault.newest.id, 'typed', title)).toMatchObject({ revision: 1 })
})
