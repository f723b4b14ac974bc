import type { SQLInputValue } from 'node:sqlite'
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
