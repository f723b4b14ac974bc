/**
 * The tables of resource tokens. Codes and tokens are stored only as SHA-256 digests. Times are in milliseconds.
 *
 * A family is all tokens that a client has got from one consent of one person. They end together. Until then, a used
 * refresh token stays in its table, so that the server notices a second use.
 */
export const RESOURCE_TOKEN_TABLES = `
  CREATE TABLE IF NOT EXISTS oauth_dynamic_clients (
    client_id     TEXT PRIMARY KEY,
    redirect_uris TEXT NOT NULL,
    scope         TEXT NOT NULL,
    grant_types   TEXT NOT NULL,
    client_name   TEXT,
    created_at    INTEGER NOT NULL,
    last_used_at  INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS oauth_resource_codes (
    code_hash         TEXT PRIMARY KEY,
    client_id         TEXT NOT NULL,
    redirect_uri      TEXT NOT NULL,
    challenge         TEXT NOT NULL,
    resource          TEXT NOT NULL,
    scope             TEXT NOT NULL,
    account_id        TEXT NOT NULL,
    parent_token_hash TEXT NOT NULL,
    expires_at        INTEGER NOT NULL,
    used_at           INTEGER
  ) STRICT;

  CREATE TABLE IF NOT EXISTS oauth_resource_families (
    family_id  TEXT PRIMARY KEY,
    code_hash  TEXT NOT NULL,
    client_id  TEXT NOT NULL,
    account_id TEXT NOT NULL,
    resource   TEXT NOT NULL,
    scope      TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    revoked_at INTEGER
  ) STRICT;
  CREATE INDEX IF NOT EXISTS oauth_resource_families_by_account ON oauth_resource_families (account_id);
  CREATE INDEX IF NOT EXISTS oauth_resource_families_by_code ON oauth_resource_families (code_hash);
  CREATE INDEX IF NOT EXISTS oauth_resource_families_by_expiry ON oauth_resource_families (expires_at);

  CREATE TABLE IF NOT EXISTS oauth_resource_access_tokens (
    token_hash TEXT PRIMARY KEY,
    family_id  TEXT NOT NULL,
    scope      TEXT NOT NULL,
    issued_at  INTEGER NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS oauth_resource_access_tokens_by_family ON oauth_resource_access_tokens (family_id);

  CREATE TABLE IF NOT EXISTS oauth_refresh_tokens (
    token_hash TEXT PRIMARY KEY,
    family_id  TEXT NOT NULL,
    issued_at  INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    used_at    INTEGER
  ) STRICT;
  CREATE INDEX IF NOT EXISTS oauth_refresh_tokens_by_family ON oauth_refresh_tokens (family_id);
`
