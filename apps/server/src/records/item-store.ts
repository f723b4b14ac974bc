import type { ItemRecord, LiveItemRecord, WriteResult } from '@orvane-tavra/web-core/records'
import type { Database } from '../database/open-database.ts'
import { query, sharedQuery } from '../database/query.ts'
import { NotFoundError, RevisionConflictError } from '../lib/refusals.ts'
import { assertNextRevision } from '../lib/revision-rule.ts'
import type { AccountStorage } from './account-storage.ts'
import type { ChangeFeed } from './change-feed.ts'
import type { StagedItems } from './sharing/staged-items.ts'

/** The update sets `vault_id` too, since an item may move between vaults of its owner. */
const SAVE_ITEM = `
  INSERT INTO vault_items (id, vault_id, user_id, revision, record_json, sync_seq, updated_at, deleted)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (id) DO UPDATE SET
    vault_id = excluded.vault_id, revision = excluded.revision, record_json = excluded.record_json,
    sync_seq = excluded.sync_seq, updated_at = excluded.updated_at, deleted = excluded.deleted`

export function createItemStore(db: Database, feed: ChangeFeed, storage: AccountStorage) {
  const find = query<{ user_id: string; revision: number; sync_seq: number }>(
    db,
    'SELECT user_id, revision, sync_seq FROM vault_items WHERE id = ?',
  )
  const findVault = query<{ user_id: string }>(db, 'SELECT user_id FROM vaults WHERE id = ?')
  const write = query(db, SAVE_ITEM)

  /** Stores the next revision of an item, or its tombstone, and the change. Needs an open transaction. */
  function put(userId: string, id: string, record: ItemRecord, ifRevision: number | null): WriteResult<ItemRecord> {
    const stored = find.get(id)
    // Ownership comes before the revision: what another account holds reads as absent.
    if (stored && stored.user_id !== userId) throw new NotFoundError()
    if (findVault.get(record.vaultId)?.user_id !== userId) throw new NotFoundError()
    assertNextRevision(stored?.revision ?? 0, ifRevision, record.revision)

    const { syncSeq, recordJson, writtenAt } = feed.append(userId, 'item', id, record, stored?.sync_seq)
    const isDeleted = Number(record.deleted === true)
    write.run(id, record.vaultId, userId, record.revision, recordJson, syncSeq, writtenAt, isDeleted)
    return { record, syncSeq }
  }

  /**
   * Like `put`, for what a client saves by itself. Is refused when the account has no room left, unless it deletes. A
   * tombstone with ciphertext can be as large as any item, and counts as one.
   */
  function save(userId: string, id: string, record: ItemRecord, ifRevision: number | null): WriteResult<ItemRecord> {
    const written = put(userId, id, record, ifRevision)
    if (!isBareTombstone(record)) storage.assertWithin(userId)
    return written
  }

  /**
   * Puts the next revisions of many items in place, which stand ready in a table of their own. Each of them still has to be in
   * this vault as it was then. Needs an open transaction.
   */
  function putStaged(userId: string, vaultId: string, staged: StagedItems) {
    const { table, count } = staged
    if (count === 0) return
    const writtenAt = new Date().toISOString()
    const firstSeq = feed.appendStaged(userId, staged, writtenAt)
    // With the plus signs, SQLite looks each item up by its id, and doesn't go through the vault for each of them.
    const replace = `
      UPDATE vault_items SET revision = staged.revision, record_json = staged.record_json,
        sync_seq = ?1 + staged.position, updated_at = ?2
      FROM ${table} AS staged
      WHERE vault_items.id = staged.id AND +vault_id = ?3 AND +vault_items.deleted = staged.deleted
        AND vault_items.revision = staged.revision - 1`
    const { changes } = query(db, replace).run(firstSeq, writtenAt, vaultId)
    if (changes === count) return
    const findOther = `
      SELECT item.revision FROM ${table} AS staged JOIN vault_items AS item ON item.id = staged.id
      WHERE item.sync_seq <> ?1 + staged.position ORDER BY staged.position LIMIT 1`
    throw new RevisionConflictError(query<{ revision: number }>(db, findOther).get(firstSeq)?.revision ?? 0)
  }

  return { put, putStaged, save }
}

function isBareTombstone(record: ItemRecord): boolean {
  const { encryptedItemKey, encryptedPayload } = record as Partial<LiveItemRecord>
  return record.deleted === true && !encryptedItemKey && !encryptedPayload
}

/** Returns an item as it is stored. The caller has checked that it isn't deleted, and who may have it. */
export function readItem(db: Database, id: string): LiveItemRecord {
  const row = sharedQuery<{ record_json: string }>(db, 'SELECT record_json FROM vault_items WHERE id = ?').get(id)
  return JSON.parse(row!.record_json)
}
