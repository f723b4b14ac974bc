/**
 * How many grants an account can have: enough for the largest passports of several apps. Once there are so many, the
 * oldest that have ended make room for new ones. An agent that hands parts of its grants on leaves hundreds a day.
 */
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { StorageLimitError } from '../../../lib/refusals.ts'

export const MAX_GRANTS = 30_000
/** Counting and looking for old grants takes some ten milliseconds, so it is done once for so many new ones. */
const AT_ONCE = 3000
/** Owners whose count is remembered. */
const MAX_REMEMBERED = 10_000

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

export function createGrantLimit(db: Database) {
  const countAll = query<{ count: number }>(
    db,
    'SELECT count(*) AS count FROM vault_access_grants WHERE owner_user_id = ?',
  )
  const forgetEnded = query(db, FORGET_ENDED)
  /** How many more grants an owner can store before they are counted again. */
  const left = new Map<string, number>()

  /** Needs the transaction that stores a new grant. `at` is an ISO time. */
  return function makeRoom(ownerUserId: string, at: string) {
    const room = left.get(ownerUserId) || findRoom(ownerUserId, at)
    if (room <= 0) {
      throw new StorageLimitError(
        `Your agents have ${MAX_GRANTS.toLocaleString('en')} grants, the most that is possible. Revoke some first.`,
      )
    }
    if (left.size >= MAX_REMEMBERED) left.clear()
    left.set(ownerUserId, room - 1)
  }

  function findRoom(ownerUserId: string, at: string): number {
    const room = MAX_GRANTS - countAll.get(ownerUserId)!.count
    if (room > 0) return Math.min(room, AT_ONCE)
    const { changes: forgotten } = forgetEnded.run(ownerUserId, at)
    // An account that has far more from before the limit gets below it grant by grant.
    return forgotten > 0 ? Math.max(room + forgotten, 1) : 0
  }
}
