import { type AccessGrant, hostListNarrows, type ItemInVault, isTargetWithin } from '@orvane-tavra/agent-broker'
import { GRANT_SCOPE_FIELDS } from '../../../validate/agent-records/grant-record.ts'
import { expiryMs } from '../grants/expiry.ts'

/** Returns the copy of a grant that the receipt of a delegation keeps. */
export function grantScope(grant: AccessGrant): Partial<AccessGrant> {
  const present = GRANT_SCOPE_FIELDS.filter((field) => grant[field] !== undefined)
  return structuredClone(Object.fromEntries(present.map((field) => [field, grant[field]])))
}

/**
 * Returns whether a child grant allows nothing that its parent doesn't allow too. `itemInVault` must ask the owner's own
 * items, never the agent.
 */
export function scopeOnlyNarrows(
  parent: AccessGrant | null | undefined,
  child: AccessGrant | null | undefined,
  itemInVault?: ItemInVault,
): boolean {
  if (!parent || !child || !Array.isArray(parent.operations)) return false
  return (
    child.ownerUserId === parent.ownerUserId &&
    child.purpose === parent.purpose &&
    child.category === parent.category &&
    isPartOf(child.operations, parent.operations) &&
    isTargetWithin(parent.target, child.target, itemInVault) &&
    // Without lists a grant only serves the item's own site, so a list of its own would give the child more.
    (parent.allowedOrigins
      ? isPartOf(child.allowedOrigins, parent.allowedOrigins)
      : child.allowedOrigins === undefined) &&
    (parent.allowedHosts
      ? hostListNarrows(parent.allowedHosts, child.allowedHosts)
      : child.allowedHosts === undefined) &&
    (child.approvalMode === 'per_use' || (child.approvalMode === 'none' && parent.approvalMode !== 'per_use')) &&
    expiryMs(child.expiresAt) <= expiryMs(parent.expiresAt) &&
    Number.isSafeInteger(child.maxUses) &&
    Number.isSafeInteger(parent.maxUses) &&
    child.maxUses >= 1 &&
    child.maxUses <= parent.maxUses
  )
}

function isPartOf<T>(part: readonly T[] | undefined, whole: readonly T[]): boolean {
  return Array.isArray(part) && part.length > 0 && part.every((entry) => whole.includes(entry))
}
