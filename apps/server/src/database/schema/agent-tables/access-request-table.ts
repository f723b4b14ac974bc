/** The requests by which hosted agents ask for access to a site. Times are in milliseconds. */
export const ACCESS_REQUEST_TABLE = `
  CREATE TABLE IF NOT EXISTS tavra_agent_access_requests (
    id            TEXT PRIMARY KEY,
    account_id    TEXT NOT NULL,
    agent_id      TEXT NOT NULL,
    agent_uid     TEXT NOT NULL,
    credential_id TEXT NOT NULL,
    site          TEXT NOT NULL,
    host          TEXT NOT NULL,
    purpose       TEXT NOT NULL,
    operation     TEXT NOT NULL CHECK (operation = 'USE'),
    status        TEXT NOT NULL CHECK (status IN ('pending', 'approved', 'denied', 'expired')),
    grant_id      TEXT,
    created_at    INTEGER NOT NULL,
    expires_at    INTEGER NOT NULL,
    decided_at    INTEGER,
    decided_by    TEXT
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS idx_tavra_access_requests_pending ON tavra_agent_access_requests
    (account_id, credential_id, site) WHERE status = 'pending';
  CREATE INDEX IF NOT EXISTS idx_tavra_access_requests_account ON tavra_agent_access_requests
    (account_id, status, created_at);
  CREATE INDEX IF NOT EXISTS idx_tavra_access_requests_grant ON tavra_agent_access_requests (account_id, grant_id);
`
