/**
 * Deletes the records of deletions a year after the deletion.
 *
 * Until then a digest of the account's id, or an application's receipt, can still prove that it took place. A deletion
 * that is not finished in every application is never touched.
 */

import { pruneStoredDeletions } from '../../data-deletion/tavra-deletion.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { errorName } from '../../lib/error-name.ts'
import { hashedSubject } from './subjects.ts'

const ONE_DAY_MS = 24 * 60 * 60_000
export const DELETION_RECORD_RETENTION_MS = 365 * ONE_DAY_MS

const IS_FINISHED = "state = 'complete' AND finalised_at IS NOT NULL"

interface PrunerOptions {
  db: Database
  now?: () => number
  intervalMs?: number
}

/** Prunes once at start, then every day until stopped. */
export function createDeletionRecordPruner({ db, now = Date.now, intervalMs = ONE_DAY_MS }: PrunerOptions) {
  if (!db || typeof now !== 'function' || !Number.isSafeInteger(intervalMs) || intervalMs <= 0) {
    throw new TypeError('invalid deletion record pruner arguments')
  }
  let timer: NodeJS.Timeout | undefined

  function pruneAgain() {
    try {
      pruneDeletionRecords(db, now())
    } catch (error) {
      // Nothing was deleted, so tomorrow's run finds the same records.
      console.error('Deletion records could not be pruned:', errorName(error))
    }
  }

  const pruner = Object.freeze({
    /** Throws when the first run fails: a database that can't be pruned stops the start-up. */
    start() {
      if (!timer) {
        pruneDeletionRecords(db, now())
        timer = setInterval(pruneAgain, intervalMs).unref()
      }
      return pruner
    },
    stop() {
      clearInterval(timer)
      timer = undefined
    },
  })
  return pruner
}

/** Deletes the records that are too old, all or none, and returns how many there were. */
export function pruneDeletionRecords(db: Database, now: number) {
  if (!Number.isSafeInteger(now)) throw new TypeError('pruneDeletionRecords needs a time in milliseconds')
  const cutoff = now - DELETION_RECORD_RETENTION_MS
  return immediate(db, () => ({ ...pruneStoredDeletions(db, cutoff), ...pruneOperations(db, cutoff) }))
}

/** Deletions across applications. */
function pruneOperations(db: Database, cutoff: number) {
  const isOld = `${IS_FINISHED} AND updated_at < ?`
  const deleteDeliveries = `
    DELETE FROM deletion_deliveries
    WHERE operation_id IN (SELECT operation_id FROM deletion_operations WHERE ${isOld})`
  const hashed = hashSubjects(db)
  const deliveries = query(db, deleteDeliveries).run(cutoff).changes
  const operations = query(db, `DELETE FROM deletion_operations WHERE ${isOld}`).run(cutoff).changes
  return { hashed, deliveries, operations }
}

/** Replaces the account's id in each finished deletion, however young, by its digest. Nothing needs the id any more. */
function hashSubjects(db: Database): number {
  const subjects = query<{ operation_id: string; account_id: string }>(
    db,
    `SELECT operation_id, account_id FROM deletion_operations WHERE ${IS_FINISHED} AND account_id NOT LIKE 'sha256:%'`,
  ).all()
  const replace = query(db, 'UPDATE deletion_operations SET account_id = ? WHERE operation_id = ?')
  for (const { operation_id, account_id } of subjects) replace.run(hashedSubject(account_id), operation_id)
  return subjects.length
}
