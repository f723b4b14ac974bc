import { resolve } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

export type Database = DatabaseSync

/**
 * Opens the one SQLite file of a server; without a path, a private database in memory. A statement that meets
 * another connection's lock waits up to five seconds for it.
 */
export function openDatabase(path = ':memory:'): Database {
  const db = new DatabaseSync(path, { timeout: 5000, enableForeignKeyConstraints: true })
  // A commit ends with the removal of the journal. By default that isn't flushed: a power cut soon after would bring the
  // journal back, and SQLite would undo a write that was already answered.
  db.exec('PRAGMA synchronous = EXTRA')
  return db
}

/** Opens a database file that must exist, and never writes to it. */
export function openForReading(path: string, timeoutMs = 5000): Database {
  // As an absolute path, ":memory:" or an empty one names no file, where SQLite would hand out an empty database.
  return new DatabaseSync(resolve(path), { readOnly: true, timeout: timeoutMs })
}
