/**
 * Installs of agents.
 *
 * The owner knows an agent by its name, but grants and records belong to an install of that name. While one of an
 * install's credentials works, further credentials for the name join it. After that, a new credential for the name
 * begins another install, which gets nothing that belonged to the first one.
 */
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { base32 } from '../../../lib/base32.ts'
import { type CredentialRow, SELECT_CREDENTIALS } from './credential-rows.ts'
import { isLive } from './liveness.ts'

interface InstallRow {
  agent_uid: string
}

export interface Install {
  /**
   * The agent's name, and a key: grants, credentials, uses, intent keys and limits keep copies of it. So an agent can't be
   * renamed. A credential under another name begins another agent, which gets nothing of what this one has.
   */
  agentId: string
  /** The name belongs to a later install. */
  isRetired: boolean
}

export function createInstalls(db: Database, random: (size: number) => Uint8Array) {
  const findAll = query<InstallRow>(
    db,
    'SELECT agent_uid FROM v1_agents WHERE account_id = ? AND agent_id = ? ORDER BY created_at, agent_uid',
  )
  const findNames = query<InstallRow & { agent_id: string }>(
    db,
    'SELECT agent_uid, agent_id FROM v1_agents WHERE account_id = ? ORDER BY created_at, agent_uid',
  )
  const findOne = query<{ agent_id: string; retired_at: number | null }>(
    db,
    'SELECT agent_id, retired_at FROM v1_agents WHERE account_id = ? AND agent_uid = ?',
  )
  const findCurrent = query<InstallRow>(
    db,
    'SELECT agent_uid FROM v1_agents WHERE account_id = ? AND agent_id = ? AND retired_at IS NULL',
  )
  const retire = query(db, 'UPDATE v1_agents SET retired_at = ? WHERE agent_uid = ?')
  const add = query(db, 'INSERT INTO v1_agents (agent_uid, account_id, agent_id, created_at) VALUES (?, ?, ?, ?)')
  // Most credentials of an account can have ended long ago, so these stay out of the answer from the start.
  const unended = `${SELECT_CREDENTIALS} WHERE account_id = ? AND revoked_at IS NULL AND expires_at > ?`
  const findUnended = query<CredentialRow>(db, unended)
  const findUnendedOfName = query<CredentialRow>(db, `${unended} AND agent_id = ?`)
  const findUnrevoked = query<CredentialRow>(
    db,
    `${SELECT_CREDENTIALS} WHERE account_id = ? AND agent_uid = ? AND revoked_at IS NULL`,
  )

  function find(accountId: string, agentUid: string): Install | null {
    const row = findOne.get(accountId, agentUid)
    return row ? { agentId: row.agent_id, isRetired: row.retired_at !== null } : null
  }

  /** Returns every install of the name, retired ones included, oldest first. */
  function all(accountId: string, agentId: string): string[] {
    return findAll.all(accountId, agentId).map(({ agent_uid }) => agent_uid)
  }

  /** Returns the agents' names by their installs, retired ones included, the oldest install first. */
  function names(accountId: string): Map<string, string> {
    return new Map(findNames.all(accountId).map(({ agent_uid, agent_id }) => [agent_uid, agent_id]))
  }

  /** Returns the credentials that work, of one name or of all names. */
  function liveCredentials(accountId: string, agentId: string | undefined, now: number): CredentialRow[] {
    const rows =
      agentId === undefined ? findUnended.all(accountId, now) : findUnendedOfName.all(accountId, now, agentId)
    return rows.filter((row) => isLive(row, now))
  }

  /** Returns the installs with a credential that works, of one name or of all names. */
  function live(accountId: string, agentId: string | undefined, now: number): string[] {
    return [...new Set(liveCredentials(accountId, agentId, now).map(({ agent_uid }) => agent_uid))]
  }

  /** Returns whether the install has a credential that works. */
  function isInstallLive(accountId: string, agentUid: string, now: number): boolean {
    return findUnrevoked.all(accountId, agentUid).some((row) => isLive(row, now))
  }

  /** Returns the install that a new credential for the name joins or begins. */
  function choose(accountId: string, agentId: string, now: number): string {
    const current = findCurrent.get(accountId, agentId)?.agent_uid
    if (current) {
      if (live(accountId, agentId, now).includes(current)) return current
      retire.run(now, current)
    }
    const begun = `agt_${base32(random(16))}`
    add.run(begun, accountId, agentId, now)
    return begun
  }

  return { find, all, names, live, liveCredentials, isInstallLive, choose }
}
