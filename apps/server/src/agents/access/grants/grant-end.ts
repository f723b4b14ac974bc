import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { expiryMs } from './expiry.ts'

type Ends = Pick<AccessGrant, 'status' | 'expiresAt' | 'usedCount' | 'maxUses'>

/** Returns the first reason why a grant can't be used any more, or null while it can. `now` is in milliseconds. */
export function grantEnd({ status, expiresAt, usedCount, maxUses }: Ends, now: number) {
  if (status !== 'active') return 'revoked'
  // Written this way round, an expiry that can't be read ends the grant.
  const isValid = expiryMs(expiresAt) > now
  if (!isValid) return 'expired'
  return Number.isSafeInteger(usedCount) && usedCount < maxUses ? null : 'exhausted'
}

/** Whether a grant is revoked or expired. `now` is in milliseconds. */
export function grantHasEndedSql(grantId: string, now: string): string {
  return `EXISTS (
    SELECT 1 FROM vault_access_grants
    WHERE id = ${grantId} AND (status = 'revoked' OR unixepoch(expires_at, 'subsec') * 1000 <= ${now}))`
}

export function isUsable(grant: Ends, now: number): boolean {
  return grantEnd(grant, now) === null
}
