/**
 * How fast the agents of an account go, and which of them are paused.
 *
 * An agent is counted by its name, over all its installs and grants. A pause has no end of its own: the owner lets the
 * agent go on.
 */
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'

const MINUTE_MS = 60_000

export function createAgentSpeed(db: Database) {
  const deleteOld = query(db, 'DELETE FROM tavra_agent_cap_uses WHERE account_id = ? AND used_at <= ?')
  const count = query<{ uses: number }>(
    db,
    'SELECT count(*) AS uses FROM tavra_agent_cap_uses WHERE account_id = ? AND agent_id = ? AND used_at <= ?',
  )
  const insertUse = query(db, 'INSERT INTO tavra_agent_cap_uses (account_id, agent_id, used_at) VALUES (?, ?, ?)')
  const deleteUses = query(db, 'DELETE FROM tavra_agent_cap_uses WHERE account_id = ? AND agent_id = ?')
  const findPause = query<{ paused_at: number }>(
    db,
    'SELECT paused_at FROM tavra_agent_cap_pauses WHERE account_id = ? AND agent_id = ?',
  )
  const insertPause = query(
    db,
    'INSERT INTO tavra_agent_cap_pauses (account_id, agent_id, paused_at) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  )
  const deletePause = query(db, 'DELETE FROM tavra_agent_cap_pauses WHERE account_id = ? AND agent_id = ?')

  return {
    /** Forgets the uses of all the account's agents that are a minute old. Only those of the last minute stay. */
    forgetOldUses: (accountId: string, now: number) => void deleteOld.run(accountId, now - MINUTE_MS),
    /** Leaves out what was used while the clock was far ahead. */
    countUses: (accountId: string, agentId: string, now: number) => count.get(accountId, agentId, now)?.uses ?? 0,
    addUse: (accountId: string, agentId: string, now: number) => void insertUse.run(accountId, agentId, now),

    /** Returns the time at which the agent was paused, or null when it isn't. */
    pausedAt: (accountId: string, agentId: string) => findPause.get(accountId, agentId)?.paused_at ?? null,
    isPaused: (accountId: string, agentId: string) => findPause.get(accountId, agentId) !== undefined,
    /** An agent that is paused already stays paused since then. */
    pause: (accountId: string, agentId: string, now: number) => void insertPause.run(accountId, agentId, now),
    /** Ends the pause, and the agent's uses are counted from zero. */
    resume(accountId: string, agentId: string) {
      deletePause.run(accountId, agentId)
      deleteUses.run(accountId, agentId)
    },
  }
}
