import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'

/** Deletes what the account's connections have asked for and begun. */
export function deleteHostedUses(db: Database, accountId: string) {
  for (const table of ['tavra_agent_access_requests', 'remote_mcp_operations', 'remote_mcp_relays']) {
    query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
  }
}

/** Deletes the connections themselves. */
export function deleteConnections(db: Database, accountId: string) {
  for (const table of ['remote_mcp_allowed_clients', 'remote_mcp_codes', 'remote_mcp_tokens']) {
    query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
  }
}
