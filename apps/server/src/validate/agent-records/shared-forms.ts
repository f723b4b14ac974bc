/** The forms that several records of governed agent access share. */
import {
  MAX_SAFE_TEXT_LENGTH,
  normalizePurpose,
  seemsToHoldCredential,
  type TargetType,
  VaultOperation,
} from '@orvane-tavra/agent-broker'
import { assertOneOf, assertOpaqueId, isPositiveSafeInteger, type PlainObject, ValidationError } from '../checks.ts'

const OPERATIONS = Object.values(VaultOperation)
const TARGET_TYPES: readonly TargetType[] = ['item', 'vault']

const MAX_PURPOSE_LENGTH = 500

/** A date alone, or with a time and its zone: without a zone the same text is another moment on another machine. */
const ISO_TIME = /^\d{4}-\d\d-\d\d(?:T\d\d:\d\d(?::\d\d(?:\.\d{1,9})?)?(?:Z|[+-]\d\d:\d\d))?$/

export function isWholeNumber(value: unknown, least: number, most: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most
}

export function assertOpaqueIds(record: PlainObject, names: readonly string[]): void {
  for (const name of names) assertOpaqueId(record[name], name)
}

export function assertOperation(value: unknown): asserts value is VaultOperation {
  assertOneOf(value, OPERATIONS, 'invalid vault operation')
}

export function assertTargetType(value: unknown, message = 'targetType is invalid'): asserts value is TargetType {
  assertOneOf(value, TARGET_TYPES, message)
}

/** Purposes are compared letter by letter, so only one way to write them is accepted. */
export function assertPurpose(value: unknown): asserts value is string {
  if (typeof value !== 'string' || value === '' || value.length > MAX_PURPOSE_LENGTH) {
    throw new ValidationError('purpose must be a short string')
  }
  if (value !== normalizePurpose(value)) throw new ValidationError('purpose must be normalized')
}

export function assertTimestamp(value: unknown, name: string): asserts value is string {
  if (typeof value !== 'string' || !ISO_TIME.test(value) || Number.isNaN(Date.parse(value))) {
    throw new ValidationError(`${name} must be an ISO timestamp`)
  }
}

/** People read these texts in lists and logs, where no credential may turn up. */
export function assertSafeText(value: unknown, name: string): asserts value is string {
  if (typeof value !== 'string' || value.length > MAX_SAFE_TEXT_LENGTH) throw new ValidationError(`${name} is invalid`)
  if (seemsToHoldCredential(value)) throw new ValidationError(`${name} appears to contain credential material`)
}

/** Which use of its grant a record is about: 1 is the first. */
export function assertUseOrdinal(value: unknown): void {
  if (value != null && !isPositiveSafeInteger(value)) throw new ValidationError('useOrdinal is invalid')
}
