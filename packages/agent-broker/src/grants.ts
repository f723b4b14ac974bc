/**
 * The form of a grant.
 *
 * These checks read only the fields that every grant has, so they also accept grants to which the server has added
 * fields of its own.
 */
import { isAllowedHostEntry, isExactOrigin } from './destinations.ts'
import { assertOpaqueId, isInternalId, isPlainObject } from './field-checks.ts'
import { GrantValidationError } from './grant-validation-error.ts'
import { type AccessGrant, VaultOperation } from './records.ts'

/**
 * createGrant writes this number and assertGrant accepts no other, so changing it makes every
 * grant already stored under the old one fail.
 */
export const VAULT_GRANT_VERSION = 1
/** The most entries that `allowedOrigins` and `allowedHosts` may each hold. */
export const MAX_DESTINATIONS = 20

type NewGrant = Pick<AccessGrant, 'id' | 'ownerUserId' | 'agentId' | 'target' | 'operations' | 'purpose'> &
  Partial<Pick<AccessGrant, 'expiresAt' | 'maxUses' | 'approvalMode' | 'allowedOrigins' | 'allowedHosts'>> & {
    /**
     * Becomes both `createdAt` and `updatedAt`. The default is worked out anew on each call.
     */
    now?: string
  }

/** Returns the text with single spaces between its words, as purposes are stored and compared. */
export function normalizePurpose(value: unknown): string {
  // Anything but a string becomes '', which assertGrant then refuses as a missing purpose. "  pay
  // \n rent " becomes "pay rent".
  return typeof value === 'string' ? value.trim().replace(/\s+/g, ' ') : ''
}

export function isVaultOperation(value: unknown): value is VaultOperation {
  return Object.values(VaultOperation).includes(value as VaultOperation)
}

/** Returns a new grant that asks before each use and allows one, unless the caller says otherwise. */
export function createGrant({
  id,
  ownerUserId,
  agentId,
  target,
  operations,
  purpose,
  expiresAt = null,
  maxUses = 1,
  approvalMode = 'per_use',
  allowedOrigins,
  allowedHosts,
  now = new Date().toISOString(),
}: NewGrant): AccessGrant {
  // The finished record must pass the same checks as one that was read back, so bad arguments
  // throw here. Repeated operations are dropped first, since assertOperations refuses them: USE,
  // EDIT, USE becomes USE, EDIT. Repeated destinations aren't dropped and throw, as does an empty
  // list. Lists and target are copied, so a caller's later change to its own doesn't reach the
  // grant.
  return assertGrant({
    kind: 'vaultAccessGrant',
    version: VAULT_GRANT_VERSION,
    id,
    ownerUserId,
    agentId,
    target: { type: target.type, id: target.id },
    operations: operations.filter((operation, index) => operations.indexOf(operation) === index),
    purpose: normalizePurpose(purpose),
    expiresAt,
    maxUses,
    usedCount: 0,
    approvalMode,
    status: 'active',
    revision: 1,
    createdAt: now,
    updatedAt: now,
    ...(allowedOrigins && { allowedOrigins: [...allowedOrigins] }),
    ...(allowedHosts && { allowedHosts: [...allowedHosts] }),
  })
}

/** Returns the grant that it was given. */
export function assertGrant(grant: unknown): AccessGrant {
  if (!isPlainObject(grant)) throw new GrantValidationError('grant must be an object')
  // Checked before the other fields, whose rules hold for this format alone.
  if (grant.kind !== 'vaultAccessGrant' || grant.version !== VAULT_GRANT_VERSION) {
    throw new GrantValidationError('unsupported grant format')
  }
  for (const field of ['id', 'ownerUserId', 'agentId']) assertOpaqueId(grant[field], field)
  assertGrantTarget(grant.target)
  assertOperations(grant.operations)
  if (!normalizePurpose(grant.purpose)) throw new GrantValidationError('purpose is required')
  // Only the form counts here: a time that has already passed is accepted.
  assertTimestamp(grant.expiresAt, 'expiresAt')

  const { maxUses, usedCount, approvalMode, status, revision } = grant
  if (!isCount(maxUses) || maxUses === 0) throw new GrantValidationError('maxUses must be a positive integer')
  // `maxUses` must be known as a number before this comparison. A spent grant is still well
  // formed: with `maxUses` 1, a `usedCount` of 1 passes and 2 throws.
  if (!isCount(usedCount) || usedCount > maxUses) throw new GrantValidationError('usedCount is invalid')
  if (approvalMode !== 'none' && approvalMode !== 'per_use') throw new GrantValidationError('invalid approvalMode')
  if (status !== 'active' && status !== 'revoked') throw new GrantValidationError('invalid grant status')
  if (!isCount(revision) || revision === 0) throw new GrantValidationError('invalid grant revision')

  assertTimestamp(grant.createdAt, 'createdAt')
  assertTimestamp(grant.updatedAt, 'updatedAt')
  assertDestinationList(grant.allowedOrigins, 'allowedOrigins', isExactOrigin)
  assertDestinationList(grant.allowedHosts, 'allowedHosts', isAllowedHostEntry)
  // The same object, neither copied nor normalized. The cast is needed because the checks don't
  // narrow the type, and fields that they don't name, such as `dailySpendLimitCents`, pass through
  // unchecked.
  return grant as unknown as AccessGrant
}

function assertGrantTarget(target: unknown) {
  if (!isPlainObject(target) || (target.type !== 'item' && target.type !== 'vault')) {
    throw new GrantValidationError('invalid grant target')
  }
  assertOpaqueId(target.id, 'target.id')
  // An id can have the right form and still name internal material, so this check comes on top of
  // the one before.
  if (isInternalId(target.id)) throw new GrantValidationError('internal vault material cannot be granted')
}

function assertOperations(operations: unknown) {
  if (!Array.isArray(operations) || operations.length === 0) {
    throw new GrantValidationError('grant requires at least one operation')
  }
  // Order is free, but each operation may stand only once.
  if (hasDuplicates(operations) || !operations.every(isVaultOperation)) {
    throw new GrantValidationError('grant operations are invalid')
  }
}

/** A time that isn't there is accepted: a grant may never expire. */
function assertTimestamp(value: unknown, field: string) {
  if (value === null || value === undefined) return
  if (typeof value !== 'string' || Number.isNaN(Date.parse(value))) {
    throw new GrantValidationError(`${field} must be an ISO timestamp`)
  }
}

/**
 * Only a missing list means that none was set: null and an empty list both throw. Twenty entries
 * pass and 21 don't. The length is checked before `isEntry` runs on the entries.
 */
function assertDestinationList(list: unknown, field: string, isEntry: (entry: unknown) => boolean) {
  if (list === undefined) return
  if (!Array.isArray(list) || list.length === 0 || list.length > MAX_DESTINATIONS || hasDuplicates(list)) {
    throw new GrantValidationError(`${field} must be a non-empty list of unique entries`)
  }
  if (!list.every(isEntry)) throw new GrantValidationError(`${field} is invalid`)
}

/**
 * Zero passes, so callers that need at least one rule it out themselves. Fractions, NaN, numeric
 * strings and integers beyond the safe range fail.
 */
function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0
}

/**
 * A Set compares texts by value but objects by identity, so two equal objects don't count as
 * duplicates.
 */
function hasDuplicates(list: unknown[]): boolean {
  return new Set(list).size !== list.length
}
