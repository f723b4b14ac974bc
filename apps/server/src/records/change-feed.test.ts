/*
 * Checks what an account reads from its change feed, first parsed with `sync` and then as the
 * pieces of text from `syncText`. Each test begins with one vault for Ada and one for Bob, so that
 * the feed always has rows of somebody else between or after Ada's. Sequence numbers are times and
 * not a plain count, so the tests compare them with the `syncSeq` that a write returned. In the
 * second half a reader is stopped after its first piece, other writes or a deletion follow, and
 * then the reading goes on.
 */
import type { ItemTombstone, SyncChange } from '@orvane-tavra/web-core/records'
import { beforeEach, describe, expect, it } from 'vitest'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { aKeyBundle, anItem, aVault } from '../store/test/records.ts'

let store: CiphertextStore
/**
 * The number of Ada's first change. As a cursor it leaves her vault out, so that only items
 * follow.
 */
let vaultSeq: number

beforeEach(() => {
  store = new CiphertextStore()
  vaultSeq = store.putVault('ada', 'ada-home', aVault()).syncSeq
  store.putVault('bob', 'bob-home', aVault({ id: 'bob-home', userId: 'bob' }))
})

const putItem = (id: string) => store.putItem('ada', id, anItem({ id })).syncSeq
const aTombstone = (id: string, revision: number): ItemTombstone => ({
  kind: 'item',
  id,
  vaultId: 'ada-home',
  userId: 'ada',
  revision,
  deleted: true,
})
/**
 * Removes the rows directly, while SQLite's own record of the highest number in `sync_changes`
 * stays.
 */
const deleteDataOf = (userId: string) => {
  for (const table of ['sync_changes', 'vault_items', 'vaults']) {
    store.db.prepare(`DELETE FROM ${table} WHERE user_id = ?`).run(userId)
  }
}

describe('the change feed', () => {
  it('holds every version of the records, and shows each account only its own', () => {
    const first = putItem('login')
    store.putVault('bob', 'bob-home', aVault({ id: 'bob-home', userId: 'bob', revision: 2 }), 1)
    const second = store.putItem('ada', 'login', anItem({ revision: 2 }), 1).syncSeq

    const { cursor, changes } = store.sync('ada')
    expect(changes.map(({ seq, entityId, revision }) => [seq, entityId, revision])).toEqual([
      [vaultSeq, 'ada-home', 1],
      [first, 'login', 1],
      [second, 'login', 2],
    ])
    expect(cursor).toBe(second)
    expect(store.sync('bob').changes.map((change) => change.revision)).toEqual([1, 2])
  })

  it('returns only changes after the cursor, and the same cursor when there are none', () => {
    const { cursor } = store.sync('ada')
    expect(store.sync('ada', cursor)).toEqual({ cursor, changes: [] })
    // A cursor beyond the newest change comes back as it was. Were it lowered to the newest
    // number, the device would read changes again.
    expect(store.sync('ada', cursor + 1000)).toEqual({ cursor: cursor + 1000, changes: [] })
    expect(store.sync('nobody')).toEqual({ cursor: 0, changes: [] })
    // The feed is read before `putItem` runs, because the argument of `expect` is evaluated first.
    // So this compares the old cursor with the number of a later change.
    expect(store.sync('ada', cursor).cursor).toBeLessThan(putItem('login'))
    expect(store.sync('ada', cursor).changes).toHaveLength(1)
  })

  it('never uses a sequence number again, even after the newest rows are deleted', () => {
    const last = putItem('login')
    deleteDataOf('ada')
    // The highest number left in the table would now be lower than `last`. A number taken from
    // there could fall behind a cursor that a device still holds, and the device would never see
    // the change.
    expect(store.putVault('ada', 'ada-home', aVault()).syncSeq).toBeGreaterThan(last)
    expect(store.sync('ada', last).changes).toHaveLength(1)
  })
})

describe('the feed as text', () => {
  const allOf = (pieces: Iterable<string>) => JSON.parse([...pieces].join(''))

  beforeEach(() => {
    // 80,000 characters for each of 20 items, 1.6 million in all. A piece ends with the row that
    // brings it to 500,000, so it exceeds that by one item at most and stays below 700,000, and at
    // least three pieces are needed.
    const ciphertext = 'c2Vh'.repeat(20_000)
    for (let n = 1; n <= 20; n++) {
      const item = anItem({ id: `item-${n}` })
      store.putItem('ada', item.id, { ...item, encryptedPayload: { ...item.encryptedPayload, ciphertext } })
    }
  })

  it('comes in pieces that together are the whole feed', () => {
    const pieces = [...store.syncText('ada', vaultSeq)]
    expect(pieces.length).toBeGreaterThan(2)
    expect(Math.max(...pieces.map((piece) => piece.length))).toBeLessThan(700_000)
    const stored = store.db.prepare("SELECT seq, record_json FROM sync_changes WHERE entity_type = 'item'").all()
    expect(allOf(pieces)).toEqual({
      cursor: stored.at(-1)?.seq,
      changes: stored.map(({ seq, record_json }, index) => ({
        seq,
        entityType: 'item',
        entityId: `item-${index + 1}`,
        revision: 1,
        record: JSON.parse(String(record_json)),
      })),
    })
  })

  it('leaves what is written meanwhile for the next call', () => {
    const before = store.sync('ada')
    const pieces = store.syncText('ada')
    // Nothing in a generator runs before the first `next()`. Only this call fixes the cursor, so
    // `late` has to be saved after it.
    const start = pieces.next().value
    const late = putItem('late')
    expect(allOf([String(start), ...pieces])).toEqual(before)
    expect(store.sync('ada', before.cursor).changes.map((change) => change.seq)).toEqual([late])
  })

  it('can leave out the earlier versions of items, but never those of keys', () => {
    store.putKeyBundle('ada', aKeyBundle())
    store.putItem('ada', 'item-1', anItem({ id: 'item-1', revision: 2 }), 1)
    store.putVault('ada', 'ada-home', aVault({ revision: 2 }), 1)
    store.putKeyBundle('ada', aKeyBundle({ revision: 2 }), 1)
    store.putItem('ada', 'item-2', aTombstone('item-2', 2), 1)
    store.putItem('ada', 'item-1', anItem({ id: 'item-1', revision: 3 }), 2)

    const { cursor, changes } = store.sync('ada')
    const isEarlier = ({ entityId, revision }: SyncChange) =>
      (entityId === 'item-1' && revision < 3) || (entityId === 'item-2' && revision < 2)
    const newest = changes.filter((change) => !isEarlier(change))
    // Three rows are left out: revisions 1 and 2 of `item-1`, and revision 1 of `item-2`. The
    // tombstone stays, since it is the newest version, and so do both versions of the vault and of
    // the key bundle.
    expect(newest).toHaveLength(changes.length - 3)
    expect(allOf(store.syncText('ada', 0, { newestItems: true }))).toEqual({ cursor, changes: newest })
    // Numbers can lie far apart, so `cursor - 3` doesn't mean three rows. The same filter on
    // `newest` tells which are expected.
    const later = newest.filter(({ seq }) => seq > cursor - 3)
    expect(allOf(store.syncText('ada', cursor - 3, { newestItems: true }))).toEqual({ cursor, changes: later })
    expect(allOf(store.syncText('ada', cursor, { newestItems: true }))).toEqual({ cursor, changes: [] })
  })

  it('never lacks an item whose earlier version is left out because it is saved meanwhile', () => {
    const pieces = store.syncText('ada', 0, { newestItems: true })
    const start = pieces.next().value
    // `item-1` was in the first piece, `item-20` wasn't. Its first version is no longer the
    // newest, so the reader skips it and must go beyond the cursor to find the second.
    for (const id of ['item-1', 'item-20']) store.putItem('ada', id, anItem({ id, revision: 2 }), 1)
    const { changes } = allOf([String(start), ...pieces])
    const newest = new Map(changes.map(({ entityId, revision }: SyncChange) => [entityId, revision]))
    // Twenty items and the vault.
    expect(newest.size).toBe(21)
    expect([newest.get('item-1'), newest.get('item-20')]).toEqual([2, 2])
  })

  it('fails when the account is deleted meanwhile, even if it stores something new', () => {
    const pieces = store.syncText('ada')
    pieces.next()
    deleteDataOf('ada')
    // The new vault's number lies beyond the end that the reader fixed at its start. Before that
    // end it finds no more rows, and that must be an error: otherwise the pieces would look like a
    // complete feed.
    store.putVault('ada', 'ada-home', aVault())
    expect(() => pieces.next()).toThrow('deleted while it was read')
  })
})
