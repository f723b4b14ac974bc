/**
 * Many rows, made ready beside the real ones.
 *
 * Ten thousand rows that change at once or not at all would hold everybody up. So they are checked and written in steps, into
 * a table that only this connection sees and that is gone after a crash. A statement or two then put them in place.
 */
import type { Steps } from '../lib/steps.ts'
import type { Database } from './open-database.ts'
import { type Query, query } from './query.ts'
import { joinOrBegin } from './transaction.ts'

/** They take a millisecond or two. */
const ROWS_AT_ONCE = 100

let staged = 0

/**
 * Returns the name of a new table with `position` and these columns. `insertRow` adds the row of one element, by the statement
 * that it gets. Whoever has the name drops the table.
 */
export function* stageRows<Element>(
  db: Database,
  columns: readonly string[],
  elements: readonly Element[],
  insertRow: (element: Element, insert: Query<never>) => void,
): Steps<string> {
  const table = `temp.staged_rows_${staged++}`
  db.exec(`CREATE TABLE ${table} (position INTEGER PRIMARY KEY, ${columns.join()}) STRICT`)
  const insert = query(db, `INSERT INTO ${table} VALUES (?, ${columns.map(() => '?').join()})`)
  let isComplete = false
  try {
    for (let start = 0; start < elements.length; start += ROWS_AT_ONCE) {
      // One transaction for each row would take twice as long.
      joinOrBegin(db, () => {
        for (const element of elements.slice(start, start + ROWS_AT_ONCE)) insertRow(element, insert)
      })
      yield
    }
    isComplete = true
    return table
  } finally {
    if (!isComplete) dropStagedRows(db, table)
  }
}

export function dropStagedRows(db: Database, table: string) {
  db.exec(`DROP TABLE ${table}`)
}
