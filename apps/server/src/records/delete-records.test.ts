/*
 * Checks the time between the deletion of an account's data and the moment when its last row is
 * gone. `deleteTavraData` leaves rows behind when there are many, and `deleteNextRecords` removes
 * them in further transactions. Until then everything has to look deleted to its owner and to
 * those it was shared with, while the old ids stay taken. The owner may already store new records,
 * which the remaining steps must leave alone.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { AccessDeniedError, NotFoundError } from '../lib/refusals.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import { aMembership, anItemShare, aVaultKeyEnvelope } from '../store/test/a-share.ts'
import { aKeyBundle, anItem, aVault } from '../store/test/records.ts'
import { rowsNaming, twoFriends } from '../store/test/two-friends.ts'
import { deleteNextRecords } from './delete-records.ts'
import { vaultOfTarget } from './targets.ts'

let store: CiphertextStore

/** Ada has more than one transaction deletes. */
beforeEach(() => {
  store = twoFriends()
  const { encryptedPayload } = anItem()
  // 800,000 characters for each of 16 items, 12.8 million in all.
  const long = { ...encryptedPayload, ciphertext: 'c2VhbGVk'.repeat(100_000) }
  for (let n = 1; n <= 16; n++) {
    const place = { id: `ada-${n}`, vaultId: 'ada-home', userId: 'ada' }
    store.putItem('ada', place.id, anItem({ ...place, encryptedPayload: long }))
    store.putItemShare('ada', place.id, 'bob', anItemShare('bob', { itemId: place.id }))
  }
  store.deleteTavraData('ada', { operationId: 'op-1', deletedAt: 1000 })
})

function deleteTheRest() {
  // Returns something truthy as long as it should be called again. Between two calls no
  // transaction may be open, so that other work can run there.
  while (deleteNextRecords(store.db)) expect(store.db.isTransaction).toBe(false)
}

describe('while a large vault is being deleted', () => {
  it('nobody gets anything of it', () => {
    // The rows are still there. Without this, the refusals below would also pass if everything had
    // been deleted at once.
    expect(rowsNaming(store, 'ada-16')).toMatchObject({ vault_items: 1, item_shares: 1 })

    expect(store.getKeyBundle('ada')).toBeNull()
    // Reading begins after `deletedUpTo`, so rows that are left over don't appear, and the cursor
    // stays at the 0 that was asked for.
    expect(store.sync('ada')).toEqual({ cursor: 0, changes: [] })
    expect(vaultOfTarget(store.db, 'ada', 'item', 'ada-16')).toBeNull()
    expect(store.listIncomingVaultShares('bob')).toEqual([])
    expect(store.listIncomingItemShares('bob')).toEqual([])
    expect(() => store.getSharedVaultSnapshot('bob', 'ada-home')).toThrow(AccessDeniedError)
    expect(() => store.getSharedItem('bob', 'ada-16')).toThrow(AccessDeniedError)
    expect(() => store.listItemShares('ada', 'ada-16')).toThrow(AccessDeniedError)
  })

  it('its ids are not given to another vault, which would get its items and members', () => {
    // The former owner is refused like a stranger, but both can use a new id at once.
    for (const userId of ['ada', 'eve']) {
      expect(() => store.putVault(userId, 'ada-home', aVault({ userId }))).toThrow(NotFoundError)
      store.putVault(userId, `${userId}-new`, aVault({ id: `${userId}-new`, userId }))
    }
    expect(() => store.putItem('eve', 'ada-16', anItem({ vaultId: 'eve-new', userId: 'eve' }))).toThrow(NotFoundError)
    deleteTheRest()
    // Once the last rows are gone, the id is free, also for somebody else.
    store.putVault('eve', 'ada-home', aVault({ userId: 'eve' }))
  })

  it('its owner can begin a new one, which stays', () => {
    store.putKeyBundle('ada', aKeyBundle())
    const place = { vaultId: 'ada-new', ownerUserId: 'ada' }
    store.putVault('ada', 'ada-new', aVault({ id: 'ada-new' }))
    store.putItem('ada', 'new-login', anItem({ id: 'new-login', vaultId: 'ada-new' }))
    store.commitVaultShare('ada', 'ada-new', aMembership('bob', place), aVaultKeyEnvelope('bob', place))
    store.putItemShare('ada', 'new-login', 'bob', anItemShare('bob', { itemId: 'new-login', vaultId: 'ada-new' }))
    const { changes } = store.sync('ada')
    // Only the new records, although old ones of the same account may still be in the tables.
    expect(changes.map(({ entityId }) => entityId)).toEqual(['ada', 'ada-new', 'new-login'])

    deleteTheRest()
    // The remaining steps have to tell old from new within one account: deleting by user id alone
    // would take these records and their shares too.
    expect(store.sync('ada').changes).toEqual(changes)
    expect(store.getSharedVaultSnapshot('bob', 'ada-new').items).toHaveLength(1)
    expect(store.listIncomingItemShares('bob')).toHaveLength(1)
  })
})

it('deletes everything in the end, in steps that a restarted server goes on with', () => {
  let steps = 0
  // Each step gets only the database, so what is left to do must be found there and not in the
  // memory of a running server.
  while (deleteNextRecords(store.db)) steps++
  expect(steps).toBeGreaterThan(3)
  expect(rowsNaming(store, 'ada-')).toEqual({})
  // Bob's own vault is untouched, though Ada had shared items with him.
  expect(rowsNaming(store, 'bob-home')).toMatchObject({ vaults: 1, vault_items: 1 })
})

it('breaks off a device that reads the vault when it is deleted', () => {
  const { encryptedPayload } = anItem()
  const long = { ...encryptedPayload, ciphertext: 'c2VhbGVk'.repeat(100_000) }
  for (let n = 1; n <= 16; n++) {
    const place = { id: `bob-${n}`, vaultId: 'bob-home', userId: 'bob' }
    store.putItem('bob', place.id, anItem({ ...place, encryptedPayload: long }))
  }
  const pieces = store.syncText('bob')
  // Each item is longer than a piece, so most of the vault is still unread here.
  pieces.next()
  store.deleteTavraData('bob', { operationId: 'op-2', deletedAt: 1000 })
  // Old rows may still be in the table after the first step, so finding some is no proof that the
  // feed is whole. The reader compares its position with `deletedUpTo` before every piece and
  // fails.
  expect(() => pieces.next()).toThrow('deleted while it was read')
})
