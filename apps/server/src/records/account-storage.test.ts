/*
 * Checks how the stored bytes of an account are counted, and which writes are still accepted once
 * the bound is reached. Most tests write through a `CiphertextStore` limited to 1 MB and then set
 * `account_storage.bytes` by hand, so the count need not match what is really stored. Two values
 * matter: 1e6 is exactly the bound, with the whole reserve left, while 500e6 lies beyond 101e6,
 * where the reserve ends and new versions begin to replace old ones. The last two tests don't set
 * the count, but check how it comes about.
 */
import type { LiveItemRecord, SyncChange } from '@orvane-tavra/web-core/records'
import { beforeEach, describe, expect, it } from 'vitest'
import { createAccountStorageTable } from '../database/schema/account-storage-table.ts'
import { StorageLimitError } from '../lib/refusals.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { aMembership, anItemShare, aVaultKeyEnvelope, aVaultRotation } from '../store/test/a-share.ts'
import { aKeyBundle, anItem, aVault } from '../store/test/records.ts'
import { twoFriends } from '../store/test/two-friends.ts'

/**
 * `toThrow` compares the message, so this text has to stay the same as the refusal that
 * `createAccountStorage` builds for a `maxMegabytes` of 1.
 */
const full = new StorageLimitError(
  'Your account has used up the 1 MB that it can store on this server, so nothing more can be saved. Deleting items frees no room: ask whoever runs the server for more.',
)
const bytesOf = ({ db }: CiphertextStore, userId: string) =>
  db.prepare('SELECT bytes FROM account_storage WHERE user_id = ?').get(userId)?.bytes

/** Ada may store one megabyte, and has. */
function aFullAccount() {
  const store = new CiphertextStore(undefined, undefined, { maxMegabytes: 1 })
  store.putKeyBundle('ada', aKeyBundle())
  store.putVault('ada', 'ada-home', aVault())
  const item = anItem({ id: 'login' })
  // 992,000 characters: the item still fits below the bound, and is longer than one piece of the
  // feed (500,000), on which the test of the reading device relies.
  const ciphertext = 'c2Vh'.repeat(248_000)
  store.putItem('ada', 'login', { ...item, encryptedPayload: { ...item.encryptedPayload, ciphertext } })
  // Exactly the bound: `isFull` is already true, while `assertWithin` refuses only what goes above
  // it, so a single byte more is too much.
  store.db.exec('UPDATE account_storage SET bytes = 1e6')
  return store
}

it('refuses whatever would make a full account larger, also another version of an item', () => {
  const store = aFullAccount()
  const before = store.sync('ada')
  expect(() => store.putItem('ada', 'new', anItem({ id: 'new' }))).toThrow(full)
  expect(() => store.putItem('ada', 'login', anItem({ id: 'login', revision: 2 }), 1)).toThrow(full)
  expect(() => store.putVault('ada', 'ada-work', aVault({ id: 'ada-work' }))).toThrow(full)
  // A record is stored and counted before `assertWithin` refuses it, so an unchanged feed shows
  // that the transaction was rolled back.
  expect(store.sync('ada')).toEqual(before)
  // The count belongs to one account: Bob can save while Ada can't.
  store.putVault('bob', 'bob-home', aVault({ id: 'bob-home', userId: 'bob' }))
})

describe.each([
  ['full', 1e6],
  ['fuller than full, by what a thief or an earlier release has stored', 500e6],
])('the owner of an account that is %s', (_about, bytes) => {
  let store: CiphertextStore
  const stored = () => Number(bytesOf(store, 'ada'))
  const tombstone = { kind: 'item', id: 'login', vaultId: 'ada-home', userId: 'ada', deleted: true } as const

  beforeEach(() => {
    store = aFullAccount()
    // The shares have to exist before the count is raised, since sharing with somebody new is
    // refused once the reserve is used up.
    store.commitVaultShare('ada', 'ada-home', aMembership('ben'), aVaultKeyEnvelope('ben'))
    store.commitVaultShare('ada', 'ada-home', aMembership('cleo'), aVaultKeyEnvelope('cleo'))
    store.putItemShare('ada', 'login', 'cleo', anItemShare('cleo'))
    store.db.prepare('UPDATE account_storage SET bytes = ?').run(bytes)
  })

  it('can change the password, give vaults new keys, take access back and delete', () => {
    store.putKeyBundle('ada', aKeyBundle({ revision: 2 }), 1)
    store.commitVaultRotation('ada', 'ada-home', aVaultRotation(store, 'ben'))
    // The rotation has already brought the vault, its item and Cleo's shares to revision 2, so
    // each write after it brings revision 3 and names 2 as the one it replaces.
    const revoked = { revision: 3, generation: 2, status: 'revoked' } as const
    store.putVaultMembership('ada', 'ada-home', 'cleo', aMembership('cleo', revoked), 2)
    store.putItemShare('ada', 'login', 'cleo', anItemShare('cleo', revoked), 2)
    store.putItem('ada', 'login', { ...tombstone, revision: 3 }, 2)
    store.putVault('ada', 'ada-home', aVault({ revision: 3, deleted: true }), 2)
    // At 1e6 the feed still holds every version, at 500e6 only the last of each record. The map
    // keeps the last entry for a type, so both cases compare equal. The type is enough as a key
    // because Ada has one record of each.
    const newest = new Map(store.sync('ada').changes.map(({ entityType, revision }) => [entityType, revision]))
    expect(Object.fromEntries(newest)).toEqual({ userKeyBundle: 2, item: 3, vault: 3 })
  })

  it('can save nothing under the name of a deletion', () => {
    const { encryptedPayload } = anItem()
    // Says that it is deleted but still carries a payload, so it must not get the exception made
    // for deletions.
    const disguised = { ...tombstone, encryptedPayload, revision: 2 }
    expect(() => store.putItem('ada', 'login', disguised, 1)).toThrow(full)
    expect(stored()).toBe(bytes)
  })
})

it('an account whose reserve is used up grows no more, however often its keys change', () => {
  const store = aFullAccount()
  store.commitVaultShare('ada', 'ada-home', aMembership('ben'), aVaultKeyEnvelope('ben'))
  store.db.exec('UPDATE account_storage SET bytes = 500e6')
  // Ten rounds, revisions 2 to 11. Each new version takes the place of the last one, so the count
  // can only grow by digits, as when revision 9 becomes 10. That is why less than 100 bytes are
  // allowed below, and why the feed still has three rows: key bundle, vault and item.
  for (let revision = 2; revision < 12; revision++) {
    store.putKeyBundle('ada', aKeyBundle({ revision }), revision - 1)
    store.commitVaultRotation('ada', 'ada-home', aVaultRotation(store, 'nobody'))
  }
  expect(bytesOf(store, 'ada')).toBeLessThan(500e6 + 100)
  expect(store.sync('ada').changes).toHaveLength(3)
  expect(store.getVaultShare('ben', 'ada-home').envelope.generation).toBe(11)

  const plan = aVaultRotation(store, 'nobody')
  const [item] = plan.items as LiveItemRecord[]
  // 40 characters more, while one item may grow by 16 bytes (`MAX_GROWTH`) when the reserve is
  // used up.
  item!.encryptedPayload.ciphertext += 'c2Vh'.repeat(10)
  expect(() => store.commitVaultRotation('ada', 'ada-home', plan)).toThrow(full)
  // There is no item `new`, so this deletion would replace nothing and only add a row.
  const tombstone = { kind: 'item', id: 'new', vaultId: 'ada-home', userId: 'ada', revision: 1, deleted: true } as const
  expect(() => store.putItem('ada', 'new', tombstone)).toThrow(full)
  const share = () => store.putItemShare('ada', 'login', 'cleo', anItemShare('cleo'))
  expect(share).toThrow(full)
})

it('a device that reads a full account while its keys change gets the newest version of everything', () => {
  const store = aFullAccount()
  // Makes room for a second item, which the feed then holds behind the long first one.
  store.db.exec('UPDATE account_storage SET bytes = 0')
  store.putItem('ada', 'next', anItem({ id: 'next' }))
  store.db.exec('UPDATE account_storage SET bytes = 500e6')
  const reading = store.syncText('ada')
  // The first piece ends after `login`, which is longer than a piece, so `next` hasn't been read
  // when the keys change. The rotation then removes its first version from the feed. Because the
  // account is full, `readText` looks for the end of the feed anew before each piece, and so still
  // reaches the versions that took the place of the old ones.
  const pieces = [reading.next().value]
  store.putKeyBundle('ada', aKeyBundle({ revision: 2 }), 1)
  store.commitVaultRotation('ada', 'ada-home', aVaultRotation(store, 'nobody'))
  const { changes } = JSON.parse([...pieces, ...reading].join(''))
  const newest = changes.slice(-4).map(({ entityType, revision }: SyncChange) => [entityType, revision])
  expect(newest).toEqual([
    ['userKeyBundle', 2],
    ['vault', 2],
    ['item', 2],
    ['item', 2],
  ])
})

it('counts bytes, also of what replaces something else', () => {
  const store = twoFriends()
  const before = Number(bytesOf(store, 'ada'))
  // One character but three bytes in UTF-8, so counting characters would come out 2,000 too low
  // here.
  const createdAt = '€'.repeat(1000)
  for (const revision of [1, 2, 3]) {
    const place = { itemId: 'ada-login', revision, createdAt }
    // For revision 1, `revision - 1` is 0 and becomes null: there is no earlier share to replace.
    // After three writes only the last share may be counted.
    store.putItemShare('ada', 'ada-login', 'cleo', anItemShare('cleo', place), revision - 1 || null)
  }
  const stored = anItemShare('cleo', { itemId: 'ada-login', revision: 3, createdAt })
  expect(bytesOf(store, 'ada')).toBe(before + Buffer.byteLength(JSON.stringify(stored)))

  store.putItem('ada', '€', anItem({ id: '€' }))
  const item = Buffer.byteLength(JSON.stringify(anItem({ id: '€' })))
  expect(bytesOf(store, 'ada')).toBe(before + Buffer.byteLength(JSON.stringify(stored)) + item)
})

it('counts what is stored before it was counted', () => {
  const store = twoFriends()
  store.commitVaultShare('ada', 'ada-home', aMembership('ben'), aVaultKeyEnvelope('ben'))
  store.putItemShare('ada', 'ada-login', 'ben', anItemShare('ben', { itemId: 'ada-login' }))
  const counted = bytesOf(store, 'ada')
  // Without the table the running count is gone, so `createAccountStorageTable` has to work it out
  // from the records that are there.
  store.db.exec('DROP TABLE account_storage')
  createAccountStorageTable(store.db)
  // The shares that these two friends begin with were never counted.
  const uncounted = 3 * '{}'.length
  expect(bytesOf(store, 'ada')).toBe(Number(counted) + uncounted)
})
