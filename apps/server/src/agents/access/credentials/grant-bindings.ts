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
  const findAll = query<BindingRow>(db, 'SELECT * FROM v1_agent_grant_bindings WHERE account_id = ?')
  const add = query(
    db,
    `INSERT INTO v1_agent_grant_bindings (account_id, grant_id, agent_uid, bound_at) VALUES (?, ?, ?, ?)
     ON CONFLICT DO NOTHING`,
  )

  function boundTo(accountId: string, grantId: string): string | null {
    return find.get(accountId, grantId)?.agent_uid ?? null
  }

  /** Returns the installs by the ids of their grants. */
  function all(accountId: string): Record<string, string> {
    // Without a prototype, since "constructor" is a possible id of a grant.
    const installs: Record<string, string> = Object.create(null)
    for (const { grant_id, agent_uid } of findAll.iterate(accountId)) installs[grant_id] = agent_uid
    return installs
  }

  /** Gives the grant to the install unless it belongs to one already. Returns whether it is this install's now. */
  function bind(accountId: string, grantId: string, agentUid: string | null, now: number): boolean {
    if (!agentUid) return false
    const owner = boundTo(accountId, grantId)
    if (owner !== null) return owner === agentUid
    add.run(accountId, grantId, agentUid, now)
    return boundTo(accountId, grantId) === agentUid
  }

  return { boundTo, all, bind }
}
