/** Whether a grant is revoked or expired, as `grantEnd` says of its record. `now` is in milliseconds. */
export function grantHasEndedSql(grantId: string, now: string): string {
  return `EXISTS (
    SELECT 1 FROM vault_access_grants
    WHERE id = ${grantId} AND (status = 'revoked' OR unixepoch(expires_at, 'subsec') * 1000 <= ${now}))`
}
