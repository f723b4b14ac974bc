/** What is kept of a use so that it can be proven, and which uses can't be. */
import {
  type AccessGrant,
  destinationBound,
  redactForPersistence,
  type UseSnapshot,
  type VaultApproval,
} from '@orvane-tavra/agent-broker'
import type { PassportMode } from '../../access/decision/decision-lookups.ts'
import type { UseRow } from '../use-table.ts'

/** All of it comes from the server's own records, and none from the agent. */
export interface CapturedUse {
  /** As it was before the use. */
  grant: AccessGrant
  request: UseSnapshot['request']
  principal: UseSnapshot['principal']
  /** `passportMode` is what the install's passport says about the item. */
  policy: UseSnapshot['policy'] & { passportMode: PassportMode | null }
  reservation: UseSnapshot['reservation']
  /** The approvals that the use has consumed. */
  approval: VaultApproval | null
  capApproval: VaultApproval | null
}

export type UnsupportedReason =
  | 'UNSUPPORTED_PASSPORT_POLICY'
  | typeof UNSUPPORTED_DESTINATION_BOUND_GRANT
  | 'UNSUPPORTED_DELEGATED_GRANT'
  | 'UNSUPPORTED_GRANT_SCOPE'
  | 'UNSUPPORTED_GRANT_OPERATIONS'
  | 'UNCONSUMED_APPROVAL_REFERENCE'
  | 'REDACTION_ALTERED_METADATA'

export const UNSUPPORTED_DESTINATION_BOUND_GRANT = 'UNSUPPORTED_DESTINATION_BOUND_GRANT'

/** Every proof has these fields and no others, whatever fields grants may get. */
const GRANT_FIELDS = [
  'kind',
  'version',
  'id',
  'ownerUserId',
  'agentId',
  'target',
  'operations',
  'purpose',
  'expiresAt',
  'maxUses',
  'usedCount',
  'approvalMode',
  'status',
  'revision',
  'createdAt',
  'updatedAt',
  'category',
] as const

const APPROVAL_FIELDS = [
  'id',
  'grantId',
  'grantRevision',
  'ownerUserId',
  'agentId',
  'runId',
  'operation',
  'targetType',
  'targetId',
  'purpose',
  'status',
  'createdAt',
  'decidedAt',
  'consumedAt',
] as const

/** Returns the snapshot of a use, or why there can be none. */
export function snapshotOf(captured: CapturedUse, use: UseRow): UseSnapshot | UnsupportedReason {
  const reason = findUnsupported(captured, use)
  if (reason) return reason
  const { grant, request, principal, policy, reservation, approval, capApproval } = captured
  const snapshot = {
    grant: { ...pick(grant, GRANT_FIELDS), target: pick(grant.target, ['type', 'id']) },
    request: pick(request, ['ownerUserId', 'agentId', 'itemId', 'purpose', 'runId', 'operation']),
    principal: pick(principal, ['userId', 'agentId', 'hosted']),
    policy: pick(policy, ['strictMode', 'categoriesMode']),
    reservation: pick(reservation, ['reservedAt', 'useOrdinal', 'grantRevision']),
    approval: approval ? pick(approval, APPROVAL_FIELDS) : null,
    capApproval: capApproval ? pick(capApproval, APPROVAL_FIELDS) : null,
  } as UseSnapshot
  // Receipts are redacted before they are signed, so this snapshot would never fit its receipt.
  const isRedacted = JSON.stringify(redactForPersistence(snapshot)) !== JSON.stringify(snapshot)
  return isRedacted ? 'REDACTION_ALTERED_METADATA' : snapshot
}

function findUnsupported({ grant, policy, approval, capApproval }: CapturedUse, use: UseRow): UnsupportedReason | null {
  if (policy.passportMode !== null) return 'UNSUPPORTED_PASSPORT_POLICY'
  if (destinationBound(grant)) return UNSUPPORTED_DESTINATION_BOUND_GRANT
  if (grant.parentGrantId !== undefined) return 'UNSUPPORTED_DELEGATED_GRANT'
  if (grant.target.type !== 'item' || !grant.expiresAt) return 'UNSUPPORTED_GRANT_SCOPE'
  if (grant.operations.join() !== 'USE') return 'UNSUPPORTED_GRANT_OPERATIONS'
  const areConsumed = isConsumed(approval, use.approval_id) && isConsumed(capApproval, use.cap_approval_id)
  return areConsumed ? null : 'UNCONSUMED_APPROVAL_REFERENCE'
}

/** Whether this is the approval that the use names, and the use has consumed it. */
function isConsumed(approval: VaultApproval | null, usedId: string | null): boolean {
  if (!approval) return usedId === null
  return approval.id === usedId && approval.status === 'consumed' && approval.consumedAt !== null
}

function pick<Source extends object, Field extends keyof Source>(source: Source, fields: readonly Field[]) {
  return structuredClone(Object.fromEntries(fields.map((field) => [field, source[field]]))) as Pick<Source, Field>
}
