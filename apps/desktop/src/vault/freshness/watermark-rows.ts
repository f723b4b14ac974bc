/** The rows of the watermark's file, and the rule by which they move on: never back. */
import { checkFreshness, type Revisions } from '@orvane-tavra/web-core/api'
import { isRevision, plainRecord } from '../../lib/plain-records.ts'

/** The highest revision of a record that was seen, and the SHA-256 of its canonical JSON. */
export interface SeenRecord {
  revision: number
  hash: string
}

export type SeenRecords = Record<string, SeenRecord>

export interface WatermarkRow {
  ownerId: string
  records: SeenRecords
}

const MAX_OWNERS = 100
const MAX_RECORDS = 10_000
const ID = /^[\w-]{1,160}$/
const KEY = /^(?:userKeyBundle|vault|item):[\w-]{1,160}$/
const HASH = /^[0-9a-f]{64}$/

/** Unlike the ids that people may name, those of the vault's own system count too. */
export function isWatermarkId(value: unknown): value is string {
  return typeof value === 'string' && ID.test(value)
}

/** Throws when the rows break any rule: a damaged watermark must not pass for an empty one. */
export function readWatermark(stored: unknown[]): WatermarkRow[] {
  const rows = stored.map(readRow)
  if (!isWithinBounds(rows)) throw new Error('a bad watermark')
  return rows
}

function readRow(stored: unknown): WatermarkRow {
  const row = plainRecord(stored, { required: ['ownerId', 'records'] })
  if (!isWatermarkId(row?.ownerId) || !isSeenRecords(row.records)) throw new Error('a damaged watermark')
  return { ownerId: row.ownerId, records: row.records }
}

function isSeenRecords(value: unknown): value is SeenRecords {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  return Object.entries(value).every(([key, entry]) => KEY.test(key) && isEntry(entry))
}

function isEntry(entry: SeenRecord | null): boolean {
  return isRevision(entry?.revision) && HASH.test(entry.hash) && Object.keys(entry).length === 2
}

export function isWithinBounds(rows: readonly WatermarkRow[]): boolean {
  const owners = new Set(rows.map((row) => row.ownerId))
  const records = rows.reduce((sum, row) => sum + Object.keys(row.records).length, 0)
  return owners.size === rows.length && rows.length <= MAX_OWNERS && records <= MAX_RECORDS
}

/** Puts what was seen in place of the owner's records. Throws when any of it is older, other or missing. */
export function moveOn(rows: WatermarkRow[], ownerId: string, seen: SeenRecords) {
  const row = rows.find((other) => other.ownerId === ownerId)
  if (!row) {
    rows.push({ ownerId, records: seen })
    return
  }
  const before = row.records
  // Of thousands of records, usually none has changed, or a few.
  const others = Object.keys(before).filter((key) => !isSame(before[key]!, seen[key]))
  const { violations } = checkFreshness(revisionsOf(before, others), revisionsOf(seen, others))
  if (violations.length > 0 || others.some((key) => isAltered(before[key]!, seen[key]!))) throw new Error('stale data')
  row.records = seen
}

/** Adds one record to the owner's, unless a newer version of it has been seen. */
export function addRecord(rows: WatermarkRow[], ownerId: string, written: SeenRecords) {
  const before = rows.find((row) => row.ownerId === ownerId)?.records ?? {}
  const newer = Object.entries(written).filter(([key, { revision }]) => revision >= (before[key]?.revision ?? 0))
  moveOn(rows, ownerId, { ...before, ...Object.fromEntries(newer) })
}

function isSame(one: SeenRecord, other: SeenRecord | undefined): boolean {
  return one.revision === other?.revision && one.hash === other.hash
}

/** Whether a record has other contents under the same revision. */
export function isAltered(one: SeenRecord, other: SeenRecord): boolean {
  return one.revision === other.revision && one.hash !== other.hash
}

function revisionsOf(records: SeenRecords, keys: readonly string[]): Revisions {
  return Object.fromEntries(keys.flatMap((key) => (records[key] ? [[key, records[key].revision]] : [])))
}
