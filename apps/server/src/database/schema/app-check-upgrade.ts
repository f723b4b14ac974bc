import type { Database } from '../open-database.ts'
import { query } from '../query.ts'
import { joinOrBegin } from '../transaction.ts'

/** A table's name is written into the SQL as it is, so only these names are accepted. */
const APP_TABLES = ['account_app_memberships', 'deletion_deliveries']

const CURRENT_CHECK = /check\s*\(\s*app\s+in\s*\(\s*'mirel'\s*,\s*'tavra'\s*,\s*'kol'\s*\)\s*\)/i

interface SchemaRow {
  type: string
  name: string
  sql: string
}

/**
 * Rebuilds a table from before "kol" was an application: SQLite can't change the check of a column. `createSql`
 * creates the table as it is today. Rows, indexes and triggers are kept.
 */
export function upgradeAppCheckForKol(db: Database, table: string, createSql: string) {
  if (!APP_TABLES.includes(table)) throw new TypeError('unknown app table')
  joinOrBegin(db, () => {
    const schema = query<SchemaRow>(
      db,
      'SELECT type, name, sql FROM sqlite_schema WHERE tbl_name = ? AND sql IS NOT NULL ORDER BY type, name',
    ).all(table)
    const stored = schema.find((entry) => entry.type === 'table')
    if (!stored || CURRENT_CHECK.test(stored.sql)) return

    const columns = query<{ name: string }>(db, 'SELECT name FROM pragma_table_info(?) ORDER BY cid')
      .all(table)
      .map(({ name }) => `"${name}"`)
      .join(', ')
    // The rows are copied twice. If the old table were renamed instead, triggers of other tables that write to it would
    // go on writing to the renamed table.
    db.exec(`CREATE TABLE ${table}_legacy AS SELECT * FROM ${table}`)
    db.exec(`DROP TABLE ${table}`)
    db.exec(createSql)
    db.exec(`INSERT INTO ${table} (${columns}) SELECT ${columns} FROM ${table}_legacy`)
    db.exec(`DROP TABLE ${table}_legacy`)
    const find = query(db, 'SELECT 1 FROM sqlite_schema WHERE name = ?')
    for (const { name, sql } of schema) if (!find.get(name)) db.exec(sql)
  })
}
