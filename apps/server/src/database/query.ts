import type { SQLInputValue } from 'node:sqlite'
import { remember } from '../lib/remember.ts'
import type { Database } from './open-database.ts'

/** A prepared statement. Rows have no prototype: copy their fields before handing them on as plain objects. */
export interface Query<Row> {
  get(...values: SQLInputValue[]): Row | undefined
  all(...values: SQLInputValue[]): Row[]
  /** Returns the rows one by one. The loop over them must end before the statement is used again. */
  iterate(...values: SQLInputValue[]): Iterable<Row>
  run(...values: SQLInputValue[]): { changes: number; lastInsertRowid: number }
}

/** Prepares `sql` once. `Row` is the type of the rows that it returns. */
export function query<Row = never>(db: Database, sql: string): Query<Row> {
  return db.prepare(sql) as unknown as Query<Row>
}

type SharedQuery<Row> = Omit<Query<Row>, 'iterate'>

const sharedQueries = new WeakMap<Database, (sql: string) => Query<unknown>>()

/**
 * Like `query`, for functions that get the database with every call. Preparing takes as long as reading, so the statement
 * is prepared for the first call and kept for the others.
 */
export function sharedQuery<Row = never>(db: Database, sql: string): SharedQuery<Row> {
  let prepared = sharedQueries.get(db)
  if (!prepared) {
    prepared = remember((sql) => query<unknown>(db, sql))
    sharedQueries.set(db, prepared)
  }
  return prepared(sql) as SharedQuery<Row>
}
