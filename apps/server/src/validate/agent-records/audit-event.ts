/*
 * Narrows an unknown value to a VaultAuditEvent of the given owner, or throws a ValidationError at
 * the first rule it breaks. It settles the set of fields, the kind and the version before it looks
 * at single values. The forms shared with receipts and approvals come from shared-forms.ts, while
 * the event types and statuses are listed here.
 */
import type { AuditEventType, AuditStatus, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { assertOneOf, assertOpaqueId, isPlainObject, rejectUnexpected, ValidationError } from '../checks.ts'
import {
  assertOpaqueIds,
  assertOperation,
  assertPurpose,
  assertSafeText,
  assertTargetType,
  assertTimestamp,
  assertUseOrdinal,
} from './shared-forms.ts'

const EVENT_TYPES: readonly AuditEventType[] = [
  'grant.denied',
  'approval.requested',
  'grant.consume_failed',
  'execution.started',
  'authority.denied',
  'execution.succeeded',
  'execution.failed',
]
export const AUDIT_STATUSES: readonly AuditStatus[] = ['denied', 'awaiting_approval', 'running', 'succeeded', 'failed']

const REQUIRED_IDS = ['id', 'grantId', 'ownerUserId', 'agentId', 'actorId', 'runId', 'traceId', 'targetId']
/**
 * A new field of the event must be named here as well as checked below, or rejectUnexpected
 * refuses the whole event.
 */
const EVENT_FIELDS = [
  ...REQUIRED_IDS,
  'kind',
  'version',
  'operation',
  'targetType',
  'purpose',
  'eventType',
  'status',
  'authorityRevision',
  'approvalId',
  'useOrdinal',
  'receiptId',
  'createdAt',
]

/** Accepts an event that a client writes. The server's own events say more: which install it was, and over which channel. */
export function assertVaultAuditEvent(record: unknown, ownerId: string): asserts record is VaultAuditEvent {
  if (!isPlainObject(record)) throw new ValidationError('audit event must be an object')
  rejectUnexpected(record, EVENT_FIELDS)
  if (record.kind !== 'vaultAuditEvent' || record.version !== 1) throw new ValidationError('invalid audit event')
  assertOpaqueIds(record, REQUIRED_IDS)
  // The ids are well formed by now; this ties the event to the owner that the caller names.
  if (record.ownerUserId !== ownerId) throw new ValidationError('audit owner mismatch')
  assertOperation(record.operation)
  assertTargetType(record.targetType)
  assertPurpose(record.purpose)
  assertOneOf(record.eventType, EVENT_TYPES, 'audit event type is invalid')
  assertOneOf(record.status, AUDIT_STATUSES, 'audit status is invalid')
  // This revision is text, not a number, so it is held to the length limit and the credential
  // check of assertSafeText.
  if (record.authorityRevision != null) assertSafeText(record.authorityRevision, 'authorityRevision')
  if (record.approvalId != null) assertOpaqueId(record.approvalId, 'approvalId')
  // Null or a missing ordinal passes, but 0 is refused because counting starts at 1.
  assertUseOrdinal(record.useOrdinal)
  if (record.receiptId != null) assertOpaqueId(record.receiptId, 'receiptId')
  assertTimestamp(record.createdAt, 'createdAt')
}
