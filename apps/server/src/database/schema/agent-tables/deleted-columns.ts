import type { Database } from '../../open-database.ts'

/**
 * Says beside each vault and item whether it is deleted. Whoever looks for what agents may use needn't read the records
 * then, which can be large.
 *
 * An index on the records' own flag would parse each record again when it is saved, which can take as long as all the
 * rest of the save.
 */
export function addDeletedColumns(db: Database) {
  for (const table of ['vaults', 'vault_items']) {
    db.exec(`
      ALTER TABLE ${table} ADD COLUMN deleted INTEGER NOT NULL DEFAULT 0;
      UPDATE ${table} SET deleted = 1 WHERE json_extract(record_json, '$.deleted') = 1`)
  }
}
