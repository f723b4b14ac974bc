/** What a client sends to save a passport, checked from top to bottom in the order of its answers. */
import { type PassportRow, passportRowKey, STRICTEST_FIRST, sortPassportRows } from '@orvane-tavra/passport-spec'
import { AccessDeniedError } from '../../../../lib/refusals.ts'
import type { Steps } from '../../../../lib/steps.ts'
import { isInternalVault } from '../../../../records/targets.ts'
import {
  assertOneOf,
  assertOpaqueId,
  isPlainObject,
  type PlainObject,
  ValidationError,
} from '../../../../validate/checks.ts'

export const MAX_PASSPORT_ROWS = 10_000

const REQUEST_FIELDS = ['version', 'rows', 'baseVersion']
const ROW_FIELDS = ['targetType', 'targetId', 'operation', 'mode']
const TARGET_TYPES = ['item', 'vault'] as const

export interface SaveRequest {
  /** Not examined yet. */
  rows: unknown
  /** The version that the editor started with, or 0 for a first one. */
  baseVersion: number
}

export function readSaveRequest(body: unknown): SaveRequest {
  if (!isPlainObject(body) || !hasOnly(body, REQUEST_FIELDS) || body.version !== 1 || !isBase(body.baseVersion)) {
    throw new ValidationError('invalid passport request')
  }
  return { rows: body.rows, baseVersion: body.baseVersion ?? 0 }
}

/**
 * Returns the rows in the one form in which they are stored and compared. `isOwn` says whether the account has the item
 * or vault of a row; a deleted one still counts.
 */
export function* canonicalRows(rows: unknown, isOwn: (row: PassportRow, key: string) => boolean): Steps<PassportRow[]> {
  if (!Array.isArray(rows) || rows.length > MAX_PASSPORT_ROWS) {
    throw new ValidationError('passport rows must be an array')
  }
  const keys = new Set<string>()
  const checked: PassportRow[] = []
  for (const given of rows) {
    const row = passportRow(given)
    const key = passportRowKey(row)
    if (keys.has(key)) throw new ValidationError('passport rows must be unique')
    keys.add(key)
    if (!isOwn(row, key)) throw new AccessDeniedError()
    checked.push(row)
    yield
  }
  return sortPassportRows(checked)
}

function passportRow(row: unknown): PassportRow {
  if (!isPlainObject(row) || !hasOnly(row, ROW_FIELDS)) throw new ValidationError('passport row is invalid')
  const { targetType, targetId, operation, mode } = row
  assertOneOf(targetType, TARGET_TYPES, 'passport target type is invalid')
  assertOpaqueId(targetId, 'targetId')
  if (isInternalVault(targetId)) throw new ValidationError('internal vault material is not agent accessible')
  if (operation !== 'USE') throw new ValidationError('passport operation must be USE')
  assertOneOf(mode, STRICTEST_FIRST, 'passport mode is invalid')
  return { targetType, targetId, operation, mode }
}

function hasOnly(value: PlainObject, fields: readonly string[]): boolean {
  return Object.keys(value).every((name) => fields.includes(name))
}

function isBase(value: unknown): value is number | undefined {
  return value === undefined || (Number.isInteger(value) && (value as number) >= 0 && !Object.is(value, -0))
}
