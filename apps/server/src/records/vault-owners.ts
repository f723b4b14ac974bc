import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'

/** Everybody who has keys or a vault here, as a piece of SQL. */
export const VAULT_OWNERS = 'SELECT user_id FROM key_bundles UNION SELECT user_id FROM vaults'

export function holdsVault(db: Database, accountId: string): boolean {
  return query(db, `SELECT 1 FROM (${VAULT_OWNERS}) WHERE user_id = ?`).get(accountId) !== undefined
}
