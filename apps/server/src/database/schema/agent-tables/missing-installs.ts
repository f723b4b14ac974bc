import { randomBytes } from 'node:crypto'
import { base32 } from '../../../lib/base32.ts'
import type { Database } from '../../open-database.ts'
import { query } from '../../query.ts'

interface AgentName {
  account_id: string
  agent_id: string
  live: 0 | 1
}

const FIND_NAMES = `
  SELECT account_id, agent_id, max(
    revoked_at IS NULL AND expires_at > ?1 AND coalesce(overlap_until > ?1, 1) AND
    stop_epoch_at_issue = agent_stop_epoch
  ) AS live
  FROM v1_agent_credentials JOIN accounts ON accounts.id = account_id
  WHERE agent_uid IS NULL GROUP BY account_id, agent_id`

/**
 * Gives credentials from before there were installs one install for each agent's name. If none of them works any more,
 * the install is retired, and a new credential for the name begins another one.
 */
export function beginMissingInstalls(db: Database) {
  const now = Date.now()
  const addInstall = query(db, 'INSERT INTO v1_agents VALUES (?, ?, ?, ?, ?)')
  const join = query(
    db,
    'UPDATE v1_agent_credentials SET agent_uid = ? WHERE account_id = ? AND agent_id = ? AND agent_uid IS NULL',
  )
  for (const { account_id, agent_id, live } of query<AgentName>(db, FIND_NAMES).all(now)) {
    const agentUid = `agt_${base32(randomBytes(16))}`
    addInstall.run(agentUid, account_id, agent_id, now, live ? null : now)
    join.run(agentUid, account_id, agent_id)
  }
}
