/** The tables of companies. Times are in milliseconds. When a person leaves, the membership stays as "removed". */
export const COMPANY_TABLES = `
  CREATE TABLE IF NOT EXISTS orgs (
    id         TEXT PRIMARY KEY,
    name       TEXT NOT NULL CHECK (length(name) BETWEEN 1 AND 80),
    created_at INTEGER NOT NULL,
    deleted_at INTEGER
  ) STRICT;

  CREATE TABLE IF NOT EXISTS org_memberships (
    org_id     TEXT NOT NULL,
    account_id TEXT NOT NULL,
    role       TEXT NOT NULL CHECK (role IN ('owner', 'admin', 'member')),
    state      TEXT NOT NULL CHECK (state IN ('active', 'removed')),
    generation INTEGER NOT NULL,
    joined_at  INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (org_id, account_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_org_memberships_account ON org_memberships (account_id, state);

  CREATE TABLE IF NOT EXISTS org_invites (
    id          TEXT PRIMARY KEY,
    org_id      TEXT NOT NULL,
    email       TEXT NOT NULL,
    role        TEXT NOT NULL CHECK (role IN ('admin', 'member')),
    token_hash  TEXT NOT NULL UNIQUE,
    invited_by  TEXT NOT NULL,
    created_at  INTEGER NOT NULL,
    expires_at  INTEGER NOT NULL,
    accepted_at INTEGER,
    revoked_at  INTEGER
  ) STRICT;

  CREATE TABLE IF NOT EXISTS org_events (
    id               TEXT PRIMARY KEY,
    org_id           TEXT NOT NULL,
    actor_account_id TEXT NOT NULL,
    action           TEXT NOT NULL,
    target           TEXT NOT NULL,
    at               INTEGER NOT NULL
  ) STRICT;
`
