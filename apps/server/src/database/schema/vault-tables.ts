/**
 * A trigger that refuses an account's first keys and new vaults while the whole account is being deleted.
 *
 * Another server on this database may still handle a request from before the account's sessions ended. If that request
 * created the account's first vault, the deletion would be refused again and again, since it was ordered for an account
 * without a vault. The account could then neither be deleted nor used.
 */
const refuseWhileDeleting = (table: 'key_bundles' | 'vaults') => `
  CREATE TRIGGER IF NOT EXISTS account_being_deleted_${table} AFTER INSERT ON ${table}
  WHEN EXISTS (SELECT 1 FROM deletion_operations WHERE account_id = NEW.user_id AND action = 'account-delete')
  BEGIN SELECT RAISE(ABORT, 'this account is being deleted'); END;`

/**
 * The tables of keys, vaults, items and the change feed.
 *
 * `record_json` holds a whole record as it was written; the columns beside it repeat what ownership, order and
 * revision checks need. Ids are unique across all accounts. Times are ISO 8601 in UTC.
 *
 * Two more triggers on key_bundles and vaults enrol their owners in this product: see vault-enrolment.ts.
 */
export const VAULT_TABLES = `
  CREATE TABLE IF NOT EXISTS key_bundles (
    user_id     TEXT PRIMARY KEY,
    revision    INTEGER NOT NULL,
    record_json TEXT NOT NULL,
    sync_seq    INTEGER NOT NULL,
    updated_at  TEXT NOT NULL
  ) STRICT;

  -- An account counts as set up as soon as it has keys.
  CREATE TRIGGER IF NOT EXISTS account_bundle_initialized_insert AFTER INSERT ON key_bundles BEGIN
    UPDATE accounts SET vault_initialized = 1 WHERE id = NEW.user_id;
  END;
  CREATE TRIGGER IF NOT EXISTS account_bundle_initialized_update AFTER UPDATE ON key_bundles BEGIN
    UPDATE accounts SET vault_initialized = 1 WHERE id = NEW.user_id;
  END;
  ${refuseWhileDeleting('key_bundles')}

  CREATE TABLE IF NOT EXISTS vaults (
    id          TEXT PRIMARY KEY,
    user_id     TEXT NOT NULL,
    revision    INTEGER NOT NULL,
    record_json TEXT NOT NULL,
    sync_seq    INTEGER NOT NULL,
    updated_at  TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_vaults_user ON vaults (user_id);
  ${refuseWhileDeleting('vaults')}

  CREATE TABLE IF NOT EXISTS vault_items (
    id          TEXT PRIMARY KEY,
    vault_id    TEXT NOT NULL,
    user_id     TEXT NOT NULL,
    revision    INTEGER NOT NULL,
    record_json TEXT NOT NULL,
    sync_seq    INTEGER NOT NULL,
    updated_at  TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_items_user ON vault_items (user_id);
  CREATE INDEX IF NOT EXISTS idx_items_vault ON vault_items (vault_id);

  CREATE TABLE IF NOT EXISTS sync_changes (
    seq         INTEGER PRIMARY KEY AUTOINCREMENT,
    user_id     TEXT NOT NULL,
    entity_type TEXT NOT NULL,
    entity_id   TEXT NOT NULL,
    revision    INTEGER NOT NULL,
    record_json TEXT NOT NULL,
    created_at  TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_changes_user_seq ON sync_changes (user_id, seq);
`
