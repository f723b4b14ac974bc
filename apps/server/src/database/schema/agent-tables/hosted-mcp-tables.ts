/**
 * The tables of the hosted MCP endpoint and its authorisation server. Times are in milliseconds.
 *
 * Of codes, tokens and handles only digests are kept. All tokens of one agent credential belong to one connection.
 * `last_used_at` of a client is null until somebody has allowed it. From then on `network` is null, which says where it
 * registered from. `remote_mcp_allowed_clients` holds the clients that each account allowed last, if they had registered
 * themselves. `remote_mcp_relays` holds the uses that wait for the owner's browser, and `relay_hash` is null until a
 * browser has taken one on.
 */
export const HOSTED_MCP_TABLES = `
  CREATE TABLE IF NOT EXISTS remote_mcp_clients (
    client_id     TEXT PRIMARY KEY,
    client_name   TEXT NOT NULL,
    redirect_uris TEXT NOT NULL,
    created_at    INTEGER NOT NULL,
    last_used_at  INTEGER,
    network       TEXT
  ) STRICT;

  CREATE TABLE IF NOT EXISTS remote_mcp_allowed_clients (
    client_id  TEXT NOT NULL REFERENCES remote_mcp_clients(client_id) ON DELETE CASCADE,
    account_id TEXT NOT NULL,
    allowed_at INTEGER NOT NULL,
    PRIMARY KEY (client_id, account_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_remote_mcp_allowed_clients_account ON remote_mcp_allowed_clients
    (account_id, allowed_at);

  CREATE TABLE IF NOT EXISTS remote_mcp_codes (
    code_hash      TEXT PRIMARY KEY,
    client_id      TEXT NOT NULL,
    redirect_uri   TEXT NOT NULL,
    code_challenge TEXT NOT NULL,
    account_id     TEXT NOT NULL,
    credential_id  TEXT NOT NULL,
    expires_at     INTEGER NOT NULL,
    used_at        INTEGER,
    resource       TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_remote_mcp_codes_connection ON remote_mcp_codes (account_id, credential_id);
  CREATE INDEX IF NOT EXISTS idx_remote_mcp_codes_expiry ON remote_mcp_codes (expires_at);

  CREATE TABLE IF NOT EXISTS remote_mcp_tokens (
    token_hash    TEXT PRIMARY KEY,
    kind          TEXT NOT NULL CHECK (kind IN ('access', 'refresh')),
    client_id     TEXT NOT NULL,
    account_id    TEXT NOT NULL,
    credential_id TEXT NOT NULL,
    expires_at    INTEGER NOT NULL,
    revoked_at    INTEGER,
    rotated_at    INTEGER,
    audience      TEXT,
    cnf_jkt       TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_remote_mcp_tokens_connection ON remote_mcp_tokens (account_id, credential_id);
  CREATE INDEX IF NOT EXISTS idx_remote_mcp_tokens_expiry ON remote_mcp_tokens (expires_at);

  CREATE TABLE IF NOT EXISTS remote_mcp_operations (
    operation_id     TEXT PRIMARY KEY,
    account_id       TEXT NOT NULL,
    credential_id    TEXT NOT NULL,
    grant_id         TEXT NOT NULL,
    target_id        TEXT NOT NULL,
    run_id           TEXT NOT NULL,
    approval_id      TEXT,
    use_handle_hash  TEXT,
    created_at       INTEGER NOT NULL,
    cap_approval_id  TEXT,
    destination_host TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_remote_mcp_operations_account ON remote_mcp_operations (account_id, created_at);

  CREATE TABLE IF NOT EXISTS remote_mcp_relays (
    use_handle_hash TEXT PRIMARY KEY,
    relay_hash      TEXT,
    authorised_host TEXT,
    account_id      TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_remote_mcp_relays_handle ON remote_mcp_relays (relay_hash);
  CREATE INDEX IF NOT EXISTS idx_remote_mcp_relays_account ON remote_mcp_relays (account_id, relay_hash);
`
