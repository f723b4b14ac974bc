/*
 * Checks a requested use against one grant and throws at the first mismatch, so a plain return
 * means that the grant covers the use. The grant's revision, status, expiry and count come before
 * agent, operation and purpose. The target comes last, and only a vault grant needs `itemInVault`
 * for it. Nothing is written here, so passing the check doesn't count the use.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { AccessDeniedError, RevisionConflictError } from '../../lib/refusals.ts'
import { expiryMs } from '../grants/expiry.ts'
import type { ItemInVault } from '../lineage/child-grants.ts'
import { isInternalVault } from '../targets.ts'
import type { ReservationRequest } from './reservation-types.ts'

/** Refuses a use that the grant doesn't cover at this time, with the first rule that it breaks. */
export function assertGrantCoversUse(
  grant: AccessGrant,
  request: ReservationRequest,
  now: number,
  itemInVault: ItemInVault,
) {
  // A grant without a `taskRunId` isn't tied to a run.
  if (grant.taskRunId !== undefined && grant.taskRunId !== request.runId) {
    throw new AccessDeniedError('child grant task mismatch')
  }
  // This comes before the status, so a caller with an old revision gets a conflict with the
  // present one, even when the grant has been revoked.
  if (grant.revision !== request.expectedRevision) throw new RevisionConflictError(grant.revision)
  if (grant.status !== 'active') throw new AccessDeniedError('grant revoked')
  // A grant that expires exactly at `now` has already ended. The negated comparison also refuses
  // NaN.
  if (!(expiryMs(grant.expiresAt) > now)) throw new AccessDeniedError('grant expired')
  // With `maxUses` 5, a count of 4 passes and a count of 5 is refused.
  if (!(grant.usedCount < grant.maxUses)) throw new AccessDeniedError('grant exhausted')
  if (grant.agentId !== request.agentId) throw new AccessDeniedError('grant agent mismatch')
  if (!grant.operations.includes(request.operation)) throw new AccessDeniedError('operation not granted')
  if (grant.purpose !== request.purpose) throw new AccessDeniedError('purpose mismatch')
  assertTargetCovered(grant, request, itemInVault)
}

function assertTargetCovered(
  { target }: AccessGrant,
  { targetType, targetId, targetVaultId }: ReservationRequest,
  itemInVault: ItemInVault,
) {
  // Checked ahead of the grant's target, so even a grant for an internal vault itself doesn't open
  // it.
  if (isInternalVault(targetId) || isInternalVault(targetVaultId ?? '')) {
    throw new AccessDeniedError('internal vault material is not agent accessible')
  }
  // The type counts too: an item that has the same id as the vault isn't the vault.
  const isTargetItself = targetType === target.type && targetId === target.id
  if (target.type === 'item') {
    if (!isTargetItself) throw new AccessDeniedError('target outside item grant')
    return
  }
  if (targetType !== 'item' && targetType !== 'vault') throw new AccessDeniedError('invalid target type')
  // Where the item is counts, not where the caller says it is.
  const isInside = targetType === 'item' && itemInVault(targetId, target.id)
  if (!isTargetItself && !isInside) throw new AccessDeniedError('target outside vault grant')
}
