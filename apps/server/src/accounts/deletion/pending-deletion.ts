import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

/**
 * Whether the account is being deleted in several applications. That lasts until the account itself is gone: once all of
 * them have confirmed, nobody may begin anything new with it.
 */
export function isBeingDeleted(db: Database, accountId: string): boolean {
  // When a deletion is finished, a digest takes the place of the account's id.
  const pending = "SELECT 1 FROM deletion_operations WHERE account_id = ? AND action = 'account-delete'"
  return query(db, pending).get(accountId) !== undefined
}
