/*
 * Holds the schema as one SQL script and runs it in a single transaction. Vaults, items and key
 * bundles have one row per id with the latest record, while `sync_changes` numbers its rows with a
 * `seq` that SQLite never uses twice. Memberships and item shares have one row per recipient, but
 * envelopes are also keyed by generation, so a new one can stand beside the older ones. No table
 * declares a foreign key: deleting a vault's row leaves its items, memberships and envelopes, and
 * rows may be written in any order.
 */
import type { Database } from '../database/open.ts'
import { immediate } from '../database/transaction.ts'

/**
 * The tables of vaults, sharing and token counts.
 *
 * `record_json` holds a whole record as it was written; the columns beside it repeat what ownership, order and
 * revision checks need. Ids are unique across all accounts. Times are ISO 8601 in UTC.
 */
const VAULT_TABLES = `
  CREATE TABLE IF NOT EXISTS privacy_pass_daily_counts (
    account_id TEXT NOT NULL,
    day        TEXT NOT NULL,
    count      INTEGER NOT NULL CHECK (count >= 0),
    PRIMARY KEY (account_id, day)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS key_bundles (
    user_id     TEXT PRIMARY KEY,
    revision    INTEGER NOT NULL,
    record_json TEXT NOT NULL,
    sync_seq    INTEGER NOT NULL,
    updated_at  TEXT NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS vaults (
    id          TEXT PRIMARY KEY,
    user_id     TEXT NOT NULL,
    revision    INTEGER NOT NULL,
    record_json TEXT NOT NULL,
    sync_seq    INTEGER NOT NULL,
    updated_at  TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_vaults_user ON vaults (user_id);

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

  CREATE TABLE IF NOT EXISTS sharing_identities (
    user_id     TEXT PRIMARY KEY,
    revision    INTEGER NOT NULL,
    record_json TEXT NOT NULL,
    updated_at  TEXT NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS vault_memberships (
    vault_id       TEXT NOT NULL,
    member_user_id TEXT NOT NULL,
    owner_user_id  TEXT NOT NULL,
    revision       INTEGER NOT NULL,
    generation     INTEGER NOT NULL,
    status         TEXT NOT NULL,
    record_json    TEXT NOT NULL,
    updated_at     TEXT NOT NULL,
    PRIMARY KEY (vault_id, member_user_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_memberships_member ON vault_memberships (member_user_id, status);

  CREATE TABLE IF NOT EXISTS vault_key_envelopes (
    vault_id          TEXT NOT NULL,
    recipient_user_id TEXT NOT NULL,
    generation        INTEGER NOT NULL,
    record_json       TEXT NOT NULL,
    created_at        TEXT NOT NULL,
    PRIMARY KEY (vault_id, recipient_user_id, generation)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS item_shares (
    item_id           TEXT NOT NULL,
    recipient_user_id TEXT NOT NULL,
    owner_user_id     TEXT NOT NULL,
    revision          INTEGER NOT NULL,
    generation        INTEGER NOT NULL,
    status            TEXT NOT NULL,
    record_json       TEXT NOT NULL,
    updated_at        TEXT NOT NULL,
    PRIMARY KEY (item_id, recipient_user_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_item_shares_recipient ON item_shares (recipient_user_id, status);
`

/** Creates the tables that are missing, all of them or none. */
export function createVaultTables(db: Database) {
  // Running this again on a finished database changes nothing. IF NOT EXISTS looks at the name
  // alone, so a column added to the script doesn't reach a table that already exists; that needs a
  // step of its own. The tables must be there before `enrolVaultOwners` runs, since its triggers
  // are attached to `key_bundles` and `vaults`.
  immediate(db, () => db.exec(VAULT_TABLES))
}
