/**
 * The tables of passports: an owner's standing rules for one install. Versions are never changed.
 *
 * `v1_agent_passport_denies` repeats the "never" rows of the newest version, so that a refusal is found at once.
 */
export const PASSPORT_TABLES = `
  CREATE TABLE IF NOT EXISTS v1_agent_passport_versions (
    account_id TEXT NOT NULL,
    agent_uid  TEXT NOT NULL,
    version    INTEGER NOT NULL,
    rows_json  TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (account_id, agent_uid, version)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS v1_agent_passport_denies (
    account_id       TEXT NOT NULL,
    agent_uid        TEXT NOT NULL,
    target_type      TEXT NOT NULL CHECK (target_type IN ('item', 'vault')),
    target_id        TEXT NOT NULL,
    operation        TEXT NOT NULL CHECK (operation = 'USE'),
    passport_version INTEGER NOT NULL,
    PRIMARY KEY (account_id, agent_uid, target_type, target_id, operation)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_passport_denies_use ON v1_agent_passport_denies
    (account_id, agent_uid, operation, target_type, target_id);

  CREATE TABLE IF NOT EXISTS v1_agent_passport_grants (
    account_id       TEXT NOT NULL,
    agent_uid        TEXT NOT NULL,
    passport_version INTEGER NOT NULL,
    row_key          TEXT NOT NULL,
    grant_id         TEXT NOT NULL,
    PRIMARY KEY (account_id, agent_uid, passport_version, row_key)
  ) STRICT;
`
