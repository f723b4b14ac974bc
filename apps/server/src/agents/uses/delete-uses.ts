import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

const TABLES_OF_VAULT_DATA = [
  'tavra_agent_cap_approvals',
  'tavra_grant_mission_meter',
  'tavra_use_intent_replay',
  'v1_agent_use_proof_exports',
]

/** Deletes what the account's agents have asked, and what is kept of their uses beside the uses themselves. */
export function deleteApprovals(db: Database, accountId: string) {
  query(db, 'DELETE FROM vault_agent_approvals WHERE owner_user_id = ?').run(accountId)
  for (const table of TABLES_OF_VAULT_DATA) query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
}

/** Deletes the uses. Until then an agent can still report how one went that it had begun. */
export function deleteUses(db: Database, accountId: string) {
  query(db, 'DELETE FROM v1_agent_uses WHERE account_id = ?').run(accountId)
}
