import type { SyncAnswer, SyncChange } from '@orvane-tavra/web-core/records'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'

/**
 * The change feed of an account.
 *
 * Every accepted write of a key bundle, vault or item appends one row, in the same transaction as the record.
 * Devices read the feed from the start and keep the newest revision of each record, so rows are never rewritten;
 * they go only all together, when the account's data is deleted. `seq` counts across all accounts and is never
 * reused: a cursor kept from before such a deletion can't skip a change made after it.
 */
export type ChangeFeed = ReturnType<typeof createChangeFeed>

/** Some 500 items. Longer pieces would make other requests wait, shorter ones cost more in all. */
export const PIECE_LENGTH = 500_000

interface ChangeRow {
  seq: number
  entity_type: SyncChange['entityType']
  entity_id: string
  revision: number
  record_json: string
}

export function createChangeFeed(db: Database) {
  const insert = query(
    db,
    `INSERT INTO sync_changes (user_id, entity_type, entity_id, revision, record_json, created_at)
     VALUES (?, ?, ?, ?, ?, ?)`,
  )
  const findLast = query<{ seq: number | null }>(db, 'SELECT max(seq) AS seq FROM sync_changes WHERE user_id = ?')
  const findBetween = query<ChangeRow>(
    db,
    `SELECT seq, entity_type, entity_id, revision, record_json FROM sync_changes
     WHERE user_id = ? AND seq > ? AND seq <= ? ORDER BY seq`,
  )

  /** Appends a written record, and answers what its own row holds as well. */
  function append(userId: string, entityType: SyncChange['entityType'], id: string, record: SyncChange['record']) {
    const recordJson = JSON.stringify(record)
    const writtenAt = new Date().toISOString()
    const { lastInsertRowid } = insert.run(userId, entityType, id, record.revision, recordJson, writtenAt)
    return { syncSeq: lastInsertRowid, recordJson, writtenAt }
  }

  /** Every change after `after`, and the cursor to ask from next time. */
  function read(userId: string, after: number): SyncAnswer {
    return JSON.parse([...readText(userId, after)].join(''))
  }

  /**
   * The same answer as JSON text, in pieces between which other work may run. What is written meanwhile lies beyond
   * the cursor and is left for the next call. An account whose data is deleted meanwhile has no true answer any more:
   * the reading fails, and what was sent of it must not be taken for the whole.
   */
  function* readText(userId: string, after: number): Generator<string, void> {
    const cursor = Math.max(after, findLast.get(userId)?.seq ?? 0)
    let text = `{"cursor":${cursor},"changes":[`
    let last = after
    while (last < cursor) {
      const pieceStart = last
      for (const row of findBetween.iterate(userId, last, cursor)) {
        text += last === after ? changeText(row) : `,${changeText(row)}`
        last = row.seq
        if (text.length >= PIECE_LENGTH) break
      }
      if (last === pieceStart) throw new Error('the change feed was deleted while it was read')
      if (last < cursor) {
        yield text
        text = ''
      }
    }
    yield `${text}]}`
  }

  return { append, read, readText }
}

/** The record goes out as it was stored: parsing and writing it again would cost more than all the rest. */
function changeText(row: ChangeRow): string {
  const entityId = JSON.stringify(row.entity_id)
  return `{"seq":${row.seq},"entityType":"${row.entity_type}","entityId":${entityId},"revision":${row.revision},"record":${row.record_json}}`
}
