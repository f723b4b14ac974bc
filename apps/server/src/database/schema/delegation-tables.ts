/**
 * The tables of delegation: what applications may do for a person who has signed in to them with the account here.
 *
 * Tokens, codes and handles are stored only as SHA-256 digests. Times are in milliseconds. `generation` is that of the
 * app membership that the client needs, or 0 for a client that needs no membership.
 */
export const DELEGATION_TABLES = `
  CREATE TABLE IF NOT EXISTS v1_parent_ids (
    token_hash TEXT PRIMARY KEY,
    account_id TEXT NOT NULL,
    parent_id  TEXT NOT NULL UNIQUE
  ) STRICT;

  CREATE TABLE IF NOT EXISTS v1_delegations (
    handle_hash       TEXT PRIMARY KEY,
    client_id         TEXT NOT NULL,
    account_id        TEXT NOT NULL,
    parent_token_hash TEXT NOT NULL,
    generation        INTEGER NOT NULL,
    issued_at         INTEGER NOT NULL,
    expires_at        INTEGER NOT NULL,
    revoked_at        INTEGER,
    scope             TEXT NOT NULL DEFAULT '[]'
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_v1_delegations_account ON v1_delegations (account_id);
  CREATE INDEX IF NOT EXISTS idx_v1_delegations_parent ON v1_delegations (parent_token_hash);

  CREATE TABLE IF NOT EXISTS v1_codes (
    code_hash         TEXT PRIMARY KEY,
    client_id         TEXT NOT NULL,
    account_id        TEXT NOT NULL,
    redirect_uri      TEXT NOT NULL,
    parent_token_hash TEXT NOT NULL,
    generation        INTEGER NOT NULL,
    nonce             TEXT NOT NULL,
    challenge         TEXT NOT NULL,
    expires_at        INTEGER NOT NULL,
    consumed_at       INTEGER,
    scope             TEXT NOT NULL DEFAULT '[]'
  ) STRICT;
`
