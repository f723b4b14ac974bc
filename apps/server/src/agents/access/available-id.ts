import type { Database } from '../../database/open-database.ts'
import { sharedQuery } from '../../database/query.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'

/**
 * Returns whether the owner already has a row with this id. Refuses an id that another account has taken: clients choose
 * the ids in these tables, and yet they are unique across all accounts.
 */
export function isIdTaken(db: Database, table: string, id: string, ownerUserId: string): boolean {
  const row = sharedQuery<{ owner_user_id: string }>(db, `SELECT owner_user_id FROM ${table} WHERE id = ?`).get(id)
  if (row && row.owner_user_id !== ownerUserId) throw new AccessDeniedError('id is unavailable')
  return row !== undefined
}
