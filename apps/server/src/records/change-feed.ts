import type { SyncAnswer, SyncChange } from '@orvane-tavra/web-core/records'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import type { AccountStorage } from './account-storage.ts'
import { createChangeNumbers } from './change-numbers.ts'
import { deletedUpTo } from './delete-records.ts'
import type { StagedItems } from './sharing/staged-items.ts'

/**
 * The change feed of an account.
 *
 * Every accepted write of a key bundle, vault or item appends one row, in the same transaction as the record.
 * Devices read the feed from the start and keep the newest revision of each record, so rows are never rewritten.
 * They are deleted all together, with the account's data, and one by one when an account has no room left: then a
 * change takes the place of the record's last one. `seq` rises across all accounts and is never reused: a cursor kept
 * from before a deletion can't skip a change made after it.
 */
export type ChangeFeed = ReturnType<typeof createChangeFeed>

/** In characters: some 500 items. Longer pieces would make other requests wait; shorter pieces take longer in all. */
export const PIECE_LENGTH = 500_000

/** In bytes. The same item with new keys is no longer than before, but its revision can get more digits. */
const MAX_GROWTH = 16

const SELECT_CHANGE = 'SELECT seq, entity_type, entity_id, revision, record_json FROM sync_changes'

/** Joined with the changes themselves, SQLite would sort whole records. */
const NEWEST_BETWEEN = `
  SELECT sync_seq AS seq FROM vault_items WHERE user_id = ?1 AND sync_seq > ?2 AND sync_seq <= ?3
  UNION ALL
  SELECT seq FROM sync_changes WHERE user_id = ?1 AND seq > ?2 AND seq <= ?3 AND entity_type <> 'item'
  ORDER BY seq`

const DELETED = 'the change feed was deleted while it was read'

export interface FeedOptions {
  /**
   * Leaves out the earlier versions of items. Keys come with every version, since an item may still be under a key that its
   * vault no longer uses.
   */
  newestItems?: boolean
}

interface ChangeRow {
  seq: number
  entity_type: SyncChange['entityType']
  entity_id: string
  revision: number
  record_json: string
}

export function createChangeFeed(db: Database, storage: AccountStorage) {
  const nextSeq = createChangeNumbers(db)
  const insert = query(
    db,
    `INSERT INTO sync_changes (seq, user_id, entity_type, entity_id, revision, record_json, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  )
  const remove = query<{ bytes: number }>(
    db,
    'DELETE FROM sync_changes WHERE seq = ? AND user_id = ? RETURNING octet_length(record_json) AS bytes',
  )
  const findLast = query<{ seq: number | null }>(db, 'SELECT max(seq) AS seq FROM sync_changes WHERE user_id = ?')
  const findBetween = query<ChangeRow>(db, `${SELECT_CHANGE} WHERE user_id = ? AND seq > ? AND seq <= ? ORDER BY seq`)
  const findNewestBetween = query<{ seq: number }>(db, NEWEST_BETWEEN)
  const findChange = query<ChangeRow>(db, `${SELECT_CHANGE} WHERE seq = ?`)

  /**
   * Appends the change of a record, and returns the values that the record's own row must hold too. `lastSeq` is the
   * record's last change.
   */
  function append(
    userId: string,
    entityType: SyncChange['entityType'],
    id: string,
    record: SyncChange['record'],
    lastSeq: number | undefined,
  ) {
    const recordJson = JSON.stringify(record)
    const bytes = Buffer.byteLength(recordJson)
    if (storage.count(userId, bytes)) {
      const replaced = lastSeq === undefined ? 0 : (remove.get(lastSeq, userId)?.bytes ?? 0)
      storage.count(userId, -replaced)
      // There is one key bundle and a limited number of vaults, all of them small.
      if (entityType === 'item' && bytes > replaced + MAX_GROWTH) storage.assertReserve(userId)
    }
    const writtenAt = new Date().toISOString()
    const syncSeq = nextSeq()
    insert.run(syncSeq, userId, entityType, id, record.revision, recordJson, writtenAt)
    return { syncSeq, recordJson, writtenAt }
  }

  /** Appends the changes of many items, which stand ready in a table of their own. Returns the number of the first. */
  function appendStaged(userId: string, { table, count, bytes }: StagedItems, writtenAt: string): number {
    if (storage.count(userId, bytes)) {
      const lastChanges = `SELECT sync_seq FROM ${table} AS staged CROSS JOIN vault_items ON vault_items.id = staged.id`
      const replaced = `FROM sync_changes WHERE user_id = ? AND seq IN (${lastChanges})`
      const sum = query<{ bytes: number }>(db, `SELECT total(octet_length(record_json)) AS bytes ${replaced}`)
      const replacedBytes = sum.get(userId)!.bytes
      query(db, `DELETE ${replaced}`).run(userId)
      storage.count(userId, -replacedBytes)
      if (bytes > replacedBytes + count * MAX_GROWTH) storage.assertReserve(userId)
    }
    const firstSeq = nextSeq()
    const insertAll = `
      INSERT INTO sync_changes (seq, user_id, entity_type, entity_id, revision, record_json, created_at)
      SELECT ? + position, ?, 'item', id, revision, record_json, ? FROM ${table} ORDER BY position`
    query(db, insertAll).run(firstSeq, userId, writtenAt)
    return firstSeq
  }

  /** Returns every change after the cursor `after`, and the cursor for the next call. */
  function read(userId: string, after: number): SyncAnswer {
    return JSON.parse([...readText(userId, after)].join(''))
  }

  /**
   * Returns the same as JSON text, in pieces between which other work may run. Changes that are written meanwhile are
   * left for the next call, unless they may have taken the place of some that weren't read yet: in a full account, and
   * when only the newest items are read. When the account's data is deleted meanwhile, reading fails: the pieces that were
   * sent must not pass for the whole feed.
   */
  function* readText(
    userId: string,
    after: number,
    { newestItems = false }: FeedOptions = {},
  ): Generator<string, void> {
    const start = Math.max(after, deletedUpTo(db, userId))
    const newest = findLast.get(userId)?.seq ?? 0
    const cursor = newest > start ? newest : after
    let text = `{"cursor":${cursor},"changes":[`
    let last = start
    const findEnd = () =>
      newestItems || storage.isFull(userId) ? Math.max(cursor, findLast.get(userId)?.seq ?? 0) : cursor
    for (let end = cursor; last < end; end = findEnd()) {
      if (deletedUpTo(db, userId) > last) throw new Error(DELETED)
      const pieceStart = last
      for (const row of newestItems ? newestRows(userId, last, end) : findBetween.iterate(userId, last, end)) {
        text += last === start ? changeText(row) : `,${changeText(row)}`
        last = row.seq
        if (text.length >= PIECE_LENGTH) break
      }
      if (last === pieceStart) throw new Error(DELETED)
      if (last < end) {
        yield text
        text = ''
      }
    }
    yield `${text}]}`
  }

  function* newestRows(userId: string, after: number, end: number) {
    for (const { seq } of findNewestBetween.iterate(userId, after, end)) yield findChange.get(seq)!
  }

  return { append, appendStaged, read, readText }
}

/** The record is sent as it was stored: parsing it and writing it again would take longer than all the rest. */
function changeText(row: ChangeRow): string {
  const entityId = JSON.stringify(row.entity_id)
  return `{"seq":${row.seq},"entityType":"${row.entity_type}","entityId":${entityId},"revision":${row.revision},"record":${row.record_json}}`
}
