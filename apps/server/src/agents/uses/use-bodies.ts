/** What agents send about a use and about its result. Both are checked before anything is read or written. */
import { AGENT_USE_ERROR_CODES, isDestination } from '@orvane-tavra/agent-broker'
import type { AgentUseRequest, AgentUseResult } from '@orvane-tavra/web-core/records'
import {
  assertOneOf,
  assertOpaqueId,
  isPlainObject,
  isPositiveSafeInteger,
  type PlainObject,
  ValidationError,
} from '../../validate/checks.ts'
import { AgentUseError } from '../access/agent-use-error.ts'

/** The purpose of a grant may be longer. Such a grant can't be used. */
export const MAX_USE_PURPOSE_LENGTH = 200
/**
 * Counted in UTF-16 code units, and inclusive: 120 pass, 121 don't.
 */
const MAX_AUTHORITY_REVISION_LENGTH = 120

/**
 * A name that isn't listed here is refused by `assertBody`. A new field needs an entry here and
 * its own check in `assertUseRequest`, or it would pass with any value.
 */
const USE_FIELDS = [
  'version',
  'grantId',
  'expectedRevision',
  'runId',
  'traceId',
  'actorId',
  'operation',
  'targetType',
  'targetId',
  'targetVaultId',
  'purpose',
  'approvalId',
  'destination',
]
const RESULT_FIELDS = ['version', 'status', 'runtimeAdapterId', 'authorityRevision', 'errorCode']

/**
 * Throws at the first broken rule. Signed intents pass through here too: `isUse` strips what only
 * they carry, sets version 1 and takes any throw as a refusal.
 */
export function assertUseRequest(body: unknown): asserts body is AgentUseRequest {
  assertBody(body, USE_FIELDS)
  for (const name of ['grantId', 'runId', 'targetId']) assertOpaqueId(body[name], name)
  for (const name of ['traceId', 'actorId', 'targetVaultId', 'approvalId']) assertOptionalId(body[name], name)
  if (!isPositiveSafeInteger(body.expectedRevision)) throw new ValidationError('expectedRevision is invalid')
  // Has its own error class and code, so an agent can tell a forbidden operation from a malformed
  // body.
  if (body.operation !== 'USE') {
    throw new AgentUseError('operation_not_allowed', 400, 'agents can only USE a credential')
  }
  assertOneOf(body.targetType, ['item', 'vault'], 'targetType is invalid')
  // `isText` lets the empty string through, so that is refused separately.
  if (!isText(body.purpose, MAX_USE_PURPOSE_LENGTH) || body.purpose === '') {
    throw new ValidationError('purpose is invalid')
  }
  // Only a missing destination skips the check. Null goes on to `isDestination` and is refused,
  // unlike null for an optional id.
  if (body.destination !== undefined && !isDestination(body.destination)) {
    throw new ValidationError('destination is invalid')
  }
}

export function assertUseResult(body: unknown): asserts body is AgentUseResult {
  assertBody(body, RESULT_FIELDS)
  // The defaults turn a missing value into null, so the checks below treat both alike. The body
  // itself stays as it was sent.
  const { status, runtimeAdapterId, authorityRevision = null, errorCode = null } = body
  assertOneOf(status, ['succeeded', 'failed'], 'status is invalid')
  assertOptionalId(runtimeAdapterId, 'runtimeAdapterId')
  if (authorityRevision !== null && !isText(authorityRevision, MAX_AUTHORITY_REVISION_LENGTH)) {
    throw new ValidationError('authorityRevision is invalid')
  }
  // Null stands in the list for "no code".
  assertOneOf<unknown>(errorCode, [null, ...AGENT_USE_ERROR_CODES], 'errorCode is invalid')
  if (errorCode !== null && status === 'succeeded') throw new ValidationError('errorCode is only for a failed use')
}

/**
 * Unknown fields are reported before the version: `{ version: 2, note: 1 }` gets "unexpected
 * field: note".
 */
function assertBody(body: unknown, fields: readonly string[]): asserts body is PlainObject {
  if (!isPlainObject(body)) throw new ValidationError('body must be an object')
  const unexpected = Object.keys(body).find((name) => !fields.includes(name))
  if (unexpected !== undefined) throw new ValidationError(`unexpected field: ${unexpected}`)
  if (body.version !== 1) throw new ValidationError('version must be 1')
}

/**
 * The loose comparison skips null and undefined only. An empty string or 0 is still checked, and
 * refused.
 */
function assertOptionalId(value: unknown, name: string) {
  if (value != null) assertOpaqueId(value, name)
}

function isText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length <= maxLength
}
