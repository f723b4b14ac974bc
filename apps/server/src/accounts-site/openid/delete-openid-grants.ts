import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

/** A deleted account's codes and tokens are refused anyway, but their rows name the account and could stay for long. */
export function deleteOpenIdGrants(db: Database, accountId: string) {
  for (const table of ['oidc_codes', 'oidc_access_tokens']) {
    query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
  }
}
