import type { VaultRecord, WriteResult } from '@orvane-tavra/web-core/records'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { NotFoundError, StorageLimitError } from '../lib/refusals.ts'
import { assertNextRevision } from '../lib/revision-rule.ts'
import type { AccountStorage } from './account-storage.ts'
import type { ChangeFeed } from './change-feed.ts'

/** Few enough to be deleted at once, which ends all access to what is in them. */
export const MAX_VAULTS = 1000

const SAVE_VAULT = `
  INSERT INTO vaults (id, user_id, revision, record_json, sync_seq, updated_at, deleted) VALUES (?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (id) DO UPDATE SET
    revision = excluded.revision, record_json = excluded.record_json,
    sync_seq = excluded.sync_seq, updated_at = excluded.updated_at, deleted = excluded.deleted`

export function createVaultStore(db: Database, feed: ChangeFeed, storage: AccountStorage) {
  const find = query<{ user_id: string; revision: number; sync_seq: number }>(
    db,
    'SELECT user_id, revision, sync_seq FROM vaults WHERE id = ?',
  )
  const findLeftover = query(
    db,
    'SELECT 1 FROM vault_items WHERE vault_id = ?1 UNION ALL SELECT 1 FROM vault_memberships WHERE vault_id = ?1',
  )
  const countVaults = query<{ count: number }>(db, 'SELECT count(*) AS count FROM vaults WHERE user_id = ?')
  const write = query(db, SAVE_VAULT)

  /** Stores the next revision of a vault, and the change. Needs an open transaction. */
  function put(userId: string, id: string, record: VaultRecord, ifRevision: number | null): WriteResult<VaultRecord> {
    const stored = find.get(id)
    // Ownership comes before the revision: an id that another account holds reads as absent.
    if (stored && stored.user_id !== userId) throw new NotFoundError()
    // The new vault would bring back the items and the members of a deleted one, which are still being deleted.
    if (!stored && findLeftover.get(id)) throw new NotFoundError()
    if (!stored && countVaults.get(userId)!.count >= MAX_VAULTS) {
      throw new StorageLimitError(`You have ${MAX_VAULTS} vaults, the most that is possible.`)
    }
    assertNextRevision(stored?.revision ?? 0, ifRevision, record.revision)

    const { syncSeq, recordJson, writtenAt } = feed.append(userId, 'vault', id, record, stored?.sync_seq)
    const isDeleted = Number(record.deleted === true)
    write.run(id, userId, record.revision, recordJson, syncSeq, writtenAt, isDeleted)
    return { record, syncSeq }
  }

  /** Like `put`, for what a client saves by itself. Is refused when the account has no room left, unless it deletes. */
  function save(userId: string, id: string, record: VaultRecord, ifRevision: number | null): WriteResult<VaultRecord> {
    const written = put(userId, id, record, ifRevision)
    if (!record.deleted) storage.assertWithin(userId)
    return written
  }

  return { put, save }
}
