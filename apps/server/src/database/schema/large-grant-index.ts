import type { Database } from '../open-database.ts'

/** Tells how much an account's few long grants take up, without reading them. Others aren't in it, and so cost nothing. */
export function createLargeGrantIndex(db: Database) {
  db.exec(`
    CREATE INDEX idx_vault_grants_large ON vault_access_grants (owner_user_id, agent_id, octet_length(record_json))
      WHERE octet_length(record_json) >= 1000`)
}
