/**
 * What the server remembers of deletions. The ids of deleted accounts and of used intents are stored only as SHA-256
 * digests. Times are in milliseconds.
 */
export const DELETION_RECORD_TABLES = `
  CREATE TABLE IF NOT EXISTS account_deletion_tombstones (
    account_id_hash TEXT PRIMARY KEY,
    deleted_at      INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS tavra_deletion_receipts (
    operation_id    TEXT PRIMARY KEY,
    account_id_hash TEXT NOT NULL,
    removed         INTEGER NOT NULL CHECK (removed IN (0, 1)),
    completed_at    INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS deletion_intent_uses (
    jti_hash     TEXT PRIMARY KEY,
    operation_id TEXT NOT NULL,
    used_at      INTEGER NOT NULL
  ) STRICT;
`

/**
 * The deletions across applications that people have asked for. `account_id` holds the account's id until the deletion
 * is finished, and its digest from then on. Times are in milliseconds.
 */
export const DELETION_OPERATION_TABLE = `
  -- Triggers on key_bundles and vaults read this table: see vault-tables.ts.
  CREATE TABLE IF NOT EXISTS deletion_operations (
    operation_id        TEXT PRIMARY KEY,
    account_id          TEXT NOT NULL,
    action              TEXT NOT NULL,
    expected_json       TEXT NOT NULL,
    state               TEXT NOT NULL CHECK (state IN ('pending', 'retrying', 'complete')),
    status_token_hash   TEXT NOT NULL,
    status_expires_at   INTEGER NOT NULL,
    commit_session_hash TEXT NOT NULL,
    commit_intent_hash  TEXT NOT NULL,
    sealed_status_token TEXT,
    replay_until        INTEGER NOT NULL,
    created_at          INTEGER NOT NULL,
    updated_at          INTEGER NOT NULL,
    alerted_at          INTEGER,
    finalised_at        INTEGER
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_deletion_operations_account ON deletion_operations (account_id);
`

/** Whether each application has been told of a deletion, and what it has answered. Times are in milliseconds. */
export const DELETION_DELIVERY_TABLE = `
  CREATE TABLE IF NOT EXISTS deletion_deliveries (
    operation_id TEXT NOT NULL,
    app          TEXT NOT NULL CHECK (app IN ('mirel', 'tavra', 'kol')),
    state        TEXT NOT NULL CHECK (state IN ('pending', 'retrying', 'complete')),
    attempts     INTEGER NOT NULL,
    next_at      INTEGER NOT NULL,
    error        TEXT,
    receipt_json TEXT,
    PRIMARY KEY (operation_id, app)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_deletion_deliveries_due ON deletion_deliveries (state, next_at);
`
