/**
 * How many sessions an account can have. Beyond that, the ones that have ended make room for a new one, and then the one
 * that was unused for longest. Nobody is refused a sign-in for this: they may want to stop their agents.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

/** A program that signs in every quarter of an hour, and never out, has fewer within the lifetime of a session. */
export const MAX_SESSIONS = 3000
/** An account may have far more from before there was a limit. */
const AT_ONCE = 500

const MAKE_ROOM = `
  DELETE FROM account_sessions WHERE token_hash IN (
    SELECT token_hash FROM account_sessions WHERE account_id = ?
    ORDER BY revoked_at IS NULL, last_used_at LIMIT ?)`

export function createSessionLimit(db: Database) {
  const countAll = query<{ count: number }>(db, 'SELECT count(*) AS count FROM account_sessions WHERE account_id = ?')
  const makeRoom = query(db, MAKE_ROOM)

  /** Needs the transaction that stores the next session. Returns whether any had to go. */
  return function makeRoomForSession(accountId: string): boolean {
    const tooMany = countAll.get(accountId)!.count + 1 - MAX_SESSIONS
    return tooMany > 0 && makeRoom.run(accountId, Math.min(tooMany, AT_ONCE)).changes > 0
  }
}
