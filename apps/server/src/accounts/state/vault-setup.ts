import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

/**
 * Makes the account count as not set up, once its vault data is deleted. Its Recovery Key is forgotten too, since it
 * opened only the deleted keys.
 */
export function resetVaultSetup(db: Database, accountId: string) {
  query(db, 'UPDATE accounts SET vault_initialized = 0, recovery_record = NULL WHERE id = ?').run(accountId)
}
