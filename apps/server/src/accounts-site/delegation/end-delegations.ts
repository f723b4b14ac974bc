/** What becomes of codes and handles when a session or an account ends, and when their own time is up. */
import { liveSessionsSql, SESSIONS_SQL } from '../../accounts/sessions/sessions-sql.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'

const REVOKE_HANDLES_OF_ENDED_SESSIONS = `
  UPDATE v1_delegations SET revoked_at = ?1
  WHERE account_id = ?2 AND revoked_at IS NULL AND parent_token_hash NOT IN (${liveSessionsSql('?2')})`

/** A handle never outlives the session that it was issued under. */
export function endDelegations(db: Database, accountId: string, now: number) {
  query(db, REVOKE_HANDLES_OF_ENDED_SESSIONS).run(now, accountId)
}

export function deleteDelegations(db: Database, accountId: string) {
  for (const table of ['v1_delegations', 'v1_codes', 'v1_parent_ids', 'v1_enrol_keys']) {
    query(db, `DELETE FROM ${table} WHERE account_id = ?`).run(accountId)
  }
}

/** Also deletes the public ids of sessions that are gone. No handle needs them, since none outlives its session. */
export function deleteExpiredDelegations(db: Database, now: number) {
  immediate(db, () => {
    for (const table of ['v1_delegations', 'v1_codes']) query(db, `DELETE FROM ${table} WHERE expires_at <= ?`).run(now)
    db.exec(`DELETE FROM v1_parent_ids WHERE token_hash NOT IN (${SESSIONS_SQL})`)
  })
}
