import { beforeEach, describe, expect, it } from 'vitest'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { anItem, aVault } from '../store/test/records.ts'

let store: CiphertextStore

beforeEach(() => {
  store = new CiphertextStore()
  store.putVault('ada', 'ada-home', aVault())
  store.putVault('bob', 'bob-home', aVault({ id: 'bob-home', userId: 'bob' }))
})

const putItem = (id: string) => store.putItem('ada', id, anItem({ id })).syncSeq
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
      [1, 'ada-home', 1],
      [first, 'login', 1],
      [second, 'login', 2],
    ])
    expect(cursor).toBe(second)
    expect(store.sync('bob').changes.map((change) => change.revision)).toEqual([1, 2])
  })

  it('returns only changes after the cursor, and the same cursor when there are none', () => {
    const { cursor } = store.sync('ada')
    expect(store.sync('ada', cursor)).toEqual({ cursor, changes: [] })
    expect(store.sync('ada', 1000)).toEqual({ cursor: 1000, changes: [] })
    expect(store.sync('nobody')).toEqual({ cursor: 0, changes: [] })
    expect(store.sync('ada', cursor).cursor).toBeLessThan(putItem('login'))
    expect(store.sync('ada', cursor).changes).toHaveLength(1)
  })

  it('never uses a sequence number again, even after the newest rows are deleted', () => {
    const last = putItem('login')
    deleteDataOf('ada')
    expect(store.putVault('ada', 'ada-home', aVault()).syncSeq).toBeGreaterThan(last)
    expect(store.sync('ada', last).changes).toHaveLength(1)
  })
})

describe('the feed as text', () => {
  const allOf = (pieces: Iterable<string>) => JSON.parse([...pieces].join(''))

  beforeEach(() => {
    const ciphertext = 'c2Vh'.repeat(20_000)
    for (let n = 1; n <= 20; n++) {
      const item = anItem({ id: `item-${n}` })
      store.putItem('ada', item.id, { ...item, encryptedPayload: { ...item.encryptedPayload, ciphertext } })
    }
  })

  it('comes in pieces that together are the whole feed', () => {
    const pieces = [...store.syncText('ada', 1)]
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
    const start = pieces.next().value
    const late = putItem('late')
    expect(allOf([String(start), ...pieces])).toEqual(before)
    expect(store.sync('ada', before.cursor).changes.map((change) => change.seq)).toEqual([late])
  })

  it('fails when the account is deleted meanwhile, even if it stores something new', () => {
    const pieces = store.syncText('ada')
    pieces.next()
    deleteDataOf('ada')
    store.putVault('ada', 'ada-home', aVault())
    expect(() => pieces.next()).toThrow('deleted while it was read')
  })
})
