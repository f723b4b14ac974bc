import type { Database } from './open-database.ts'

/** Runs `work` under the write lock and keeps everything it wrote, or nothing. */
export function immediate<T>(db: Database, work: () => T): T {
  db.exec('BEGIN IMMEDIATE')
  try {
    const result = finished(work())
    db.exec('COMMIT')
    return result
  } catch (error) {
    // After some failures, a full disk among them, SQLite has already rolled back by itself.
    if (db.isTransaction) db.exec('ROLLBACK')
    throw error
  }
}

/**
 * Like `immediate`, but when `work` throws an error for which `isRefusal` returns true, its writes are committed before
 * the error is thrown: some refusals must leave a record. When that commit fails, its error is thrown instead.
 */
export function immediateKeeping<T>(db: Database, isRefusal: (error: unknown) => boolean, work: () => T): T {
  const outcome = immediate(db, () => {
    try {
      return { result: finished(work()) }
    } catch (error) {
      if (!isRefusal(error)) throw error
      return { refusal: error }
    }
  })
  if ('refusal' in outcome) throw outcome.refusal
  return outcome.result
}

/** Takes part in the transaction that the caller has open, else runs one of its own. */
export function joinOrBegin<T>(db: Database, work: () => T): T {
  return db.isTransaction ? finished(work()) : immediate(db, work)
}

/** Runs one step inside an open transaction. When the step fails, only its own writes are undone. */
export function savepoint<T>(db: Database, work: () => T): T {
  db.exec('SAVEPOINT step')
  try {
    const result = finished(work())
    db.exec('RELEASE step')
    return result
  } catch (error) {
    if (db.isTransaction) db.exec('ROLLBACK TO step; RELEASE step')
    throw error
  }
}

/** Refuses a promise: the transaction would be committed before the writes that belong to it. */
function finished<T>(result: T): T {
  if (result instanceof Promise) throw new TypeError('a transaction must finish synchronously')
  return result
}
