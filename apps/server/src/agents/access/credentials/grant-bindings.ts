/**
 * Which install a grant belongs to.
 *
 * The first install that touches a grant keeps it for good. A later install of the same name never sees the grant.
 */
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'

interface BindingRow {
  grant_id: string
  agent_uid: string
}

export function createGrantBindings(db: Database) {
  const find = query<BindingRow>(db, 'SELECT * FROM v1_agent_grant_bindings WHERE account_id = ? AND grant_id = ?')
  // An account keeps a row for every grant that it ever had, so only those that are asked for are read.
  const findSome = query<BindingRow>(
    db,
    `SELECT grant_id, agent_uid FROM json_each(?) AS asked
     CROSS JOIN v1_agent_grant_bindings ON account_id = ? AND grant_id = asked.value`,
  )
  const add = query(
    db,
    `INSERT INTO v1_agent_grant_bindings (account_id, grant_id, agent_uid, bound_at) VALUES (?, ?, ?, ?)
     ON CONFLICT DO NOTHING`,
  )

  function boundTo(accountId: string, grantId: string): string | null {
    return find.get(accountId, grantId)?.agent_uid ?? null
  }

  /** Returns the installs by the ids of those grants that belong to one. */
  function ofGrants(accountId: string, grantIds: readonly string[]): ReadonlyMap<string, string> {
    const rows = findSome.all(JSON.stringify(grantIds), accountId)
    return new Map(rows.map(({ grant_id, agent_uid }) => [grant_id, agent_uid]))
  }

  /** Gives the grant to the install unless it belongs to one already. Returns whether it is this install's now. */
  function bind(accountId: string, grantId: string, agentUid: string | null, now: number): boolean {
    if (!agentUid) return false
    const owner = boundTo(accountId, grantId)
    if (owner !== null) return owner === agentUid
    add.run(accountId, grantId, agentUid, now)
    return boundTo(accountId, grantId) === agentUid
  }

  return { boundTo, ofGrants, bind }
}
