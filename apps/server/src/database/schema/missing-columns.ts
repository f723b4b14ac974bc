import type { Database } from '../open-database.ts'
import { query } from '../query.ts'

/** A table, its column, and the column's definition. */
export type AddedColumn = readonly [table: string, column: string, definition: string]

/** Gives older tables the columns that they lack. Tables that are missing altogether are left to the caller. */
export function addMissingColumns(db: Database, added: readonly AddedColumn[]) {
  const findColumns = query<{ name: string }>(db, 'SELECT name FROM pragma_table_info(?)')
  for (const [table, column, definition] of added) {
    const columns = findColumns.all(table)
    if (columns.length === 0 || columns.some(({ name }) => name === column)) continue
    db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`)
  }
}
