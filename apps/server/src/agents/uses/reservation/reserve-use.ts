/**
 * The moment a grant is spent.
 *
 * One use is checked against the grant as it is now and against everything that the grant was handed on from. It is
 * charged to the owner's limits and counted on the grant and on each of its ancestors, all in one transaction. So
 * everything below a grant shares its uses and its budget.
 *
 * Whether the owner has to approve the use was decided before: see agents/access/decision.
 */
import type { AccessGrant, ItemInVault } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../database/open-database.ts'
import { immediateKeeping } from '../../../database/transaction.ts'
import { AccessDeniedError } from '../../../lib/refusals.ts'
import { itemIsInVault } from '../../../records/targets.ts'
import type { GrantStore } from '../../access/grants/grant-store.ts'
import { accountSignedOnly } from '../../access/intent-keys/signed-only.ts'
import { assertLineageLive, grantLineage } from '../../access/lineage/child-grants.ts'
import { AccountCapRefusal } from '../caps/account-cap-refusal.ts'
import { assertGrantCoversUse } from './grant-covers-use.ts'
import { createMissionBudgets } from './mission-budgets.ts'
import { requestedUse } from './requested-use.ts'
import type { AccountCaps, Reservation, ReservationContext, ReservationRequest } from './reservation-types.ts'
import { SignedUseRefusal } from './signed-use-refusal.ts'

interface ReservationParts {
  db: Database
  grants: Pick<GrantStore, 'get' | 'countUse'>
  caps: AccountCaps
  now: () => number
}

export type ReserveUse = ReturnType<typeof createReservation>

/** Returns the function that spends one use of a grant. */
export function createReservation({ db, grants, caps, now: clock }: ReservationParts) {
  const missionBudgets = createMissionBudgets(db)

  /** A refusal by the owner's limits is committed with what it has recorded. Any other failure leaves nothing. */
  function reserveUse(
    ownerUserId: string,
    grantId: string,
    request: ReservationRequest,
    context: ReservationContext = {},
  ): Reservation {
    const spend = () => spendUse(ownerUserId, grantId, request, context)
    // In a transaction of the caller it is the caller who commits such a refusal.
    return db.isTransaction ? spend() : immediateKeeping(db, (error) => error instanceof AccountCapRefusal, spend)
  }

  function spendUse(
    ownerUserId: string,
    grantId: string,
    request: ReservationRequest,
    { now = clock(), allowDelegated = false, signedIntent = null, ...forReceipt }: ReservationContext,
  ): Reservation {
    if (!Number.isSafeInteger(now) || now < 0) throw new TypeError('invalid reservation clock')
    const grant = grants.get(ownerUserId, grantId)
    if (!grant) throw new AccessDeniedError('grant unavailable')
    if (grant.parentGrantId && !allowDelegated) throw new AccessDeniedError('child grants require atomic agent use')

    const itemInVault: ItemInVault = (itemId, vaultId) => itemIsInVault(db, ownerUserId, itemId, vaultId)
    const lineage = grantLineage({ getAgentGrant: grants.get }, ownerUserId, grant)
    if (grant.parentGrantId) assertLineageLive(lineage, now, itemInVault)
    const use = requestedUse(ownerUserId, grantId, request)
    assertGrantCoversUse(grant, use, request.targetVaultId, now, itemInVault)

    // The dearest grant of the lineage sets the price: handing a grant on never makes its uses cheaper.
    const cost = Math.max(...lineage.map(centsPerUse))
    assertSignedAsRequired(lineage, signedIntent, cost, accountSignedOnly(db, ownerUserId))
    missionBudgets.assertWithin(lineage, cost)

    const charged = cost > centsPerUse(grant) ? { ...grant, spendPerUseCents: cost } : grant
    const intentSummary = signedIntent?.summary ?? null
    const accountCap = caps.reserve(charged, request, { ...forReceipt, now, lineage, intentSummary })
    missionBudgets.charge(lineage, cost)

    const usedAt = new Date(now).toISOString()
    const used = grants.countUse(grant, usedAt)
    if (!used) throw new AccessDeniedError('grant changed before execution')
    for (const ancestor of lineage.slice(1)) {
      if (!grants.countUse(ancestor, usedAt)) throw new AccessDeniedError('ancestor changed before execution')
    }
    return {
      grant: used,
      accountCap,
      ...(accountCap.stepUpApprovalId && { approvalConsumed: true }),
      useOrdinal: used.usedCount,
      reservationId: `use-${grantId}-${used.usedCount}`,
    }
  }

  return reserveUse
}

function assertSignedAsRequired(
  lineage: readonly AccessGrant[],
  signedIntent: ReservationContext['signedIntent'],
  cost: number,
  isAccountSignedOnly: boolean,
) {
  const isSignedLineage = lineage.some(({ signedUse }) => signedUse)
  if (!signedIntent) {
    if (isSignedLineage || isAccountSignedOnly) throw new SignedUseRefusal('signed_use_required')
    return
  }
  if (!isSignedLineage) throw new SignedUseRefusal('grant_not_signed_use')
  if (signedIntent.maxSpendCents < cost) throw new SignedUseRefusal('cost_above_signed_max')
}

function centsPerUse({ spendPerUseCents = 0 }: AccessGrant): number {
  return spendPerUseCents
}
