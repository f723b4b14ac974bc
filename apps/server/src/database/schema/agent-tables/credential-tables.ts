/**
 * The tables of agent credentials and installs. Times are in milliseconds.
 *
 * In databases of earlier releases `agent_uid` may be null by its definition, so triggers see to it.
 * `v1_agent_grant_bindings` says which install a grant belongs to. The first install that touches a grant keeps it.
 */
export const AGENT_CREDENTIAL_TABLES = `
  CREATE TABLE IF NOT EXISTS v1_agent_credentials (
    credential_id       TEXT PRIMARY KEY,
    account_id          TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    agent_id            TEXT NOT NULL,
    label               TEXT NOT NULL,
    secret_hash         BLOB NOT NULL,
    created_at          INTEGER NOT NULL,
    expires_at          INTEGER NOT NULL,
    stop_epoch_at_issue INTEGER NOT NULL,
    revoked_at          INTEGER,
    channel             TEXT NOT NULL CHECK (channel IN ('cli', 'mcp', 'extension')),
    last_used_at        INTEGER,
    last_used_channel   TEXT,
    replaces_id         TEXT,
    overlap_until       INTEGER,
    agent_uid           TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_v1_agent_credentials_account ON v1_agent_credentials (account_id, agent_id);
  CREATE TRIGGER IF NOT EXISTS v1_agent_credentials_uid_insert BEFORE INSERT ON v1_agent_credentials
    WHEN NEW.agent_uid IS NULL BEGIN SELECT RAISE(ABORT, 'agent_uid is required'); END;
  CREATE TRIGGER IF NOT EXISTS v1_agent_credentials_uid_update BEFORE UPDATE OF agent_uid ON v1_agent_credentials
    WHEN NEW.agent_uid IS NULL BEGIN SELECT RAISE(ABORT, 'agent_uid is required'); END;

  CREATE TABLE IF NOT EXISTS v1_agents (
    agent_uid  TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    agent_id   TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    retired_at INTEGER
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_v1_agents_account ON v1_agents (account_id, agent_id, retired_at);

  CREATE TABLE IF NOT EXISTS v1_agent_grant_bindings (
    account_id TEXT NOT NULL,
    grant_id   TEXT NOT NULL,
    agent_uid  TEXT NOT NULL,
    bound_at   INTEGER NOT NULL,
    PRIMARY KEY (account_id, grant_id)
  ) STRICT;
`
