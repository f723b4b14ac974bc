import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { sha256Hex } from '../lib/tokens.ts'

/**
 * Deletes what the store itself holds of an account. Only a digest of the account's id stays, with the time of the first
 * deletion.
 */
export function deleteStoredAccount(db: Database, accountId: string, deletedAt: number) {
  query(db, 'DELETE FROM privacy_pass_daily_counts WHERE account_id = ?').run(accountId)
  query(db, 'DELETE FROM account_app_memberships WHERE account_id = ?').run(accountId)
  query(
    db,
    'INSERT INTO account_deletion_tombstones (account_id_hash, deleted_at) VALUES (?, ?) ON CONFLICT DO NOTHING',
  ).run(sha256Hex(accountId), deletedAt)
}
