/*
 * Narrows an unknown value to a VaultApproval, or throws a ValidationError at the first rule it
 * breaks. Stray fields are refused first, then ids, owner, operation and purpose are checked. The
 * summary and its digest go to assertApprovalInput, which needs an operation already known to be
 * valid.
 */
import type { VaultApproval } from '@orvane-tavra/agent-broker'
import { assertOneOf, isPlainObject, isPositiveSafeInteger, rejectUnexpected, ValidationError } from '../checks.ts'
import { assertApprovalInput } from './approval-input.ts'
import {
  assertOpaqueIds,
  assertOperation,
  assertPurpose,
  assertSafeText,
  assertTargetType,
  assertTimestamp,
} from './shared-forms.ts'

export const APPROVAL_STATUSES: readonly VaultApproval['status'][] = ['pending', 'approved', 'denied', 'consumed']

/**
 * These names serve twice: they are allowed fields below, and each must hold an opaque id.
 */
const REQUIRED_IDS = ['id', 'grantId', 'ownerUserId', 'agentId', 'runId', 'targetId']
const APPROVAL_FIELDS = [
  ...REQUIRED_IDS,
  'kind',
  'grantRevision',
  'operation',
  'targetType',
  'purpose',
  'inputSummary',
  'inputDigest',
  'status',
  'createdAt',
  'decidedAt',
  'consumedAt',
  'decidedBy',
]

export function assertAgentApprovalRecord(record: unknown, ownerId: string): asserts record is VaultApproval {
  if (!isPlainObject(record)) throw new ValidationError('approval must be an object')
  rejectUnexpected(record, APPROVAL_FIELDS)
  if (record.kind !== 'vaultApproval') throw new ValidationError('invalid approval kind')
  assertOpaqueIds(record, REQUIRED_IDS)
  if (record.ownerUserId !== ownerId) throw new ValidationError('approval owner mismatch')
  if (!isPositiveSafeInteger(record.grantRevision)) throw new ValidationError('grantRevision is invalid')
  assertOperation(record.operation)
  assertTargetType(record.targetType)
  assertPurpose(record.purpose)
  // The operation picks the form of the summary. An unknown one would fall to the last branch
  // there and pass with an empty summary, so assertOperation has to run first.
  assertApprovalInput(record.operation, record.inputSummary, record.inputDigest)
  assertOneOf(record.status, APPROVAL_STATUSES, 'approval status is invalid')
  assertTimestamp(record.createdAt, 'createdAt')
  // The loose comparison lets null and a missing field pass alike.
  if (record.decidedAt != null) assertTimestamp(record.decidedAt, 'decidedAt')
  if (record.consumedAt != null) assertTimestamp(record.consumedAt, 'consumedAt')
  if (record.decidedBy != null) assertSafeText(record.decidedBy, 'decidedBy')
}
