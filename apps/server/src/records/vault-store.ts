import type { VaultRecord, WriteResult } from '@orvane-tavra/web-core/records'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { NotFoundError } from '../lib/refusals.ts'
import { assertNextRevision } from '../lib/revision-rule.ts'
import type { AccountStorage } from './account-storage.ts'
import type { ChangeFeed } from './change-feed.ts'

const SAVE_VAULT = `
  INSERT INTO vaults (id, user_id, revision, record_json, sync_seq, updated_at, deleted) VALUES (?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (id) DO UPDATE SET
    revision = excluded.revision, record_json = excluded.record_json,
    sync_seq = excluded.sync_seq, updated_at = excluded.updated_at, deleted = excluded.deleted`

export function createVaultStore(db: Database, feed: ChangeFeed, storage: AccountStorage) {
  const find = query<{ user_id: string; revision: number }>(db, 'SELECT user_id, revision FROM vaults WHERE id = ?')
  const write = query(db, SAVE_VAULT)

  /** Stores the next revision of a vault, and the change. Needs an open transaction. */
  function put(userId: string, id: string, record: VaultRecord, ifRevision: number | null): WriteResult<VaultRecord> {
    const stored = find.get(id)
    // Ownership comes before the revision: an id that another account holds reads as absent.
    if (stored && stored.user_id !== userId) throw new NotFoundError()
    assertNextRevision(stored?.revision ?? 0, ifRevision, record.revision)

    const { syncSeq, recordJson, writtenAt } = feed.append(userId, 'vault', id, record)
    const isDeleted = Number(record.deleted === true)
    write.run(id, userId, record.revision, recordJson, syncSeq, writtenAt, isDeleted)
    return { record, syncSeq }
  }

  /** Like `put`, for what a client saves by itself. Is refused when the account has no room left, unless it deletes. */
  function save(userId: string, id: string, record: VaultRecord, ifRevision: number | null): WriteResult<VaultRecord> {
    if (!record.deleted) storage.assertRoom(userId)
    return put(userId, id, record, ifRevision)
  }

  return { put, save }
}
