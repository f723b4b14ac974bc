/**
 * The tables of people's accounts.
 *
 * Tokens, codes and the ids of unfinished sign-ups and sign-ins are stored only as SHA-256 digests, passwords only as
 * OPAQUE records. Times are in milliseconds. A row is invalid from its `expires_at` on, even before it is deleted.
 */
export const ACCOUNT_TABLES = `
  -- Triggers on key_bundles set vault_initialized as soon as the account has keys: see vault-tables.ts.
  CREATE TABLE IF NOT EXISTS accounts (
    id                     TEXT PRIMARY KEY,
    email                  TEXT NOT NULL UNIQUE,
    password_record        TEXT NOT NULL,
    recovery_record        TEXT,
    created_at             INTEGER NOT NULL,
    credentials_updated_at INTEGER NOT NULL,
    credential_revision    INTEGER NOT NULL DEFAULT 1,
    vault_initialized      INTEGER NOT NULL DEFAULT 1
  ) STRICT;

  CREATE TABLE IF NOT EXISTS account_email_codes (
    email      TEXT NOT NULL,
    purpose    TEXT NOT NULL,
    salt       TEXT NOT NULL,
    code_hash  TEXT NOT NULL,
    attempts   INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    PRIMARY KEY (email, purpose)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_account_email_codes_expiry ON account_email_codes (expires_at);

  CREATE TABLE IF NOT EXISTS account_pending_signups (
    id_hash    TEXT PRIMARY KEY,
    email      TEXT NOT NULL,
    account_id TEXT NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_account_pending_signups_expiry ON account_pending_signups (expires_at);

  CREATE TABLE IF NOT EXISTS account_login_states (
    id_hash             TEXT PRIMARY KEY,
    account_id          TEXT,
    kind                TEXT NOT NULL,
    server_state        TEXT NOT NULL,
    credential_revision INTEGER,
    session_token_hash  TEXT,
    expires_at          INTEGER NOT NULL,
    binding_json        TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_account_login_states_expiry ON account_login_states (expires_at);

  CREATE TABLE IF NOT EXISTS account_sessions (
    token_hash     TEXT PRIMARY KEY,
    account_id     TEXT NOT NULL,
    method         TEXT NOT NULL,
    created_at     INTEGER NOT NULL,
    expires_at     INTEGER NOT NULL,
    last_used_at   INTEGER NOT NULL,
    revoked_at     INTEGER,
    established_at INTEGER,
    device_label   TEXT,
    session_id     TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_account_sessions_account ON account_sessions (account_id);
  CREATE INDEX IF NOT EXISTS idx_account_sessions_expiry ON account_sessions (expires_at);
  CREATE UNIQUE INDEX IF NOT EXISTS idx_account_sessions_session_id ON account_sessions (session_id);

  CREATE TABLE IF NOT EXISTS account_two_step (
    account_id        TEXT PRIMARY KEY,
    secret_iv         BLOB NOT NULL,
    secret_ciphertext BLOB NOT NULL,
    secret_tag        BLOB NOT NULL,
    enabled           INTEGER NOT NULL DEFAULT 0
  ) STRICT;

  CREATE TABLE IF NOT EXISTS account_recovery_codes (
    account_id TEXT NOT NULL,
    salt       TEXT NOT NULL,
    code_hash  TEXT NOT NULL,
    used_at    INTEGER,
    PRIMARY KEY (account_id, code_hash)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS account_credential_finishes (
    account_id   TEXT NOT NULL,
    key_hash     TEXT NOT NULL,
    request_hash TEXT NOT NULL,
    sync_seq     INTEGER NOT NULL,
    created_at   INTEGER NOT NULL,
    PRIMARY KEY (account_id, key_hash)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS account_rate_limits (
    bucket       TEXT PRIMARY KEY,
    window_start INTEGER NOT NULL,
    count        INTEGER NOT NULL,
    window_ms    INTEGER
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_account_rate_limits_address
    ON account_rate_limits (window_start + window_ms) WHERE instr(bucket, ':ip:') > 0;
`
