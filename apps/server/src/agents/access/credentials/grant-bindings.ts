/**
 * Which install a grant belongs to.
 *
 * The first install that touches a grant keeps it for good. A later install of the same name never sees the grant.
 */
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'

export function createGrantBindings(db: Database) {
  const find = query<{ agent_uid: string }>(
    db,
    'SELECT agent_uid FROM v1_agent_grant_bindings WHERE account_id = ? AND grant_id = ?',
  )
  const add = query(
    db,
    `INSERT INTO v1_agent_grant_bindings (account_id, grant_id, agent_uid, bound_at) VALUES (?, ?, ?, ?)
     ON CONFLICT DO NOTHING`,
  )

  function boundTo(accountId: string, grantId: string): string | null {
    return find.get(accountId, grantId)?.agent_uid ?? null
  }

  /** Gives the grant to the install unless it belongs to one already. Returns whether it is this install's now. */
  function bind(accountId: string, grantId: string, agentUid: string | null, now: number): boolean {
    if (!agentUid) return false
    const owner = boundTo(accountId, grantId)
    if (owner !== null) return owner === agentUid
    add.run(accountId, grantId, agentUid, now)
    return boundTo(accountId, grantId) === agentUid
  }

  return { boundTo, bind }
}
