import { type AccessGrant, isAllowedHostEntry, isExactOrigin, MAX_DESTINATIONS } from '@orvane-tavra/agent-broker'
import {
  assertOneOf,
  assertOpaqueId,
  assertRevision,
  isPlainObject,
  isPositiveSafeInteger,
  type PlainObject,
  rejectUnexpected,
  ValidationError,
} from '../checks.ts'
import { assertGrantSpend } from './grant-spend.ts'
import {
  assertOpaqueIds,
  assertOperation,
  assertPurpose,
  assertTargetType,
  assertTimestamp,
  isWholeNumber,
} from './shared-forms.ts'

/** What an agent uses a secret for. Under a grant that says nothing else, the category counts as unknown. */
export const AGENT_USE_CATEGORIES = Object.freeze(['money', 'login', 'share-secret', 'read'] as const)
const CATEGORIES = [...AGENT_USE_CATEGORIES, 'unknown']
const APPROVAL_MODES: readonly AccessGrant['approvalMode'][] = ['none', 'per_use']
const STATUSES: readonly AccessGrant['status'][] = ['active', 'revoked']
/** The owner's grant has depth 0. */
export const MAX_DELEGATION_DEPTH = 3

/** Only a grant that an agent has handed to another has these, and it has all of them. */
export const LINEAGE_FIELDS = ['parentGrantId', 'taskRunId', 'delegationDepth', 'delegationReceiptId'] as const
const LINEAGE_IDS = LINEAGE_FIELDS.filter((name) => name !== 'delegationDepth')
/** The receipt of a delegation keeps these fields of both grants, in this order. */
export const GRANT_SCOPE_FIELDS = [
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
  'createdAt',
  'updatedAt',
  'category',
  'allowedOrigins',
  'allowedHosts',
  'spendPerUseCents',
  'unmetered',
  'dailySpendLimitCents',
  'revision',
  'status',
  ...LINEAGE_FIELDS,
] as const
const GRANT_FIELDS = [...GRANT_SCOPE_FIELDS, 'signedUse', 'missionBudgetCents']

/**
 * Accepts a grant of this owner under this id. `existing` is the stored grant, or null for a new one. `categoriesMode`
 * says whether new grants may carry a category; a stored grant keeps its own in any case.
 *
 * When no path names the grant, the route's handler gives the record's own id.
 */
export function assertAgentGrantRecord(
  record: unknown,
  ownerId: string,
  grantId: unknown,
  existing: object | null,
  { categoriesMode }: { categoriesMode: boolean },
): asserts record is AccessGrant {
  if (!isPlainObject(record)) throw new ValidationError('grant must be an object')
  rejectUnexpected(record, GRANT_FIELDS)
  if (record.kind !== 'vaultAccessGrant' || record.version !== 1) throw new ValidationError('invalid grant format')
  assertOpaqueIds(record, ['id', 'ownerUserId', 'agentId'])
  if (record.id !== grantId || record.ownerUserId !== ownerId) throw new ValidationError('grant identity mismatch')
  assertTarget(record.target)
  assertOperations(record.operations)
  assertPurpose(record.purpose)
  if (record.expiresAt != null) assertTimestamp(record.expiresAt, 'expiresAt')
  if (!isPositiveSafeInteger(record.maxUses)) throw new ValidationError('maxUses is invalid')
  if (!isWholeNumber(record.usedCount, 0, record.maxUses)) throw new ValidationError('usedCount is invalid')
  if (record.category !== undefined) assertOneOf(record.category, CATEGORIES, 'category is invalid')
  assertGrantSpend(record, existing)
  if (record.category !== undefined && !existing && !categoriesMode) {
    throw new ValidationError('new grant categories require category mode')
  }
  assertOneOf(record.approvalMode, APPROVAL_MODES, 'approvalMode is invalid')
  assertOneOf(record.status, STATUSES, 'grant status is invalid')
  assertRevision(record.revision)
  assertTimestamp(record.createdAt, 'createdAt')
  assertTimestamp(record.updatedAt, 'updatedAt')
  assertDestinations(record.allowedOrigins, isExactOrigin, 'allowedOrigins')
  assertDestinations(record.allowedHosts, isAllowedHostEntry, 'allowedHosts')
  if (LINEAGE_FIELDS.some((name) => record[name] !== undefined)) assertLineage(record)
}

function assertTarget(target: unknown): void {
  if (!isPlainObject(target)) throw new ValidationError('target is required')
  rejectUnexpected(target, ['type', 'id'])
  assertTargetType(target.type, 'invalid grant target type')
  assertOpaqueId(target.id, 'target.id')
  if (target.id.startsWith('__')) throw new ValidationError('internal vault material cannot be granted')
}

function assertOperations(operations: unknown): void {
  if (!isDistinctList(operations)) throw new ValidationError('grant operations are invalid')
  for (const operation of operations) assertOperation(operation)
}

/** A grant without such a list lets a secret go only where its item says. */
function assertDestinations(entries: unknown, isDestination: (entry: unknown) => boolean, name: string): void {
  if (entries === undefined) return
  if (!isDistinctList(entries) || entries.length > MAX_DESTINATIONS || !entries.every(isDestination)) {
    throw new ValidationError(`${name} is invalid`)
  }
}

/** The grant was handed on by an agent, in one run, and a receipt says so. */
function assertLineage(record: PlainObject): void {
  assertOpaqueIds(record, LINEAGE_IDS)
  if (!isWholeNumber(record.delegationDepth, 1, MAX_DELEGATION_DEPTH) || record.parentGrantId === record.id) {
    throw new ValidationError('invalid child grant lineage')
  }
}

function isDistinctList(value: unknown): value is unknown[] {
  return Array.isArray(value) && value.length > 0 && new Set(value).size === value.length
}
