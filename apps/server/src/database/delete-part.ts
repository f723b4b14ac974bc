import type { Database } from './open-database.ts'
import { sharedQuery } from './query.ts'

/** How many rows one transaction deletes of a table that can have millions. They take some 20 ms. */
const PART = 400

/**
 * Deletes some of an account's rows, and returns whether any may be left. `ownerColumn` holds the account's id. Needs an
 * open transaction.
 */
export function deletePart(db: Database, table: string, ownerColumn: string, accountId: string): boolean {
  const sql = `DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE ${ownerColumn} = ? LIMIT ${PART})`
  return sharedQuery(db, sql).run(accountId).changes === PART
}
