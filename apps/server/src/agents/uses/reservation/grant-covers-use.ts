import {
  type AccessGrant,
  grantEnd,
  type ItemInVault,
  type UncoveredPart,
  uncoveredPart,
  type VaultUse,
} from '@orvane-tavra/agent-broker'
import { AccessDeniedError, RevisionConflictError } from '../../../lib/refusals.ts'
import { isInternalVault } from '../../../records/targets.ts'

const MISMATCHES: Partial<Record<UncoveredPart, string>> = {
  agentId: 'grant agent mismatch',
  operation: 'operation not granted',
  purpose: 'purpose mismatch',
}

/**
 * Refuses a use that the grant doesn't cover at this time, with the first rule that it breaks.
 *
 * The decision has looked at much of this before, but only for the operation "USE", and it tells nobody which rule was
 * broken. `namedVaultId` is where the caller says that the target is.
 */
export function assertGrantCoversUse(
  grant: AccessGrant,
  use: VaultUse,
  namedVaultId: string | null | undefined,
  now: number,
  itemInVault: ItemInVault,
) {
  const uncovered = uncoveredPart(grant, use, itemInVault)
  if (uncovered === 'runId') throw new AccessDeniedError('child grant task mismatch')
  if (uncovered === 'grantRevision') throw new RevisionConflictError(grant.revision)
  const end = grantEnd(grant, now)
  if (end) throw new AccessDeniedError(`grant ${end}`)
  if (uncovered && uncovered !== 'target') {
    throw new AccessDeniedError(MISMATCHES[uncovered] ?? 'grant identity mismatch')
  }
  if (isInternalVault(use.targetId) || isInternalVault(namedVaultId ?? '')) {
    throw new AccessDeniedError('internal vault material is not agent accessible')
  }
  if (uncovered) throw new AccessDeniedError(`target outside ${grant.target.type} grant`)
}
