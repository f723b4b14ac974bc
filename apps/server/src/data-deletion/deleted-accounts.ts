import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { sha256Hex } from '../lib/tokens.ts'

/** Keeps of a deleted account only a digest of its id, with the time of the first deletion. */
export function rememberDeletedAccount(db: Database, accountId: string, deletedAt: number) {
  query(
    db,
    'INSERT INTO account_deletion_tombstones (account_id_hash, deleted_at) VALUES (?, ?) ON CONFLICT DO NOTHING',
  ).run(sha256Hex(accountId), deletedAt)
}

/** Whether the whole account has been deleted. Its id is never given to another account. */
export function isAccountDeleted(db: Database, accountId: string): boolean {
  const sql = 'SELECT 1 FROM account_deletion_tombstones WHERE account_id_hash = ?'
  return query(db, sql).get(sha256Hex(accountId)) !== undefined
}
