/**
 * The tables of machines, which use an owner's API secrets while nobody is there. Times are in milliseconds.
 *
 * Uses don't go with their machine: whoever deletes a machine deletes its uses first. `handle` is a digest. The handle
 * itself is known to the machine alone.
 */
export const MACHINE_TABLES = `
  CREATE TABLE IF NOT EXISTS v1_machines (
    machine_uid            TEXT PRIMARY KEY,
    account_id             TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    environment            TEXT NOT NULL,
    label                  TEXT NOT NULL,
    public_key_record_json TEXT NOT NULL,
    created_at             INTEGER NOT NULL,
    revoked_at             INTEGER,
    stop_epoch_at_issue    INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_v1_machines_account ON v1_machines (account_id);

  CREATE TABLE IF NOT EXISTS v1_machine_tokens (
    token_id          TEXT PRIMARY KEY,
    machine_uid       TEXT NOT NULL REFERENCES v1_machines(machine_uid) ON DELETE CASCADE,
    account_id        TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    secret_hash       BLOB NOT NULL,
    created_at        INTEGER NOT NULL,
    expires_at        INTEGER NOT NULL,
    revoked_at        INTEGER,
    last_used_at      INTEGER,
    last_used_channel TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_v1_machine_tokens_account ON v1_machine_tokens (account_id);
  CREATE INDEX IF NOT EXISTS idx_v1_machine_tokens_machine ON v1_machine_tokens (machine_uid);

  CREATE TABLE IF NOT EXISTS v1_machine_grants (
    machine_uid          TEXT NOT NULL REFERENCES v1_machines(machine_uid) ON DELETE CASCADE,
    item_id              TEXT NOT NULL,
    vault_id             TEXT NOT NULL,
    mode                 TEXT NOT NULL CHECK (mode IN ('allowed', 'never')),
    envelope_record_json TEXT,
    generation           INTEGER NOT NULL,
    daily_limit          INTEGER NOT NULL,
    created_at           INTEGER NOT NULL,
    revoked_at           INTEGER,
    PRIMARY KEY (machine_uid, item_id)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS v1_machine_uses (
    handle      TEXT PRIMARY KEY,
    machine_uid TEXT NOT NULL REFERENCES v1_machines(machine_uid),
    item_id     TEXT NOT NULL,
    run_id      TEXT NOT NULL,
    created_at  INTEGER NOT NULL,
    result      TEXT,
    reason      TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_v1_machine_uses_daily ON v1_machine_uses (machine_uid, created_at);
`
