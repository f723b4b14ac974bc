/*
 * Checks how old deletion records are removed, on a new store for each test. The first group calls
 * the pruning function directly with a fixed time and places rows on both sides of the limit of
 * 365 days. The second runs the daily pruner, which takes its time from a test clock and its
 * rhythm from fake timers, so a test has to move both.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { aClock } from '../../../test/clock.ts'
import { recordDeletion } from '../../../test/deletion-operation.ts'
import { query } from '../../database/query.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { createDeletionRecordPruner, pruneDeletionRecords } from './deletion-record-pruner.ts'

const DAY = 24 * 60 * 60_000
const NOW = Date.parse('2026-06-01T00:00:00.000Z')
/**
 * Exactly at this time a record is still kept; one millisecond earlier it is deleted.
 */
const CUTOFF = NOW - 365 * DAY

let store: CiphertextStore
beforeEach(() => {
  store = new CiphertextStore()
})
afterEach(() => store.close())

const saveTombstone = (hash: string, deletedAt: number) =>
  query(store.db, 'INSERT INTO account_deletion_tombstones VALUES (?, ?)').run(hash, deletedAt)
const tombstones = () =>
  query<{ hash: string }>(store.db, 'SELECT account_id_hash AS hash FROM account_deletion_tombstones')
    .all()
    .map(({ hash }) => hash)

describe('pruning', () => {
  it('deletes what is older than a year, to the millisecond', () => {
    saveTombstone('old', CUTOFF - 1)
    saveTombstone('kept', CUTOFF)
    store.db.exec(
      `INSERT INTO tavra_deletion_receipts VALUES ('old', '', 0, ${CUTOFF - 1}), ('kept', '', 1, ${CUTOFF})`,
    )
    expect(pruneDeletionRecords(store.db, NOW)).toMatchObject({ tombstones: 1, tavraReceipts: 1, operations: 0 })
    expect(tombstones()).toEqual(['kept'])
    expect(() => pruneDeletionRecords(store.db, Number.NaN)).toThrow('pruneDeletionRecords needs a time')
  })

  it('forgets whose account a finished deletion was about, and never touches an unfinished one', () => {
    // An operation counts as finished only with finalisedAt. The one called 'confirmed' is
    // complete but lacks it, and so keeps its plain account id.
    const finished = { state: 'complete', finalisedAt: 1 } as const
    recordDeletion(store.db, 'acct-1', { operationId: 'retrying' })
    recordDeletion(store.db, 'acct-2', { operationId: 'confirmed', state: 'complete' })
    recordDeletion(store.db, 'acct-3', { operationId: 'young', updatedAt: CUTOFF, ...finished })
    recordDeletion(store.db, 'acct-4', { operationId: 'old', updatedAt: CUTOFF - 1, ...finished })
    store.db.exec(`
      INSERT INTO deletion_deliveries (operation_id, app, state, attempts, next_at) VALUES
        ('retrying', 'mirel', 'retrying', 1, 0), ('old', 'mirel', 'complete', 1, 0), ('old', 'tavra', 'complete', 1, 0)`)
    // Two are hashed because 'old' counts here as well as among the deleted operations. 'young'
    // lies exactly on the limit, so it stays with a digest, and both deleted deliveries belong to
    // 'old'.
    expect(pruneDeletionRecords(store.db, NOW)).toMatchObject({ hashed: 2, deliveries: 2, operations: 1 })
    const left = query<{ operation_id: string; account_id: string }>(
      store.db,
      'SELECT * FROM deletion_operations',
    ).all()
    expect(left.map(({ operation_id, account_id }) => [operation_id, account_id])).toEqual([
      ['retrying', 'acct-1'],
      ['confirmed', 'acct-2'],
      ['young', `sha256:${sha256Hex('acct-3')}`],
    ])
  })
})

describe('the pruner', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  it('prunes at its start and then daily until it is stopped', () => {
    const clock = aClock(NOW)
    saveTombstone('first', CUTOFF - 1)
    saveTombstone('second', CUTOFF)
    // After one day the limit has moved to exactly this time, so 'second' goes and this one stays.
    // After two days it would go too, but the pruner is stopped by then.
    saveTombstone('third', CUTOFF + DAY)
    const pruner = createDeletionRecordPruner({ db: store.db, now: clock.now }).start()
    expect(tombstones()).toEqual(['second', 'third'])
    // The clock must move before the timers, because the run reads the time when its timer fires.
    clock.advance(DAY)
    vi.advanceTimersByTime(DAY)
    expect(tombstones()).toEqual(['third'])
    pruner.stop()
    clock.advance(DAY)
    vi.advanceTimersByTime(DAY)
    expect(tombstones()).toEqual(['third'])
    // A stopped pruner can be started again and prunes at once, without waiting a day.
    pruner.start()
    expect(tombstones()).toEqual([])
    pruner.stop()
  })

  it('goes on after a failed run, but does not start when the first run fails', () => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
    const clock = aClock(NOW)
    const pruner = createDeletionRecordPruner({ db: store.db, now: clock.now }).start()
    // An open transaction on the same connection makes the runs fail. The timed run only logs
    // that, while a first run passes its error to the caller of start.
    store.db.exec('BEGIN')
    vi.advanceTimersByTime(DAY)
    expect(logged).toHaveBeenCalledOnce()
    expect(() => createDeletionRecordPruner({ db: store.db, now: clock.now }).start()).toThrow()
    store.db.exec('COMMIT')
    pruner.stop()
    logged.mockRestore()
  })
})
