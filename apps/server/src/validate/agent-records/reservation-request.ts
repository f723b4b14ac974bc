import type { AgentUseReservationRequest } from '@orvane-tavra/web-core/records'
import {
  assertKeyId,
  assertOpaqueId,
  isPlainObject,
  isPositiveSafeInteger,
  rejectUnexpected,
  ValidationError,
} from '../checks.ts'
import { assertOpaqueIds, assertOperation, assertPurpose, assertTargetType } from './shared-forms.ts'

const REQUEST_FIELDS = [
  'expectedRevision',
  'agentId',
  'runId',
  'operation',
  'targetType',
  'targetId',
  'targetVaultId',
  'purpose',
  'inputDigest',
]

/** Accepts the request to spend one use of a grant, as a companion sends it on its owner's session. */
export function assertAgentUseReservationRequest(body: unknown): asserts body is AgentUseReservationRequest {
  if (!isPlainObject(body)) throw new ValidationError('reservation request is required')
  rejectUnexpected(body, REQUEST_FIELDS)
  // A digest is written like the id of a key: "sha256:" and 64 hexadecimal digits.
  if (body.inputDigest !== undefined) assertKeyId(body.inputDigest, 'inputDigest')
  if (!isPositiveSafeInteger(body.expectedRevision)) throw new ValidationError('expectedRevision is invalid')
  assertOpaqueIds(body, ['agentId', 'runId'])
  assertOperation(body.operation)
  assertTargetType(body.targetType)
  assertOpaqueId(body.targetId, 'targetId')
  if (body.targetVaultId != null) assertOpaqueId(body.targetVaultId, 'targetVaultId')
  assertPurpose(body.purpose)
}
