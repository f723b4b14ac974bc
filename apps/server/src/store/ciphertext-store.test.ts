/*
 * Tests the store through its public writes and reads them back through the change feed, since an
 * accepted write adds exactly one change and a refused one adds none. Most tests use two accounts,
 * ada and bob, to show that neither can reach the other's records. The last group opens real
 * files, which it needs for closing, reopening and two connections at once.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { isBusy } from '../database/sqlite-errors.ts'
import { immediate } from '../database/transaction.ts'
import { NotFoundError, RevisionConflictError } from '../lib/refusals.ts'
import { CiphertextStore } from './ciphertext-store.ts'
import { aKeyBundle, anItem, aVault } from './test/records.ts'

let store: CiphertextStore

beforeEach(() => {
  store = new CiphertextStore()
  store.putVault('ada', 'ada-home', aVault())
  store.putItem('ada', 'login', anItem())
  // The item now stands at revision 2, so the only change accepted next is revision 3 made from 2.
  // The cases below are built around that.
  store.putItem('ada', 'login', anItem({ revision: 2 }), 1)
  store.putVault('bob', 'bob-home', aVault({ id: 'bob-home', userId: 'bob' }))
})

const conflict = (currentRevision: number) => new RevisionConflictError(currentRevision)
const notFound = new NotFoundError()

/** Runs a write that must be refused, and checks that it changed nothing. */
function expectRefusal(write: () => unknown, refusal: Error) {
  // Both feeds are compared, because a refused write must not leave a trace with the other account
  // either.
  const before = [store.sync('ada'), store.sync('bob')]
  expect(write).toThrow(refusal)
  expect([store.sync('ada'), store.sync('bob')]).toEqual(before)
  // A refusal that left its transaction open would make the next write on this connection fail.
  expect(store.db.isTransaction).toBe(false)
}

describe('a write', () => {
  it('returns the record and the sequence number of its one change', () => {
    const record = anItem({ revision: 3 })
    // Reading from this cursor leaves out the changes made during the setup.
    const { cursor } = store.sync('ada')
    const result = store.putItem('ada', 'login', record, 2)
    expect(result.record).toBe(record)
    expect(store.sync('ada', cursor)).toEqual({
      cursor: result.syncSeq,
      changes: [{ seq: result.syncSeq, entityType: 'item', entityId: 'login', revision: 3, record }],
    })
  })

  // A new record starts at revision 1 and replaces nothing; a change names the current revision
  // and adds one. A conflict carries the current revision, with 0 for a record that does not
  // exist. In the last two cases the revision is wrong as well, which shows that the vault is
  // checked first.
  it.each([
    ['a new item that starts at revision 2', 'new', { revision: 2 }, null, conflict(0)],
    ['a new item that claims to replace a revision', 'new', { revision: 2 }, 1, conflict(0)],
    ['a new item under a taken id', 'login', { revision: 1 }, null, conflict(2)],
    ['a change made from an older revision', 'login', { revision: 2 }, 1, conflict(2)],
    ['a change that skips a revision', 'login', { revision: 4 }, 2, conflict(2)],
    ['a change that keeps the revision', 'login', { revision: 2 }, 2, conflict(2)],
    ['a vault that does not exist, whatever the revision', 'login', { vaultId: 'none', revision: 9 }, 5, notFound],
    ["another account's vault, whatever the revision", 'login', { vaultId: 'bob-home', revision: 9 }, 5, notFound],
  ])('refuses %s', (_case, id, fields, ifRevision, refusal) => {
    expectRefusal(() => store.putItem('ada', id, anItem({ id, ...fields }), ifRevision), refusal)
  })

  // For ada's item at revision 2, 3 made from 2 would fit and 1 made from nothing would conflict.
  // Bob gets the same answer both times, as a conflict would tell him that the id is taken and at
  // which revision.
  it.each([
    ['fits', 3, 2],
    ['would conflict', 1, null],
  ])("finds nothing under another account's id, also when the revision %s", (_case, revision, ifRevision) => {
    const item = anItem({ userId: 'bob', vaultId: 'bob-home', revision })
    expectRefusal(() => store.putItem('bob', 'login', item, ifRevision), notFound)
    expectRefusal(() => store.putVault('bob', 'ada-home', aVault({ userId: 'bob', revision }), ifRevision), notFound)
  })

  it('moves an item between vaults of its owner', () => {
    store.putVault('ada', 'ada-work', aVault({ id: 'ada-work' }))
    store.putItem('ada', 'login', anItem({ vaultId: 'ada-work', revision: 3 }), 2)
    // A single row remains, so the item was moved and not copied.
    expect(store.db.prepare('SELECT vault_id, revision FROM vault_items').all()).toEqual([
      { vault_id: 'ada-work', revision: 3 },
    ])
  })
})

describe('a key bundle', () => {
  it('is read as it was last written, and follows the revision rule', () => {
    expect(store.getKeyBundle('ada')).toBeNull()
    store.putKeyBundle('ada', aKeyBundle())
    store.putKeyBundle('ada', aKeyBundle({ revision: 2, passkeys: [] }), 1)
    expect(store.getKeyBundle('ada')).toEqual(aKeyBundle({ revision: 2, passkeys: [] }))
    expectRefusal(() => store.putKeyBundle('ada', aKeyBundle({ revision: 2 }), 1), conflict(2))
  })

  it("is undone with the caller's transaction when it was written in it", () => {
    const change = () => {
      // With `inTransaction` the write joins the caller's transaction, and the error thrown after
      // it undoes the bundle together with its row in the feed.
      store.putKeyBundle('ada', aKeyBundle(), null, { inTransaction: true })
      throw new Error('the credentials could not be changed')
    }
    expectRefusal(() => immediate(store.db, change), new Error('the credentials could not be changed'))
    expect(store.getKeyBundle('ada')).toBeNull()
  })

  it('is not written in an open transaction unless the caller asks for that', () => {
    immediate(store.db, () => {
      // SQLite cannot begin a transaction inside another, so a forgotten option shows up as an
      // error.
      expect(() => store.putKeyBundle('ada', aKeyBundle())).toThrow('transaction')
      // The failed attempt must not end the caller's transaction, which may hold other writes.
      expect(store.db.isTransaction).toBe(true)
    })
    expect(store.getKeyBundle('ada')).toBeNull()
  })
})

describe('a store on a file', () => {
  function aDatabasePath() {
    const directory = mkdtempSync(join(tmpdir(), 'store-'))
    // Removing the whole directory also takes along any files that SQLite puts beside the
    // database.
    onTestFinished(() => rmSync(directory, { recursive: true }))
    return join(directory, 'vault.sqlite')
  }

  it('holds everything when it is opened again', () => {
    const path = aDatabasePath()
    const first = new CiphertextStore(path)
    first.putKeyBundle('ada', aKeyBundle())
    first.putVault('ada', 'ada-home', aVault())
    const feed = first.sync('ada')
    first.close()

    const second = new CiphertextStore(path)
    expect(second.getKeyBundle('ada')).toEqual(aKeyBundle())
    expect(second.sync('ada')).toEqual(feed)
    // Sequence numbers go on after reopening. If they began again, a device with an old cursor
    // would miss the new change.
    expect(second.putItem('ada', 'login', anItem()).syncSeq).toBeGreaterThan(feed.cursor)
    second.close()
  })

  it('flushes the end of a transaction too, or a power cut could undo a write that was confirmed to the client', () => {
    const store = new CiphertextStore(aDatabasePath())
    // SQLite reports the setting as a number, and 3 is its level EXTRA.
    const EXTRA = 3
    expect(store.db.prepare('PRAGMA synchronous').get()).toEqual({ synchronous: EXTRA })
    store.close()
  })

  it('waits for another connection, then fails cleanly and works again', () => {
    const path = aDatabasePath()
    const [first, second] = [new CiphertextStore(path), new CiphertextStore(path)]
    expect(second.db.prepare('PRAGMA busy_timeout').get()).toEqual({ timeout: 5000 })
    // The normal wait is five seconds; 20 milliseconds keep the test short.
    second.db.exec('PRAGMA busy_timeout = 20')

    let failure: unknown
    // The first connection holds the write lock for as long as this callback runs, so the second
    // one waits in vain.
    immediate(first.db, () => {
      try {
        second.putVault('ada', 'ada-home', aVault())
      } catch (error) {
        // The error is kept for later and not thrown on, since leaving the callback with it would
        // fail the first connection's transaction too.
        failure = error
      }
    })
    expect(isBusy(failure)).toBe(true)
    expect(first.sync('ada').changes).toEqual([])
    // The same write succeeds once the lock is free, which shows that the failed one left the
    // second connection usable.
    const { syncSeq } = second.putVault('ada', 'ada-home', aVault())
    // The first connection sees one change, so nothing of the failed attempt was stored.
    expect(first.sync('ada')).toMatchObject({ cursor: syncSeq, changes: [{ seq: syncSeq }] })
    first.close()
    second.close()
  })
})
