import type { Database } from '../../database/open.ts'
import { query } from '../../database/query.ts'
import { hasTable } from '../../database/schema.ts'

/** Whether the account is being deleted in several applications and not all of them have confirmed yet. */
export function isBeingDeleted(db: Database, accountId: string): boolean {
  // The table comes with the first deletion of that kind.
  if (!hasTable(db, 'deletion_operations')) return false
  const pending = `
    SELECT 1 FROM deletion_operations WHERE account_id = ? AND action = 'account-delete' AND state <> 'complete'`
  return query(db, pending).get(accountId) !== undefined
}
