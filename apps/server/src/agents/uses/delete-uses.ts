import { deletePart } from '../../database/delete-part.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

const TABLES_OF_VAULT_DATA = [
  'tavra_agent_cap_approvals',
  'tavra_grant_mission_meter',
  'tavra_use_intent_replay',
  'v1_agent_use_proof_exports',
]

/** Deletes what is kept of the agents' uses beside the uses themselves, and of what the owner was asked. */
export function deleteApprovals(db: Database, accountId: string) {
  for (const table of TABLES_OF_VAULT_DATA) query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
}

/** Deletes some of what the owner was asked, and returns whether any may be left. */
export function deletePartOfApprovals(db: Database, accountId: string): boolean {
  return deletePart(db, 'vault_agent_approvals', 'owner_user_id', accountId)
}

/**
 * Deletes some of the uses, and returns whether any may be left. Until then an agent can still report how one went that it
 * had begun.
 */
export function deletePartOfUses(db: Database, accountId: string): boolean {
  return deletePart(db, 'v1_agent_uses', 'account_id', accountId)
}
