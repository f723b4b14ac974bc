import type { Database } from '../open-database.ts'

/**
 * Holds the ids of a vault's live items. Without it SQLite would read through every record of the vault to find them, and
 * these can be gigabytes.
 */
export function createLiveItemIndex(db: Database) {
  db.exec(`
    DROP INDEX idx_items_vault;
    CREATE INDEX idx_items_vault ON vault_items (vault_id, deleted, id);
  `)
}
