/**
 * How many grants an account can have: enough for the largest passports of several apps. A grant counts as one, and a long one,
 * such as for hundreds of websites, as many as it has kilobytes. Once there are so many, the oldest that have ended make room
 * for new ones. An agent that hands parts of its grants on leaves hundreds a day.
 */
import type { Database } from '../../../database/open-database.ts'
import { query, sharedQuery } from '../../../database/query.ts'
import { StorageLimitError } from '../../../lib/refusals.ts'
import { finish, type Steps } from '../../../lib/steps.ts'

export const MAX_GRANTS = 30_000
const REFUSAL = `Your agents can't have more grants. There is room for ${MAX_GRANTS.toLocaleString('en')}, and one for many websites counts as several. Revoke some first.`
/** Looking for old grants takes some ten milliseconds, and so does deleting this many. */
const AT_ONCE = 3000

/**
 * Whoever reads a grant that was handed on also reads the one above it, so that one stays for as long. Clients write times
 * in several ways, so their texts can't be compared.
 */
const FORGET_ENDED = `
  DELETE FROM vault_access_grants WHERE id IN (
    SELECT id FROM vault_access_grants AS ended
    WHERE owner_user_id = ?1 AND (status <> 'active' OR used_count >= max_uses OR unixepoch(expires_at) < unixepoch(?2))
      AND NOT EXISTS (
        SELECT 1 FROM vault_access_grants AS child
        WHERE child.owner_user_id = ?1 AND json_extract(child.record_json, '$.parentGrantId') = ended.id)
    ORDER BY updated_at LIMIT ${AT_ONCE})`

/**
 * Returns for how many the owner's grants count, or those under one agent's name. Two indexes hold all that this needs, so it
 * takes half a millisecond.
 */
export function weighGrants(db: Database, ownerUserId: string, agentId?: string): number {
  const whose = `FROM vault_access_grants WHERE owner_user_id = ?${agentId === undefined ? '' : ' AND agent_id = ?'}`
  const count = `SELECT count(*) AS weight ${whose}`
  const countMore = `SELECT total(octet_length(record_json) / 1000) AS weight ${whose} AND octet_length(record_json) >= 1000`
  const values = agentId === undefined ? [ownerUserId] : [ownerUserId, agentId]
  const [weight, more] = [count, countMore].map(
    (sql) => sharedQuery<{ weight: number }>(db, sql).get(...values)!.weight,
  )
  return weight! + more!
}

export function weightOf(recordJson: string): number {
  return 1 + Math.floor(Buffer.byteLength(recordJson) / 1000)
}

export function createGrantLimit(db: Database) {
  const forgetEnded = query(db, FORGET_ENDED)

  /** Forgets grants that have ended until there is room for new ones of this weight, or none is left. `at` is an ISO time. */
  function* makeRoom(ownerUserId: string, weight: number, at: string): Steps<void> {
    while (!hasRoom(ownerUserId, weight) && forgetEnded.run(ownerUserId, at).changes > 0) yield
  }

  /** Needs the transaction that then stores new grants of this weight together. */
  function assertRoom(ownerUserId: string, weight: number, at: string) {
    finish(makeRoom(ownerUserId, weight, at))
    if (!hasRoom(ownerUserId, weight)) throw new StorageLimitError(REFUSAL)
  }

  function hasRoom(ownerUserId: string, weight: number): boolean {
    return weighGrants(db, ownerUserId) + weight <= MAX_GRANTS
  }

  return { makeRoom, assertRoom }
}
