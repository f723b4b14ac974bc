import { DatabaseSync } from 'node:sqlite'

export type Database = DatabaseSync

/**
 * Opens the one SQLite file of a server; without a path, a private database in memory. A statement that meets
 * another connection's lock waits up to five seconds for it.
 */
export function openDatabase(path = ':memory:'): Database {
  return new DatabaseSync(path, { timeout: 5000, enableForeignKeyConstraints: true })
}
