import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

/**
 * Whether the account is being deleted in several applications. This stays true until the account itself is gone: even
 * after all applications have confirmed, nobody may begin anything new with the account.
 */
export function isBeingDeleted(db: Database, accountId: string): boolean {
  // When a deletion is finished, a digest takes the place of the account's id.
  const pending = "SELECT 1 FROM deletion_operations WHERE account_id = ? AND action = 'account-delete'"
  return query(db, pending).get(accountId) !== undefined
}
