import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { AccessDeniedError } from '../../../lib/refusals.ts'
import { LINEAGE_FIELDS } from '../../../validate/agent-records/grant-record.ts'
import { expiryMs } from './expiry.ts'

const FIXED_FIELDS = [
  'kind',
  'version',
  'id',
  'ownerUserId',
  'agentId',
  'purpose',
  'approvalMode',
  'category',
  'allowedOrigins',
  'allowedHosts',
  'createdAt',
  ...LINEAGE_FIELDS,
  'unmetered',
] as const

/**
 * Refuses an update that lets the agent do anything that it couldn't do before. More access needs a new grant, and so a
 * new decision of the owner.
 */
export function assertGrantUpdateOnlyNarrows(existing: AccessGrant, next: AccessGrant) {
  const mustHold = (holds: boolean, refusal: string) => {
    if (!holds) throw new AccessDeniedError(refusal)
  }

  mustHold(existing.status !== 'revoked', 'revoked grants are final')
  for (const field of FIXED_FIELDS) {
    // As JSON, a list must keep its order, and null isn't the same as a field that is missing.
    mustHold(JSON.stringify(next[field]) === JSON.stringify(existing[field]), `grant ${field} cannot change`)
  }
  mustHold(
    (next.spendPerUseCents ?? 0) === (existing.spendPerUseCents ?? 0),
    'grant spend amount cannot change; create a new grant',
  )
  mustHold(
    isWithin(next.dailySpendLimitCents, existing.dailySpendLimitCents),
    'grant daily spend cap can only decrease',
  )
  mustHold(next.signedUse === existing.signedUse, 'grant signedUse cannot change')
  mustHold(isWithin(next.missionBudgetCents, existing.missionBudgetCents), 'grant lifetime budget can only decrease')
  mustHold(
    next.target.type === existing.target.type && next.target.id === existing.target.id,
    'grant target cannot change',
  )
  mustHold(
    next.operations.every((operation) => existing.operations.includes(operation)),
    'grant operations can only be removed',
  )
  mustHold(next.maxUses <= existing.maxUses, 'grant maxUses can only decrease')
  mustHold(expiryMs(next.expiresAt) <= expiryMs(existing.expiresAt), 'grant expiry can only move earlier')
}

/** A limit that is missing doesn't limit. */
function isWithin(limit: number | undefined, former: number | undefined): boolean {
  return (limit ?? Number.POSITIVE_INFINITY) <= (former ?? Number.POSITIVE_INFINITY)
}
