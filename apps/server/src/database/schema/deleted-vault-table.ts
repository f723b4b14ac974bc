import type { Database } from '../open-database.ts'

/**
 * Names the accounts whose vaults are deleted while their records are still there. `up_to_seq` is the last change that
 * belongs to the deleted vaults: the account may have begun a new one.
 */
export function createDeletedVaultTable(db: Database) {
  db.exec(`
    CREATE TABLE deleted_vaults (account_id TEXT PRIMARY KEY, up_to_seq INTEGER NOT NULL) STRICT;
    CREATE INDEX idx_envelopes_recipient ON vault_key_envelopes (recipient_user_id);
  `)
}
