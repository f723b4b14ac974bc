import type { Database } from './open-database.ts'
import { query } from './query.ts'

/** For whoever reads a database that an earlier release may have left. */
export function hasTable(db: Database, name: string): boolean {
  return query(db, "SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(name) !== undefined
}
