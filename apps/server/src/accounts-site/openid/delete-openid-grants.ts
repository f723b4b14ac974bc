import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

/** Codes and tokens of a deleted account are refused in any case. But they name it, and could stand there for long. */
export function deleteOpenIdGrants(db: Database, accountId: string) {
  for (const table of ['oidc_codes', 'oidc_access_tokens']) {
    query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
  }
}
