/** By these, rooms whose rows end with a session find the digests of the sessions' tokens. */

export const SESSIONS_SQL = 'SELECT token_hash FROM account_sessions'

/** Those of an account that weren't revoked. */
export function liveSessionsSql(accountId: string): string {
  return `${SESSIONS_SQL} WHERE account_id = ${accountId} AND revoked_at IS NULL`
}
