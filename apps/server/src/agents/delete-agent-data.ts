/** What is deleted of agents with an account, or with only its vault data. */
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'

/** The columns that name the account, by their tables. */
const OWNER = 'owner_user_id'
const ACCOUNT = 'account_id'

/** The rest of this data means nothing without the vault: what agents may use there, and what they have used. */
const DELETE_AGENT_DATA = [
  ['vault_agent_approvals', OWNER],
  ['tavra_agent_access_requests', ACCOUNT],
  ['vault_agent_audit', OWNER],
  ['vault_agent_receipts', OWNER],
  // With its head, the chain of receipts loses its name. The account's next receipt begins another chain.
  ['vault_agent_receipt_heads', ACCOUNT],
  ['vault_agent_receipt_chain', ACCOUNT],
  ['v1_agent_use_proof_exports', ACCOUNT],
  ['v1_agent_passport_denies', ACCOUNT],
  ['v1_agent_passport_grants', ACCOUNT],
  ['v1_agent_passport_versions', ACCOUNT],
  ['tavra_agent_cap_approvals', ACCOUNT],
  ['tavra_agent_cap_pauses', ACCOUNT],
  ['tavra_agent_cap_uses', ACCOUNT],
  ['tavra_grant_daily_meter', ACCOUNT],
  ['tavra_account_grant_meter', ACCOUNT],
  ['tavra_account_grant_limits', ACCOUNT],
  ['tavra_grant_mission_meter', ACCOUNT],
  ['tavra_agent_intent_keys', ACCOUNT],
  ['tavra_use_intent_settings', ACCOUNT],
  ['tavra_use_intent_replay', ACCOUNT],
  ['remote_mcp_operations', ACCOUNT],
  ['remote_mcp_relays', ACCOUNT],
].map(([table, column]) => `DELETE FROM ${table} WHERE ${column} = ?`)

/** Comes before the machines, since a use would keep its machine. Tokens and grants go with theirs. */
const DELETE_MACHINE_USES =
  'DELETE FROM v1_machine_uses WHERE machine_uid IN (SELECT machine_uid FROM v1_machines WHERE account_id = ?)'

/** Only go with the whole account. Until then an agent can still report how a use went that it had begun. */
const DELETE_AGENTS = [
  'DELETE FROM v1_agent_uses WHERE account_id = ?',
  'DELETE FROM v1_agent_grant_bindings WHERE account_id = ?',
  'DELETE FROM remote_mcp_allowed_clients WHERE account_id = ?',
  'DELETE FROM remote_mcp_codes WHERE account_id = ?',
  'DELETE FROM remote_mcp_tokens WHERE account_id = ?',
  'DELETE FROM v1_agent_credentials WHERE account_id = ?',
  'DELETE FROM v1_agents WHERE account_id = ?',
]

/** Deletes the account's grants and machines with everything that came of them. Returns whether there were any. */
export function deleteAgentData(db: Database, accountId: string): boolean {
  const grants = query(db, 'DELETE FROM vault_access_grants WHERE owner_user_id = ?').run(accountId)
  query(db, DELETE_MACHINE_USES).run(accountId)
  const machines = query(db, 'DELETE FROM v1_machines WHERE account_id = ?').run(accountId)
  for (const sql of DELETE_AGENT_DATA) query(db, sql).run(accountId)
  return grants.changes + machines.changes > 0
}

/** The agents' step in the deletion of an account. */
export function deleteAgents(db: Database, accountId: string) {
  deleteAgentData(db, accountId)
  for (const sql of DELETE_AGENTS) query(db, sql).run(accountId)
}
