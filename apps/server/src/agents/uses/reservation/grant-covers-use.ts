import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { AccessDeniedError, RevisionConflictError } from '../../../lib/refusals.ts'
import { isInternalVault } from '../../../records/targets.ts'
import { grantEnd } from '../../access/grants/grant-end.ts'
import type { ItemInVault } from '../../access/lineage/child-grants.ts'
import type { ReservationRequest } from './reservation-types.ts'

/**
 * Refuses a use that the grant doesn't cover at this time, with the first rule that it breaks.
 *
 * The decision has looked at much of this before, but only for the operation "USE", and it tells nobody which rule was
 * broken.
 */
export function assertGrantCoversUse(
  grant: AccessGrant,
  request: ReservationRequest,
  now: number,
  itemInVault: ItemInVault,
) {
  if (grant.taskRunId !== undefined && grant.taskRunId !== request.runId) {
    throw new AccessDeniedError('child grant task mismatch')
  }
  if (grant.revision !== request.expectedRevision) throw new RevisionConflictError(grant.revision)
  const end = grantEnd(grant, now)
  if (end) throw new AccessDeniedError(`grant ${end}`)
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
  if (isInternalVault(targetId) || isInternalVault(targetVaultId ?? '')) {
    throw new AccessDeniedError('internal vault material is not agent accessible')
  }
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
