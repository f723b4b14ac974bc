import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

const ACCESS_TABLES = [
  'v1_agent_passport_denies',
  'v1_agent_passport_grants',
  'v1_agent_passport_versions',
  'tavra_agent_intent_keys',
  'tavra_use_intent_settings',
  'tavra_account_grant_limits',
  'tavra_account_grant_meter',
  'tavra_grant_daily_meter',
  'tavra_agent_cap_uses',
  'tavra_agent_cap_pauses',
]

/** Deletes what the account's agents may use. Returns whether there were any grants. */
export function deleteGrants(db: Database, accountId: string): boolean {
  const { changes } = query(db, 'DELETE FROM vault_access_grants WHERE owner_user_id = ?').run(accountId)
  for (const table of ACCESS_TABLES) query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
  return changes > 0
}

/** Deletes the agents themselves. Until then they can still report how a use went that they had begun. */
export function deleteAgents(db: Database, accountId: string) {
  for (const table of ['v1_agent_grant_bindings', 'v1_agent_credentials', 'v1_agents']) {
    query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
  }
}
