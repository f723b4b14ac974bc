/** What people filter the audit log by. In the index it is compared without reading the events themselves. */
const AUDIT_FILTERS = `json_extract(record_json, '$.agentUid'), json_extract(record_json, '$.channel'),
      json_extract(record_json, '$.status'), created_at`

/**
 * The tables of grants, of approvals and of the audit log.
 *
 * `record_json` holds the whole record, and every read returns it. The other columns repeat what queries need of it.
 */
export const GRANT_TABLES = `
  CREATE TABLE IF NOT EXISTS vault_access_grants (
    id            TEXT PRIMARY KEY,
    owner_user_id TEXT NOT NULL,
    agent_id      TEXT NOT NULL,
    revision      INTEGER NOT NULL,
    status        TEXT NOT NULL,
    used_count    INTEGER NOT NULL,
    max_uses      INTEGER NOT NULL,
    expires_at    TEXT,
    target_type   TEXT NOT NULL,
    target_id     TEXT NOT NULL,
    record_json   TEXT NOT NULL,
    updated_at    TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_vault_grants_owner ON vault_access_grants (owner_user_id, status);
  CREATE INDEX IF NOT EXISTS idx_vault_grants_agent ON vault_access_grants (owner_user_id, agent_id, status);
  CREATE INDEX IF NOT EXISTS idx_vault_grants_parent ON vault_access_grants
    (owner_user_id, json_extract(record_json, '$.parentGrantId'), json_extract(record_json, '$.createdAt'))
    WHERE json_extract(record_json, '$.parentGrantId') IS NOT NULL;

  CREATE TABLE IF NOT EXISTS vault_agent_approvals (
    id             TEXT PRIMARY KEY,
    owner_user_id  TEXT NOT NULL,
    grant_id       TEXT NOT NULL,
    grant_revision INTEGER NOT NULL,
    run_id         TEXT NOT NULL,
    operation      TEXT NOT NULL,
    target_type    TEXT NOT NULL,
    target_id      TEXT NOT NULL,
    purpose        TEXT NOT NULL,
    status         TEXT NOT NULL,
    record_json    TEXT NOT NULL,
    created_at     TEXT NOT NULL,
    updated_at     TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_vault_approvals_owner_status ON vault_agent_approvals
    (owner_user_id, status, created_at);
  CREATE INDEX IF NOT EXISTS idx_vault_approvals_owner_time ON vault_agent_approvals (owner_user_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_vault_approvals_owner_agent ON vault_agent_approvals
    (owner_user_id, json_extract(record_json, '$.agentId'), created_at, status);
  CREATE INDEX IF NOT EXISTS idx_vault_approvals_binding ON vault_agent_approvals
    (owner_user_id, grant_id, grant_revision, run_id, operation, target_type, target_id,
      json_extract(record_json, '$.inputDigest'));

  CREATE TABLE IF NOT EXISTS vault_agent_audit (
    seq           INTEGER PRIMARY KEY AUTOINCREMENT,
    id            TEXT NOT NULL UNIQUE,
    owner_user_id TEXT NOT NULL,
    grant_id      TEXT NOT NULL,
    run_id        TEXT NOT NULL,
    event_type    TEXT NOT NULL,
    record_json   TEXT NOT NULL,
    created_at    TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_vault_agent_audit_owner_seq ON vault_agent_audit
    (owner_user_id, seq, ${AUDIT_FILTERS});
  CREATE INDEX IF NOT EXISTS idx_vault_agent_audit_owner_event_approval ON vault_agent_audit
    (owner_user_id, event_type, json_extract(record_json, '$.approvalId'));
  CREATE INDEX IF NOT EXISTS idx_vault_agent_audit_owner_agent ON vault_agent_audit
    (owner_user_id, json_extract(record_json, '$.agentId'), seq, ${AUDIT_FILTERS});
`
