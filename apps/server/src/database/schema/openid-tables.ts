/** The tables of the OpenID Connect provider. Secrets are stored only as SHA-256 digests. Times are in milliseconds. */
export const OPENID_TABLES = `
  CREATE TABLE IF NOT EXISTS oidc_codes (
    code_hash         TEXT PRIMARY KEY,
    client_id         TEXT NOT NULL,
    redirect_uri      TEXT NOT NULL,
    challenge         TEXT NOT NULL,
    nonce             TEXT,
    scope             TEXT NOT NULL,
    account_id        TEXT NOT NULL,
    parent_token_hash TEXT NOT NULL,
    auth_time         INTEGER NOT NULL, -- in seconds, as the id_token says it
    expires_at        INTEGER NOT NULL,
    used_at           INTEGER
  ) STRICT;

  CREATE TABLE IF NOT EXISTS oidc_access_tokens (
    token_hash        TEXT PRIMARY KEY,
    code_hash         TEXT NOT NULL,
    client_id         TEXT NOT NULL,
    account_id        TEXT NOT NULL,
    parent_token_hash TEXT NOT NULL,
    scope             TEXT NOT NULL,
    expires_at        INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS oidc_reauth_markers (
    id_hash           TEXT PRIMARY KEY,
    client_id         TEXT NOT NULL,
    binding           TEXT NOT NULL,
    parent_token_hash TEXT NOT NULL,
    requested_at      INTEGER NOT NULL,
    expires_at        INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS oidc_reauth_markers_by_session ON oidc_reauth_markers (parent_token_hash);
  CREATE INDEX IF NOT EXISTS oidc_reauth_markers_by_expiry ON oidc_reauth_markers (expires_at);
`
