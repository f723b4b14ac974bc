import type { AccessGrant } from '@orvane-tavra/agent-broker'

/** Returns "active", "expired", "used up" or "revoked". A grant ends by itself, and its stored status then stays "active". */
export function grantState({ status, expiresAt, maxUses, usedCount }: AccessGrant, now: number): string {
  if (status !== 'active') return status
  if (expiresAt && Date.parse(expiresAt) <= now) return 'expired'
  return usedCount >= maxUses ? 'used up' : 'active'
}
