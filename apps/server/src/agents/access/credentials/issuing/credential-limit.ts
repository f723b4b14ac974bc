/**
 * How many credentials an account can have. Beyond that, those that ended first make room for new ones.
 *
 * An install goes with its last credential. Its grants stay its own, so no later install of the same name gets them. Other
 * grants under a name may have been given for any install of that name. They end with the last one.
 */
import type { Database } from '../../../../database/open-database.ts'
import { query } from '../../../../database/query.ts'
import { StorageLimitError } from '../../../../lib/refusals.ts'
import { revokeGrantsOfName } from '../../grants/grant-store.ts'

export const MAX_CREDENTIALS = 3000
/** So many go at once. That takes a few milliseconds. */
const AT_ONCE = 100

const FORGET_ENDED = `
  DELETE FROM v1_agent_credentials WHERE credential_id IN (
    SELECT credential_id FROM v1_agent_credentials
    WHERE account_id = ?1 AND (revoked_at IS NOT NULL OR expires_at <= ?2 OR overlap_until <= ?2)
    ORDER BY coalesce(revoked_at, overlap_until, expires_at) LIMIT ${AT_ONCE})
  RETURNING agent_uid`

const FORGET_INSTALL = `
  DELETE FROM v1_agents
  WHERE agent_uid = ?1 AND NOT EXISTS (SELECT 1 FROM v1_agent_credentials WHERE agent_uid = ?1)
  RETURNING agent_id`

export function createCredentialLimit(db: Database) {
  const countAll = query<{ count: number }>(
    db,
    'SELECT count(*) AS count FROM v1_agent_credentials WHERE account_id = ?',
  )
  const forgetEnded = query<{ agent_uid: string }>(db, FORGET_ENDED)
  const forgetInstall = query<{ agent_id: string }>(db, FORGET_INSTALL)
  const findInstall = query(db, 'SELECT 1 FROM v1_agents WHERE account_id = ? AND agent_id = ?')

  /** Needs the transaction that has stored a new credential. */
  return function makeRoom(accountId: string, now: number) {
    if (countAll.get(accountId)!.count <= MAX_CREDENTIALS) return
    const forgotten = new Set(forgetEnded.all(accountId, now).map(({ agent_uid }) => agent_uid))
    if (forgotten.size === 0) {
      throw new StorageLimitError(
        `Your agents have ${MAX_CREDENTIALS.toLocaleString('en')} credentials, the most that is possible. Revoke some first.`,
      )
    }
    const names = new Set([...forgotten].map((agentUid) => forgetInstall.get(agentUid)?.agent_id))
    for (const agentId of names) {
      if (agentId === undefined || findInstall.get(accountId, agentId)) continue
      revokeGrantsOfName(db, accountId, agentId, new Date(now).toISOString())
    }
  }
}
