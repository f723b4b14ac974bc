/**
 * What is deleted of an account's records.
 *
 * The account's own vaults are deleted with everything in them, also for the people whom they were shared with. Of
 * vaults that other people own, only the deleted account's access ends.
 */
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'

/** The order matters: the first statements find their rows through the account's items and vaults. */
const DELETE_RECORDS = [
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
  'DELETE FROM account_storage WHERE user_id = ?1',
]

/** Deletes the account's vaults, items, keys and shares, and returns whether there were any. */
export function deleteRecords(db: Database, accountId: string): boolean {
  let deleted = 0
  for (const sql of DELETE_RECORDS) deleted += query(db, sql).run(accountId).changes
  return deleted > 0
}
