import { expect, it } from 'vitest'
import { createAccountStorageTable } from '../database/schema/account-storage-table.ts'
import { StorageLimitError } from '../lib/refusals.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { aMembership, anItemShare, aVaultKeyEnvelope, aVaultRotation } from '../store/test/a-share.ts'
import { aKeyBundle, anItem, aVault } from '../store/test/records.ts'
import { twoFriends } from '../store/test/two-friends.ts'

const full = new StorageLimitError(
  'Your account has used up the 1 MB that it can store on this server, so nothing more can be saved. Ask whoever runs the server for more.',
)
const bytesOf = ({ db }: CiphertextStore, userId: string) =>
  db.prepare('SELECT bytes FROM account_storage WHERE user_id = ?').get(userId)?.bytes

/** Ada may store one megabyte, and has. */
function aFullAccount() {
  const store = new CiphertextStore(undefined, undefined, { maxMegabytes: 1 })
  store.putKeyBundle('ada', aKeyBundle())
  store.putVault('ada', 'ada-home', aVault())
  const item = anItem({ id: 'login' })
  const ciphertext = 'c2Vh'.repeat(250_000)
  store.putItem('ada', 'login', { ...item, encryptedPayload: { ...item.encryptedPayload, ciphertext } })
  return store
}

it('refuses whatever would make a full account larger, also another version of an item', () => {
  const store = aFullAccount()
  const before = store.sync('ada')
  expect(() => store.putItem('ada', 'new', anItem({ id: 'new' }))).toThrow(full)
  expect(() => store.putItem('ada', 'login', anItem({ id: 'login', revision: 2 }), 1)).toThrow(full)
  expect(() => store.putVault('ada', 'ada-work', aVault({ id: 'ada-work' }))).toThrow(full)
  expect(store.sync('ada')).toEqual(before)
  store.putVault('bob', 'bob-home', aVault({ id: 'bob-home', userId: 'bob' }))
})

it('lets the owner of a full account change keys, take access back and delete, but not for ever', () => {
  const store = aFullAccount()
  store.commitVaultShare('ada', 'ada-home', aMembership('ben'), aVaultKeyEnvelope('ben'))
  store.commitVaultRotation('ada', 'ada-home', aVaultRotation(store, 'ben'))
  const place = { kind: 'item', id: 'login', vaultId: 'ada-home', userId: 'ada', deleted: true } as const
  store.putItem('ada', 'login', { ...place, revision: 3 }, 2)
  store.db.exec('UPDATE account_storage SET bytes = 101e6')
  expect(() => store.putKeyBundle('ada', aKeyBundle({ revision: 2 }), 1)).toThrow(full)
})

it('counts bytes, also of what replaces something else', () => {
  const store = twoFriends()
  const before = Number(bytesOf(store, 'ada'))
  const createdAt = '€'.repeat(1000)
  for (const revision of [1, 2, 3]) {
    const place = { itemId: 'ada-login', revision, createdAt }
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
  store.db.exec('DROP TABLE account_storage')
  createAccountStorageTable(store.db)
  // The shares that these two friends begin with were never counted.
  const uncounted = 3 * '{}'.length
  expect(bytesOf(store, 'ada')).toBe(Number(counted) + uncounted)
})
