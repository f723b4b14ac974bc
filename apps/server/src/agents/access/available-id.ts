import type { Database } from '../../database/open-database.ts'
import { sharedQuery } from '../../database/query.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'

/** The tables whose ids are unique across all accounts, although clients choose them. */
type OwnedTable = 'vault_access_grants' | 'vault_agent_approvals' | 'vault_agent_audit' | 'vault_agent_receipts'

/** Returns whether the owner already has a row with this id. Refuses an id that another account has taken. */
export function isIdTaken(db: Database, table: OwnedTable, id: string, ownerUserId: string): boolean {
  const row = sharedQuery<{ owner_user_id: string }>(db, `SELECT owner_user_id FROM ${table} WHERE id = ?`).get(id)
  if (row && row.owner_user_id !== ownerUserId) throw new AccessDeniedError('id is unavailable')
  return row !== undefined
}
