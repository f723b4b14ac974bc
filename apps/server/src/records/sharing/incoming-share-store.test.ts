/*
 * Checks what a recipient gets to see of other people's shares, through a `CiphertextStore` that
 * is made anew for each test. Shares are mostly written with the store's own methods; where
 * hundreds of rows or a missing vault are needed, SQL goes straight to the tables. The cases cover
 * lists and their limits, shares that were taken back or lack a record, and a vault that changes
 * while it is read.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, describe, expect, it } from 'vitest'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { aMembership, anItemShare, aVaultKeyEnvelope } from '../../store/test/a-share.ts'
import { anItem, aVault } from '../../store/test/records.ts'

let store: CiphertextStore

/** Ada shares two vaults with Ben, and an item of each. */
beforeEach(() => {
  store = new CiphertextStore()
  for (const [vaultId, itemId] of [
    ['work', 'wiki'],
    ['home', 'bank'],
  ] as const) {
    store.putVault('ada', vaultId, aVault({ id: vaultId }))
    store.putItem('ada', itemId, anItem({ id: itemId, vaultId }))
    store.commitVaultShare('ada', vaultId, aMembership('ben', { vaultId }), aVaultKeyEnvelope('ben', { vaultId }))
    store.putItemShare('ada', itemId, 'ben', anItemShare('ben', { itemId, vaultId }))
  }
})

const sharedVaults = () => store.listIncomingVaultShares('ben').map(({ membership }) => membership.vaultId)
const sharedItems = () => store.listIncomingItemShares('ben').map(({ itemId }) => itemId)

it('shows people what was shared with them, and nobody else', () => {
  // The shares of one owner are sorted by id, so `home` comes first although `work` was shared
  // first.
  expect(sharedVaults()).toEqual(['home', 'work'])
  expect(sharedItems()).toEqual(['bank', 'wiki'])
  expect(store.listIncomingVaultShares('ada')).toEqual([])
  expect(store.listIncomingItemShares('ada')).toEqual([])
  // Ada owns the vault but has no membership in it, and this lookup goes by memberships.
  expect(() => store.getVaultShare('ada', 'home')).toThrow(new AccessDeniedError())
})

it('leaves out what was taken back', () => {
  // Taking back keeps the row and changes its status, as revision 2 over the stored 1. The queries
  // ask for active rows.
  const revoked = aMembership('ben', { vaultId: 'home', revision: 2, status: 'revoked' })
  store.putVaultMembership('ada', 'home', 'ben', revoked, 1)
  store.putItemShare('ada', 'bank', 'ben', anItemShare('ben', { itemId: 'bank', revision: 2, status: 'revoked' }), 1)
  expect(sharedVaults()).toEqual(['work'])
  expect(sharedItems()).toEqual(['wiki'])
  expect(() => store.getVaultShare('ben', 'home')).toThrow(new AccessDeniedError())
})

describe('when strangers share far more than a person can look through', () => {
  const counts = () => {
    // The groups keep the order in which their owners first appear, so the counts also show the
    // order of the list.
    const owners = Object.groupBy(store.listIncomingItemShares('ben'), ({ ownerUserId }) => ownerUserId)
    return Object.entries(owners).map(([owner, shares]) => [owner, shares!.length])
  }

  beforeEach(() => {
    immediate(store.db, () => {
      for (const ownerUserId of ['mallory', 'trudy']) {
        const insert = query(store.db, "INSERT INTO item_shares VALUES (?, 'ben', ?, 1, 1, 'active', ?, '')")
        for (let n = 0; n < 1000; n++) {
          const itemId = `${ownerUserId}-${n}`
          insert.run(itemId, ownerUserId, JSON.stringify(anItemShare('ben', { itemId, ownerUserId })))
        }
      }
    })
  })

  it('the list has everything of those who share little, and a part of the others', () => {
    // 2 + 999 + 999 make 2000: ada's two are shown in full, and the other owners get equal parts
    // of the rest.
    expect(counts()).toEqual([
      ['ada', 2],
      ['mallory', 999],
      ['trudy', 999],
    ])
  })

  it('it begins with everything of those with whom the person shares something too', () => {
    store.putVault('ben', 'ben-home', aVault({ id: 'ben-home', userId: 'ben' }))
    const place = { vaultId: 'ben-home', ownerUserId: 'ben' }
    store.commitVaultShare('ben', 'ben-home', aMembership('trudy', place), aVaultKeyEnvelope('trudy', place))
    // The sum is 2002 now: trudy's 1000 take nothing away from the others, and mallory gets 1000
    // instead of 999.
    expect(counts()).toEqual([
      ['trudy', 1000],
      ['ada', 2],
      ['mallory', 1000],
    ])
  })
})

it('keeps showing what somebody has long shared when hundreds of strangers offer one vault each', () => {
  const offer = (ownerUserId: string) => {
    const place = { vaultId: `${ownerUserId}-home`, ownerUserId }
    store.putVault(ownerUserId, place.vaultId, aVault({ id: place.vaultId, userId: ownerUserId }))
    store.commitVaultShare(ownerUserId, place.vaultId, aMembership('ben', place), aVaultKeyEnvelope('ben', place))
  }
  immediate(store.db, () => {
    // These rows have no envelopes, so they can't appear in the list themselves.
    const insert = query(store.db, "INSERT INTO vault_memberships VALUES (?, 'ben', ?, 1, 1, 'active', '{}', '')")
    for (let n = 0; n < 400; n++) insert.run(`vault-${n}`, `stranger-${n}`)
  })
  // This offer has its envelope, and still isn't expected in the list below.
  offer('late')
  // Writing ada's shares again after the strangers' must not cost her the place she had before.
  for (const vaultId of ['home', 'work']) {
    const place = { vaultId, revision: 2, generation: 2 }
    store.commitVaultShare('ada', vaultId, aMembership('ben', place), aVaultKeyEnvelope('ben', place), 1)
  }
  expect(sharedVaults()).toEqual(['home', 'work'])
  // A restored backup is such a copy.
  const path = join(mkdtempSync(join(tmpdir(), 'shares-')), 'copy.sqlite')
  // `VACUUM` may give new rowids to tables without an integer primary key, so an order that rests
  // on them could differ in the copy.
  query(store.db, 'VACUUM INTO ?').run(path)
  store = new CiphertextStore(path)
  expect(sharedVaults()).toEqual(['home', 'work'])
  store.close()
  rmSync(dirname(path), { recursive: true })
})

it('leaves a vault without its envelope out of the list, and says why when somebody asks for that vault', () => {
  // The membership moves to generation 2 without an envelope of that generation, so the join on
  // the generation finds none.
  const moved = aMembership('ben', { vaultId: 'home', revision: 2, generation: 2 })
  store.putVaultMembership('ada', 'home', 'ben', moved, 1)
  expect(sharedVaults()).toEqual(['work'])
  expect(() => store.getSharedVaultSnapshot('ben', 'home')).toThrow(new AccessDeniedError('share envelope unavailable'))
})

it('refuses what no longer exists', () => {
  // The membership and the item share stay, so both calls get past the check of access and fail
  // only when they look for the record.
  store.db.exec("DELETE FROM vaults WHERE id = 'home'; DELETE FROM vault_items WHERE id = 'wiki'")
  expect(() => store.getSharedVaultSnapshot('ben', 'home')).toThrow(new AccessDeniedError('vault unavailable'))
  expect(() => store.getSharedItem('ben', 'wiki')).toThrow(new AccessDeniedError('item unavailable'))
})

it('reads a large vault in pieces, and breaks off when it gets new keys meanwhile or is taken back', () => {
  const { encryptedPayload } = anItem()
  // This makes 400,000 characters for each of three items. The reader looks at the length before
  // it adds an item, so a piece can exceed the limit by one item.
  const large = { ...encryptedPayload, ciphertext: 'c2VhbGVk'.repeat(50_000) }
  for (const id of ['a', 'b', 'c']) {
    store.putItem('ada', id, anItem({ id, vaultId: 'home', encryptedPayload: large }))
  }
  const pieces = [...store.sharedVaultText('ben', 'home')]
  expect(pieces.length).toBeGreaterThan(1)
  const { vault, items } = JSON.parse(pieces.join(''))
  expect(vault).toEqual(aVault({ id: 'home' }))
  expect(items.map(({ id }: { id: string }) => id)).toEqual(['a', 'b', 'bank', 'c'])

  const [first, second] = [store.sharedVaultText('ben', 'home'), store.sharedVaultText('ben', 'home')]
  // A generator runs nothing before its first `next`. This takes both past the first check, to
  // where they hold the vault's old text.
  for (const reading of [first, second]) reading.next()
  store.putVault('ada', 'home', aVault({ id: 'home', revision: 2 }), 1)
  expect(() => first.next()).toThrow('the vault got new keys while it was read')
  const revoked = aMembership('ben', { vaultId: 'home', revision: 2, status: 'revoked' })
  store.putVaultMembership('ada', 'home', 'ben', revoked, 1)
  // The vault has changed for this reader too, but access is checked again before the vault is
  // compared, so the refusal wins.
  expect(() => second.next()).toThrow(new AccessDeniedError())
})
