/*
 * Looks up tables and columns in SQLite's own catalogue. No row means no, so `hasColumn` is false
 * for a missing table too.
 */
import type { Database } from './open.ts'
import { query } from './query.ts'

export function hasTable(db: Database, table: string): boolean {
  return query(db, "SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(table) !== undefined
}

export function hasColumn(db: Database, table: string, column: string): boolean {
  return query(db, 'SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column) !== undefined
}
