import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'

/** Everybody who has keys or a vault here. */
export const VAULT_OWNERS_SQL = 'SELECT user_id FROM key_bundles UNION SELECT user_id FROM vaults'

export function holdsVault(db: Database, accountId: string): boolean {
  return query(db, `SELECT 1 FROM (${VAULT_OWNERS_SQL}) WHERE user_id = ?`).get(accountId) !== undefined
}
