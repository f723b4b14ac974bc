import type { Database } from '../open-database.ts'

/**
 * Finds an agent's own receipts among those of an account's other agents, the newest first. A damaged receipt must not
 * keep the index from being made, and is nobody's.
 */
export function createReceiptAgentIndex(db: Database) {
  db.exec(`
    CREATE INDEX idx_vault_agent_receipts_agent ON vault_agent_receipts
      (owner_user_id, iif(json_valid(record_json), json_extract(record_json, '$.agentId'), NULL), created_at)
  `)
}
