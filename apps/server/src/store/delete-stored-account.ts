/**
 * What the store deletes with an account, or with only its vault data.
 *
 * The account's own vaults are deleted with everything in them, also for the people whom they were shared with. Of
 * vaults that other people own, only the deleted account's access ends.
 */
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { sha256Hex } from '../lib/tokens.ts'

/** The order matters: the first statements find their rows through the account's items and vaults. */
const DELETE_VAULT_DATA = [
  `DELETE FROM item_shares
   WHERE owner_user_id = ?1 OR recipient_user_id = ?1 OR item_id IN (
     SELECT id FROM vault_items WHERE user_id = ?1 OR vault_id IN (SELECT id FROM vaults WHERE user_id = ?1))`,
  `DELETE FROM vault_key_envelopes
   WHERE recipient_user_id = ?1 OR vault_id IN (SELECT id FROM vaults WHERE user_id = ?1)`,
  `DELETE FROM vault_memberships
   WHERE member_user_id = ?1 OR owner_user_id = ?1 OR vault_id IN (SELECT id FROM vaults WHERE user_id = ?1)`,
  'DELETE FROM sync_changes WHERE user_id = ?1',
  'DELETE FROM vault_items WHERE user_id = ?1 OR vault_id IN (SELECT id FROM vaults WHERE user_id = ?1)',
  'DELETE FROM vaults WHERE user_id = ?1',
  'DELETE FROM sharing_identities WHERE user_id = ?1',
  'DELETE FROM key_bundles WHERE user_id = ?1',
]

/** Deletes the account's vaults, items, keys and shares, and returns whether there were any. */
export function deleteVaultData(db: Database, accountId: string): boolean {
  let deleted = 0
  for (const sql of DELETE_VAULT_DATA) deleted += query(db, sql).run(accountId).changes
  return deleted > 0
}

/**
 * The store's step in the deletion of an account: deletes everything that the store holds of it. Only a digest of the
 * account's id stays, with the time of the first deletion.
 */
export function deleteStoredAccount(db: Database, accountId: string, deletedAt: number) {
  deleteVaultData(db, accountId)
  query(db, 'DELETE FROM privacy_pass_daily_counts WHERE account_id = ?').run(accountId)
  query(db, 'DELETE FROM account_app_memberships WHERE account_id = ?').run(accountId)
  query(
    db,
    'INSERT INTO account_deletion_tombstones (account_id_hash, deleted_at) VALUES (?, ?) ON CONFLICT DO NOTHING',
  ).run(sha256Hex(accountId), deletedAt)
}
