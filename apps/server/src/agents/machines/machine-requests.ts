/**
 * What owners and machines send, checked before anything is read or written. The records that an owner has signed come
 * through unchecked: `signed-records.ts` compares them with the machine.
 */
import { AGENT_USE_ERROR_CODES, type AgentUseErrorCode } from '@orvane-tavra/agent-broker'
import type { AgentUseResult } from '@orvane-tavra/web-core/records'
import { AccessDeniedError } from '../../lib/refusals.ts'
import { isInternalVault } from '../../records/targets.ts'
import { isWholeNumber } from '../../validate/agent-records/shared-forms.ts'
import {
  assertOneOf,
  assertOpaqueId,
  isPlainObject,
  isPositiveSafeInteger,
  type PlainObject,
  ValidationError,
} from '../../validate/checks.ts'
import { isLabel } from '../access/credentials/issuing/issue-request.ts'
import { isEnvironment } from './machine-token.ts'

export const DEFAULT_TOKEN_DAYS = 30
const MAX_TOKEN_DAYS = 90
const DEFAULT_DAILY_LIMIT = 50
const MAX_DAILY_LIMIT = 1_000_000
const MAX_BYTES = 8192
const MAX_GRANT_BYTES = 40_000

export interface Enrolment {
  environment: string
  label: string
  publicKeyRecord: unknown
  days: number
}

/**
 * Here envelopeRecord can still be anything. MachineGrants.put checks it against the machine when
 * mode is allowed, and refuses anything but null or undefined when mode is never.
 */
export interface MachineGrantRequest {
  vaultId: string
  mode: 'allowed' | 'never'
  envelopeRecord: unknown
  generation: number
  /**
   * Compared with the machine's uses of all items within a day: at 50, the 51st use is refused,
   * even if the earlier ones were of other items.
   */
  dailyLimit: number
}

export interface MachineUseRequest {
  itemId: string
  runId: string
}

export interface MachineUseResult extends Pick<AgentUseResult, 'status'> {
  /** Null for a use that succeeded. */
  reason: AgentUseErrorCode | null
}

export function readEnrolment(body: unknown): Enrolment {
  assertSmallObject(body, 'machine request', ['environment', 'label', 'publicKeyRecord', 'days'])
  // The default stands in only for a missing field. An explicit null goes on to the check of days.
  const { environment, label, publicKeyRecord, days = DEFAULT_TOKEN_DAYS } = body
  // The environment becomes part of the token's text, where "_" separates the parts, so it can't
  // hold one: 1 to 32 of a-z, 0-9 and "-".
  if (!isEnvironment(environment)) throw new ValidationError('environment is invalid')
  if (!isLabel(label)) throw new ValidationError('label must be 1-80 printable characters')
  if (!isWholeNumber(days, 1, MAX_TOKEN_DAYS)) throw new ValidationError('days must be 1-90')
  return { environment, label, publicKeyRecord, days }
}

/** Returns the new key of the machine, unchecked. */
export function readReenrolment(body: unknown): unknown {
  assertSmallObject(body, 'reenrol request', ['publicKeyRecord'])
  return body.publicKeyRecord
}

export function readGrantRequest(itemId: string, body: unknown): MachineGrantRequest {
  const fields = ['vaultId', 'mode', 'envelopeRecord', 'generation', 'dailyLimit']
  assertOpaqueId(itemId, 'itemId')
  assertSmallObject(body, 'grant request', fields, MAX_GRANT_BYTES)
  const { vaultId, mode, envelopeRecord, generation, dailyLimit = DEFAULT_DAILY_LIMIT } = body
  assertOpaqueId(vaultId, 'vaultId')
  // Gives the same refusal as put does for an item that isn't in the named vault.
  if (isInternalVault(itemId) || isInternalVault(vaultId)) throw new AccessDeniedError()
  assertOneOf(mode, ['allowed', 'never'] as const, 'mode must be allowed or never')
  if (!isPositiveSafeInteger(generation)) throw new ValidationError('generation is invalid')
  if (!isWholeNumber(dailyLimit, 1, MAX_DAILY_LIMIT)) throw new ValidationError('dailyLimit is invalid')
  return { vaultId, mode, envelopeRecord, generation, dailyLimit }
}

export function readUseRequest(body: unknown): MachineUseRequest {
  assertSmallObject(body, 'use request', ['itemId', 'runId'])
  const { itemId, runId } = body
  assertOpaqueId(itemId, 'itemId')
  assertOpaqueId(runId, 'runId')
  if (isInternalVault(itemId)) throw new AccessDeniedError()
  return { itemId, runId }
}

export function readUseResult(body: unknown): MachineUseResult {
  assertSmallObject(body, 'result request', ['result', 'reason'])
  // A missing reason counts as null, so "ok" may leave it out. A failed use may not, because null
  // isn't one of the error codes.
  const { result, reason = null } = body
  assertOneOf(result, ['ok', 'failed'] as const, 'result is invalid')
  if (result === 'ok') {
    if (reason !== null) throw new ValidationError('reason is only for failed uses')
    // The request says "ok" where receipts and the audit log say "succeeded". The report turns it
    // back into "ok" for the table of uses.
    return { status: 'succeeded', reason }
  }
  assertOneOf(reason, AGENT_USE_ERROR_CODES, 'reason is invalid')
  return { status: 'failed', reason }
}

/** Accepts an object with no other fields and not too many bytes of JSON. */
export function assertSmallObject(
  value: unknown,
  name: string,
  fields: readonly string[],
  maxBytes = MAX_BYTES,
): asserts value is PlainObject {
  if (!isPlainObject(value)) throw new ValidationError(`${name} must be an object`)
  // Only unknown fields are refused here. A missing one passes, and its reader has to check it or
  // give it a default.
  const hasOthers = Object.keys(value).some((field) => !fields.includes(field))
  // Measures the value written again as JSON, in UTF-8 bytes, so spaces between fields in the body
  // don't count, and "é" counts as two. Exactly maxBytes is still accepted.
  if (hasOthers || Buffer.byteLength(JSON.stringify(value)) > maxBytes) {
    throw new ValidationError(`${name} has unsupported fields or size`)
  }
}
