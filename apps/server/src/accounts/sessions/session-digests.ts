/** The digests of session tokens, as pieces of SQL for rooms whose rows end with a session. */

export const SESSION_DIGESTS = 'SELECT token_hash FROM account_sessions'

/** Of an account's sessions that weren't revoked. `accountId` is a parameter of the statement. */
export function liveSessionDigests(accountId: string): string {
  return `${SESSION_DIGESTS} WHERE account_id = ${accountId} AND revoked_at IS NULL`
}
