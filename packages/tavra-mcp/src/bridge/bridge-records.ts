/**
 * The records that cross the bridge: grants, receipts, approvals and lines of the log.
 *
 * A table lists the members that cross: what a value must be to be copied, and what takes its place if it is anything else.
 * Where nothing can take its place, the record is refused.
 */

import { isOpaqueId, isPlainObject, VaultOperation } from '@orvane-tavra/agent-broker'
import type { SafeApproval, SafeAuditEvent, SafeGrant, SafeReceipt } from '../tools/tool-results.ts'
import { invalidResult } from './invalid-result.ts'

/** Makes each member of a record from the value that was given for it. */
type Members<Shape> = { [Name in keyof Shape]: (given: unknown) => Shape[Name] | undefined }

const isOperation = oneOf(Object.values(VaultOperation))
const isTargetType = oneOf(['item', 'vault'])

const TARGET: Members<SafeGrant['target']> = {
  type: copied(isTargetType, 'item'),
  id: copied(isOpaqueId),
}

const GRANT: Members<SafeGrant> = {
  id: copied(isOpaqueId),
  target: (given) => recordOf(TARGET, given),
  operations: (given) => (Array.isArray(given) ? given.filter(isOperation) : []),
  purpose: copied(textUpTo(500), ''),
  expiresAt: copied(textUpTo(500), null),
  maxUses: copied(isWholeNumber, 0),
  usedCount: copied(isWholeNumber, 0),
  approvalMode: copied(oneOf(['none', 'per_use']), 'per_use'),
  status: copied(oneOf(['active', 'revoked']), 'active'),
  revision: copied(isWholeNumber, 1),
  createdAt: copied(textUpTo(500), ''),
  updatedAt: copied(textUpTo(500), ''),
}

/** What receipts and the log both tell about a use. */
const USE = {
  agentId: copied(isOpaqueId, 'unknown-agent'),
  runId: copied(isOpaqueId, 'unknown-run'),
  traceId: copied(isOpaqueId, 'unknown-trace'),
  operation: copied(isOperation, 'USE'),
  targetType: copied(isTargetType, 'item'),
  targetId: copied(isOpaqueId, 'unknown-target'),
  purpose: copied(textUpTo(500), ''),
}
const AUTHORITY = {
  authorityRevision: copied(textUpTo(500), null),
  approvalId: copied(isOpaqueId, null),
  useOrdinal: copied(isPositive, null),
}

const RECEIPT: Members<SafeReceipt> = {
  id: copied(isOpaqueId),
  grantId: copied(isOpaqueId),
  grantRevision: copied(isWholeNumber, 1),
  ...USE,
  status: copied(oneOf(['succeeded', 'failed', 'denied']), 'succeeded'),
  ...AUTHORITY,
  runtimeAdapterId: copied(textUpTo(200), null),
  plaintextDisclosed: Boolean,
  // What went wrong can name what an agent may not read.
  error: (given) => (given ? 'credential operation failed' : null),
  createdAt: copied(textUpTo(500), ''),
}

const AUDIT_EVENT: Members<SafeAuditEvent> = {
  id: copied(isOpaqueId),
  grantId: copied(isOpaqueId),
  ...USE,
  eventType: copied(textUpTo(100), 'unknown'),
  status: copied(textUpTo(40), 'unknown'),
  ...AUTHORITY,
  receiptId: copied(isOpaqueId, null),
  createdAt: copied(textUpTo(500), ''),
}

const APPROVAL: Members<SafeApproval> = {
  id: copied(isOpaqueId),
  grantId: copied(isOpaqueId),
  grantRevision: copied(isWholeNumber, 1),
  runId: USE.runId,
  operation: () => 'USE',
  targetType: USE.targetType,
  targetId: USE.targetId,
  purpose: USE.purpose,
  inputSummary: () => ({}),
  status: copied(textUpTo(40), 'pending'),
  createdAt: copied(textUpTo(500), ''),
  decidedAt: copied(textUpTo(500), null),
}

export function safeGrant(given: unknown): SafeGrant {
  return recordOf(GRANT, given) ?? refuse('grant')
}

export function safeReceipt(given: unknown): SafeReceipt {
  return recordOf(RECEIPT, given) ?? refuse('receipt')
}

export function safeApproval(given: unknown): SafeApproval {
  return recordOf(APPROVAL, given) ?? refuse('approval')
}

export function safeAudit(given: unknown): SafeAuditEvent {
  return recordOf(AUDIT_EVENT, given) ?? refuse('audit event')
}

function refuse(record: string): never {
  throw invalidResult(`Orvane Tavra returned an invalid ${record}`)
}

/** Returns nothing for what isn't an object, and where a member that has to fit doesn't. */
function recordOf<Shape extends object>(members: Members<Shape>, given: unknown): Shape | undefined {
  if (!isPlainObject(given)) return undefined
  const made = Object.entries<(given: unknown) => unknown>(members).map(([name, make]) => [name, make(given[name])])
  return made.some(([, value]) => value === undefined) ? undefined : Object.fromEntries(made)
}

/** Copies a value that fits. Anything else becomes the default. */
function copied<Value>(fits: (value: unknown) => value is Value): (given: unknown) => Value | undefined
function copied<Value, const Default>(
  fits: (value: unknown) => value is Value,
  otherwise: Default,
): (given: unknown) => Value | Default
function copied(fits: (value: unknown) => boolean, otherwise?: unknown) {
  return (given: unknown) => (fits(given) ? given : otherwise)
}

function textUpTo(maxLength: number) {
  return (value: unknown): value is string => typeof value === 'string' && value.length <= maxLength
}

function oneOf<const Value>(values: readonly Value[]) {
  return (value: unknown): value is Value => values.includes(value as Value)
}

function isWholeNumber(value: unknown): value is number {
  return Number.isSafeInteger(value)
}

function isPositive(value: unknown): value is number {
  return isWholeNumber(value) && value > 0
}
