import type { Database } from '../open-database.ts'

/**
 * Finds the newest change of each of an account's items, and all changes of its keys and vaults. Without them SQLite would
 * read through every version that the items have had, and these can be a hundred times as many.
 */
export function createNewestChangeIndexes(db: Database) {
  db.exec(`
    DROP INDEX idx_items_user;
    CREATE INDEX idx_items_user ON vault_items (user_id, sync_seq);
    CREATE INDEX idx_changes_keys ON sync_changes (user_id, seq) WHERE entity_type <> 'item';
  `)
}
