/**
 * What is in a backup file, without importing any of it.
 *
 * Only errors known to say nothing about the contents are passed on: a parser's own message could quote them.
 */
import { isItemType, type OpenedBackup } from '@orvane-tavra/web-core'
import type { BackupSummary } from '../../lib/backup-summary.ts'

/**
 * These are compared as whole messages, so one that is worded differently where it is thrown, even
 * by a word, reaches the person as the general sentence. The flatMap adds two messages for each of
 * the three fields, six in all.
 */
const KNOWN_ERRORS = [
  'not an Orvane Tavra backup',
  'backup file has unexpected fields',
  'unsupported backup version',
  'backup id is invalid',
  'unsupported backup key derivation',
  ...['memoryKiB', 'iterations', 'parallelism'].flatMap((field) => [
    `backup kdf.${field} is outside the allowed range`,
    `backup kdf.${field} exceeds the allowed maximum`,
  ]),
  'backup salt is invalid',
  'backup envelope is missing',
  'backup password is wrong or the file was modified',
  'backup contents are invalid',
]

/**
 * Checks the form only, so 2024-13-45 passes. After the date, the time may be absent, and within
 * it the seconds, their fraction and the zone. Date.parse takes a time without a zone as local,
 * but a date alone as UTC.
 */
const ISO_TIME = /^\d{4}-\d{2}-\d{2}(T\d{2}:\d{2}(:\d{2}(\.\d{1,9})?)?(Z|[+-]\d{2}:\d{2})?)?$/

type OpenBackup = (text: string, password: string) => Promise<OpenedBackup>

export async function checkEncryptedBackup(open: OpenBackup, text: string, password: string): Promise<BackupSummary> {
  const { createdAt, items } = await open(text, password).catch((error) => {
    // Throws the listed text in a new error, so nothing else of the caught one gets out. A thrown
    // value without a message matches none.
    throw new Error(KNOWN_ERRORS.find((known) => known === error?.message) ?? 'could not check this backup')
  })

  const summary: BackupSummary = { createdAt: readTime(createdAt), itemCount: 0, invalid: 0, byType: {} }
  // Nobody has checked the contents yet.
  for (const item of Array.isArray(items) ? (items as unknown[]) : []) {
    const type = typeOf(item)
    if (type === null) {
      summary.invalid++
      continue
    }
    summary.itemCount++
    // The counts by type add up to itemCount, as damaged entries have left the loop before.
    summary.byType[type] = (summary.byType[type] ?? 0) + 1
  }
  return summary
}

/** Null for a damaged entry. */
function typeOf(item: unknown): string | null {
  if (typeof item !== 'object' || item === null || Array.isArray(item)) return null
  const { type } = item as { type?: unknown }
  if (typeof type !== 'string') return null
  // A type that isn't known comes from the file and could be any text, so it is counted under one
  // fixed name.
  return isItemType(type) ? type : 'other'
}

function readTime(time: unknown): string | null {
  if (typeof time !== 'string' || !ISO_TIME.test(time)) return null
  const timeMs = Date.parse(time)
  // The check for NaN has to come first, because toISOString throws on an invalid date.
  return Number.isNaN(timeMs) ? null : new Date(timeMs).toISOString()
}
