import type { VaultUse } from '@orvane-tavra/agent-broker'
import type { ReservationRequest } from './reservation-types.ts'

/** Returns the use that a caller asks for, under the revision of the grant that the caller has read. */
export function requestedUse(
  ownerUserId: string,
  grantId: string,
  { expectedRevision, agentId, runId, operation, targetType, targetId, purpose }: ReservationRequest,
  inputSummary: VaultUse['inputSummary'] = {},
): VaultUse {
  const asked = { agentId, runId, operation, targetType, targetId, purpose, inputSummary }
  return { ownerUserId, grantId, grantRevision: expectedRevision, ...asked }
}
