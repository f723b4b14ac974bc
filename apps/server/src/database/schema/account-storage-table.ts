import type { Database } from '../open-database.ts'

/** Keeps for each account how many bytes its records have, every version of them. */
export function createAccountStorageTable(db: Database) {
  db.exec(`
    CREATE TABLE account_storage (user_id TEXT PRIMARY KEY, bytes INTEGER NOT NULL) STRICT;
    INSERT INTO account_storage
    SELECT user_id, sum(bytes) FROM (
      SELECT user_id, octet_length(record_json) AS bytes FROM sync_changes
      UNION ALL SELECT owner_user_id, octet_length(record_json) FROM vault_memberships
      UNION ALL SELECT owner_user_id, octet_length(record_json) FROM item_shares
      UNION ALL SELECT user_id, octet_length(vault_key_envelopes.record_json) FROM vault_key_envelopes JOIN vaults ON id = vault_id
    ) GROUP BY user_id;
  `)
}
