/*
 * Restores items through a small store in memory and reads back what was saved. The store takes
 * three records and then fails, which serves the test of an interrupted restore and limits how
 * much the others may save. Each test begins with a new owner and an empty store.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { aVault, type TestVault } from '../../test/a-vault.ts'
import type { ItemRecord } from '../records/index.ts'
import { decryptItemRecords } from '../vault/index.ts'
import { restoreBackupItems } from './index.ts'

let owner: TestVault
let stored: ItemRecord[]
const api = {
  async putItem(record: ItemRecord, ifRevision: number | null = null) {
    if (stored.length === 3) throw new Error('storage is full')
    // A restored item must be written as a new one, never over a known revision. If this fails,
    // `putItem` rejects and the restore with it.
    expect(ifRevision).toBeNull()
    stored.push(record)
    return { record, syncSeq: stored.length }
  },
}
beforeEach(async () => {
  owner = await aVault()
  stored = []
})

it('adds the items unchanged to the own vault, and makes new items each time', async () => {
  // The entry that is null is left out, while the one without a type is kept. The first call saves
  // two records and the later one a third, just within the store's limit.
  const items = [{ type: 'login', createdAt: '2020' }, null as never, { title: 'no type' }]
  const records = await restoreBackupItems({ api, session: owner.session, items })
  expect(records).toEqual(stored)
  expect(records).toMatchObject([
    { vaultId: owner.vault.id, revision: 1 },
    { vaultId: owner.vault.id, revision: 1 },
  ])
  const payloads = (await decryptItemRecords(owner.session, records)).map(({ payload }) => payload)
  expect(payloads).toEqual([items[0], items[2]])

  await restoreBackupItems({ api, session: owner.session, items: items.slice(0, 1) })
  expect(new Set(stored.map(({ id }) => id)).size).toBe(3)
})

it('ends the conflict marks of the day of the backup, since the items that they name have changed since', async () => {
  const items = [{ title: 'Bank (conflict copy)', conflictOf: 'bank', conflictAt: '2020', password: 'old' }]
  const records = await restoreBackupItems({ api, session: owner.session, items })
  const [restored] = await decryptItemRecords(owner.session, records)
  // Both marks are gone, but the title keeps its words about the copy, since it is the person's
  // own text.
  expect(restored!.payload).toEqual({ title: 'Bank (conflict copy)', password: 'old' })
})

it('uses another vault and other ids when the caller names them', async () => {
  const { id: vaultId } = await owner.session.createVault('work')
  await restoreBackupItems({ api, session: owner.session, items: [{}], vaultId, newId: () => 'an id' })
  expect(stored).toMatchObject([{ id: 'an id', vaultId }])
})

it('stops at the first failure, and has reported every item that was saved', async () => {
  const onSaved = vi.fn()
  const restoring = restoreBackupItems({ api, session: owner.session, items: Array(5).fill({}), onSaved })
  await expect(restoring).rejects.toThrow('storage is full')
  // Three of the five items were saved before the fourth failed, and each was reported once, in
  // the order of saving.
  expect(onSaved.mock.calls).toEqual(stored.map((record) => [record]))
  expect(stored).toHaveLength(3)
})

it('never falls back on a vault of somebody else', async () => {
  const { session } = owner
  // Without the owner's key, the session's one usable vault here is a shared one. The restore must
  // fail and save nothing, or private items would end up with other people.
  session.removeVaultKey(owner.vault.id)
  await session.addVaultKey('personal', new Uint8Array(32), { shared: true })
  await expect(restoreBackupItems({ api, session, items: [{}] })).rejects.toThrow('vault key unavailable')
  expect(stored).toEqual([])
})
