import { resolve } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

export type Database = DatabaseSync

/**
 * Opens a server's one SQLite file; without a path, a private database in memory. While another connection holds the
 * lock, a statement waits up to five seconds for it.
 */
export function openDatabase(path = ':memory:'): Database {
  const db = new DatabaseSync(path, { timeout: 5000, enableForeignKeyConstraints: true })
  // A commit ends when SQLite removes the journal. By default the removal isn't flushed to the disk: a power cut soon
  // after would bring the journal back, and SQLite would undo a write that the client was told is stored.
  db.exec('PRAGMA synchronous = EXTRA')
  // By default what is deleted stays readable in the file until something else is written in its place.
  db.exec('PRAGMA secure_delete = ON')
  return db
}

/** Opens a database file that must exist, and never writes to it. */
export function openForReading(path: string, timeoutMs = 5000): Database {
  // For ":memory:" or an empty path, SQLite would open a new, empty database. As absolute paths they name no database
  // file, so opening fails.
  return new DatabaseSync(resolve(path), { readOnly: true, timeout: timeoutMs })
}
