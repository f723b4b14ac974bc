/*
 * Narrows an unknown value to an ExecutionReceipt of the given owner, or throws a ValidationError
 * at the first rule it breaks. The fields, kind and version are settled first, then the ids and
 * the owner, then the single values. Optional values are checked only when they are neither null
 * nor missing.
 */
import type { ExecutionReceipt } from '@orvane-tavra/agent-broker'
import {
  assertOneOf,
  assertOpaqueId,
  isPlainObject,
  isPositiveSafeInteger,
  rejectUnexpected,
  ValidationError,
} from '../checks.ts'
import {
  assertOpaqueIds,
  assertOperation,
  assertPurpose,
  assertSafeText,
  assertTargetType,
  assertTimestamp,
  assertUseOrdinal,
} from './shared-forms.ts'

/** Only the server writes a receipt for a use that it has denied. */
const STATUSES: readonly ExecutionReceipt['status'][] = ['succeeded', 'failed']

const REQUIRED_IDS = ['id', 'grantId', 'ownerUserId', 'agentId', 'actorId', 'runId', 'traceId', 'targetId']
/**
 * The list decides what may be present, not what must be: a required field is enforced by its own
 * check below.
 */
const RECEIPT_FIELDS = [
  ...REQUIRED_IDS,
  'kind',
  'version',
  'grantRevision',
  'operation',
  'targetType',
  'purpose',
  'status',
  'authorityRevision',
  'approvalId',
  'useOrdinal',
  'runtimeAdapterId',
  'plaintextDisclosed',
  'error',
  'createdAt',
]

/** Accepts a receipt that a client writes. It carries no signature. */
export function assertVaultExecutionReceipt(record: unknown, ownerId: string): asserts record is ExecutionReceipt {
  if (!isPlainObject(record)) throw new ValidationError('receipt must be an object')
  rejectUnexpected(record, RECEIPT_FIELDS)
  if (record.kind !== 'vaultExecutionReceipt' || record.version !== 1) throw new ValidationError('invalid receipt')
  assertOpaqueIds(record, REQUIRED_IDS)
  if (record.ownerUserId !== ownerId) throw new ValidationError('receipt owner mismatch')
  // The revision of the grant is a number from 1 up, whereas authorityRevision below is text.
  if (!isPositiveSafeInteger(record.grantRevision)) throw new ValidationError('grantRevision is invalid')
  assertOperation(record.operation)
  assertTargetType(record.targetType)
  assertPurpose(record.purpose)
  assertOneOf(record.status, STATUSES, 'receipt status is invalid')
  if (record.authorityRevision != null) assertSafeText(record.authorityRevision, 'authorityRevision')
  if (record.approvalId != null) assertOpaqueId(record.approvalId, 'approvalId')
  assertUseOrdinal(record.useOrdinal)
  if (record.runtimeAdapterId != null) assertSafeText(record.runtimeAdapterId, 'runtimeAdapterId')
  // This one has no null exception like its neighbours: a receipt must say true or false.
  if (typeof record.plaintextDisclosed !== 'boolean') throw new ValidationError('plaintextDisclosed must be boolean')
  // An error message is kept as text that people read, so one that is too long or seems to hold a
  // credential makes the whole receipt fail.
  if (record.error != null) assertSafeText(record.error, 'error')
  assertTimestamp(record.createdAt, 'createdAt')
}
