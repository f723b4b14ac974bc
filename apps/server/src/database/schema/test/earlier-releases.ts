/** Tables of releases that didn't number the steps of their schema yet, each with a row or two. */

export const VAULTS = `
  CREATE TABLE key_bundles (user_id TEXT PRIMARY KEY, revision INTEGER NOT NULL, record_json TEXT NOT NULL,
    sync_seq INTEGER NOT NULL, updated_at TEXT NOT NULL) STRICT;
  CREATE TABLE vaults (id TEXT PRIMARY KEY, user_id TEXT NOT NULL, revision INTEGER NOT NULL, record_json TEXT NOT NULL,
    sync_seq INTEGER NOT NULL, updated_at TEXT NOT NULL) STRICT;
  CREATE INDEX idx_vaults_user ON vaults (user_id);
  CREATE TABLE sync_changes (seq INTEGER PRIMARY KEY AUTOINCREMENT, user_id TEXT NOT NULL, entity_type TEXT NOT NULL,
    entity_id TEXT NOT NULL, revision INTEGER NOT NULL, record_json TEXT NOT NULL, created_at TEXT NOT NULL) STRICT;

  INSERT INTO key_bundles VALUES ('ada', 1, '{}', 7, '2026-01-01T00:00:00.000Z');
  INSERT INTO vaults VALUES ('home', 'ada', 2, '{}', 8, '2026-01-01T00:00:00.000Z');
  INSERT INTO sync_changes VALUES (8, 'ada', 'vault', 'home', 2, '{}', '2026-01-01T00:00:00.000Z');
`

/**
 * The rows are chosen to reach particular branches of the upgrade. Session 'one' has a label that
 * must move to `device_label`, and 'two' has none, so it stays null; both lack a `session_id`. The
 * two rate limits differ in the start of their bucket: 'login:ip:' gets a window of 900000 ms and
 * 'signup:ip:' one of 3600000 ms. `relay_routes` has no `install_id`, so step 14 must add the
 * column before it creates an index on it. The tests name these values, so a change here has to be
 * made there too.
 */
export const ACCOUNTS = `
  CREATE TABLE accounts (id TEXT PRIMARY KEY, email TEXT NOT NULL UNIQUE, password_record TEXT NOT NULL,
    recovery_record TEXT, created_at INTEGER NOT NULL, credentials_updated_at INTEGER NOT NULL) STRICT;
  CREATE TABLE account_login_states (id_hash TEXT PRIMARY KEY, account_id TEXT, kind TEXT NOT NULL,
    server_state TEXT NOT NULL, expires_at INTEGER NOT NULL) STRICT;
  CREATE TABLE account_sessions (token_hash TEXT PRIMARY KEY, account_id TEXT NOT NULL, method TEXT NOT NULL,
    created_at INTEGER NOT NULL, expires_at INTEGER NOT NULL, last_used_at INTEGER NOT NULL, revoked_at INTEGER,
    label TEXT) STRICT;
  CREATE TABLE account_rate_limits (bucket TEXT PRIMARY KEY, window_start INTEGER NOT NULL,
    count INTEGER NOT NULL) STRICT;
  CREATE TABLE relay_routes (route_id TEXT PRIMARY KEY, token_hash TEXT NOT NULL UNIQUE,
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE, created_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL) STRICT;

  INSERT INTO accounts VALUES ('ada', 'ada@example.org', 'record', NULL, 1, 1);
  INSERT INTO relay_routes VALUES ('route', 'hash', 'ada', 1, 2);
  INSERT INTO account_login_states VALUES ('proof', 'ada', 'password', 'state', 2);
  INSERT INTO account_sessions VALUES ('one', 'ada', 'password', 1, 2, 1, NULL, 'Chrome on Linux'),
    ('two', 'ada', 'password', 1, 2, 1, NULL, NULL);
  INSERT INTO account_rate_limits VALUES ('login:ip:192.0.2.1', 1, 1), ('signup:ip:192.0.2.1', 1, 1);
`

/** From before "kol" was an application. */
export const OTHER_APPLICATIONS = `
  CREATE TABLE account_app_memberships (account_id TEXT NOT NULL, app TEXT NOT NULL CHECK (app IN ('mirel', 'tavra')),
    generation INTEGER NOT NULL, state TEXT NOT NULL CHECK (state IN ('active', 'suspended', 'deleted')),
    operation_id TEXT, updated_at INTEGER NOT NULL, PRIMARY KEY (account_id, app)) STRICT;
  CREATE TABLE v1_delegations (handle_hash TEXT PRIMARY KEY, client_id TEXT NOT NULL, account_id TEXT NOT NULL,
    parent_token_hash TEXT NOT NULL, generation INTEGER NOT NULL, issued_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL, revoked_at INTEGER) STRICT;
  CREATE TABLE v1_codes (code_hash TEXT PRIMARY KEY, client_id TEXT NOT NULL, account_id TEXT NOT NULL,
    redirect_uri TEXT NOT NULL, parent_token_hash TEXT NOT NULL, generation INTEGER NOT NULL, nonce TEXT NOT NULL,
    challenge TEXT NOT NULL, expires_at INTEGER NOT NULL, consumed_at INTEGER) STRICT;
  CREATE TABLE oidc_rate_limits (bucket TEXT PRIMARY KEY, window_start INTEGER NOT NULL, count INTEGER NOT NULL) STRICT;
  CREATE INDEX oidc_rate_limits_by_start ON oidc_rate_limits (window_start);
  CREATE TABLE deletion_operations (operation_id TEXT PRIMARY KEY, account_id TEXT NOT NULL, action TEXT NOT NULL,
    expected_json TEXT NOT NULL, state TEXT NOT NULL CHECK (state IN ('pending', 'retrying', 'complete')),
    status_token_hash TEXT NOT NULL, status_expires_at INTEGER NOT NULL, commit_session_hash TEXT NOT NULL,
    commit_intent_hash TEXT NOT NULL, sealed_status_token TEXT, replay_until INTEGER NOT NULL,
    created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL) STRICT;
  CREATE TABLE deletion_deliveries (operation_id TEXT NOT NULL, app TEXT NOT NULL CHECK (app IN ('mirel', 'tavra')),
    state TEXT NOT NULL CHECK (state IN ('pending', 'retrying', 'complete')), attempts INTEGER NOT NULL,
    next_at INTEGER NOT NULL, error TEXT, receipt_json TEXT, PRIMARY KEY (operation_id, app)) STRICT;
  CREATE INDEX idx_deletion_deliveries_due ON deletion_deliveries (state, next_at);

  INSERT INTO account_app_memberships VALUES ('ada', 'mirel', 3, 'active', NULL, 1),
    ('ada', 'tavra', 1, 'deleted', 'op', 2);
  INSERT INTO v1_delegations VALUES ('handle', 'mirel', 'ada', 'one', 3, 1, 2, NULL);
  INSERT INTO v1_codes VALUES ('code', 'mirel', 'ada', 'https://mirel.example', 'one', 3, 'nonce', 'challenge', 2,
    NULL);
  INSERT INTO oidc_rate_limits VALUES ('token:ip:192.0.2.1', 1, 1);
  INSERT INTO deletion_operations VALUES ('op', 'ada', 'tavra-data-delete', '{}', 'complete', '', 1, '', '', NULL, 1,
    1, 2);
  INSERT INTO deletion_deliveries VALUES ('op', 'tavra', 'complete', 1, 1, NULL, '{}');
`

/** What a host added that deletes across applications. */
export const ENROLMENT = ['key_bundle', 'vault']
  .map(
    (kind) => `
  CREATE TRIGGER tavra_enrolment_${kind} AFTER INSERT ON ${kind}s BEGIN
    INSERT INTO account_app_memberships (account_id, app, generation, state, updated_at)
    VALUES (NEW.user_id, 'tavra', 1, 'active', CAST(unixepoch('subsec') * 1000 AS INTEGER))
    ON CONFLICT (account_id, app) DO UPDATE SET
      generation = generation + 1, state = 'active', operation_id = NULL, updated_at = excluded.updated_at
    WHERE state = 'deleted';
  END;`,
  )
  .join('')

/** From before credentials belonged to an install, and before the versions of a passport could share a grant. */
export const AGENTS = `
  ALTER TABLE accounts ADD COLUMN agent_stop_epoch INTEGER NOT NULL DEFAULT 0;
  CREATE TABLE v1_agent_credentials (credential_id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE, agent_id TEXT NOT NULL, label TEXT NOT NULL,
    secret_hash BLOB NOT NULL, created_at INTEGER NOT NULL, expires_at INTEGER NOT NULL,
    stop_epoch_at_issue INTEGER NOT NULL, revoked_at INTEGER,
    channel TEXT NOT NULL CHECK (channel IN ('cli', 'mcp', 'extension')), last_used_at INTEGER, last_used_channel TEXT,
    replaces_id TEXT, overlap_until INTEGER) STRICT;
  CREATE INDEX idx_v1_agent_credentials_account ON v1_agent_credentials (account_id, agent_id);
  CREATE TABLE v1_agent_uses (handle_hash TEXT PRIMARY KEY, account_id TEXT NOT NULL, agent_id TEXT NOT NULL,
    credential_id TEXT NOT NULL, grant_id TEXT NOT NULL, grant_revision INTEGER NOT NULL, use_ordinal INTEGER NOT NULL,
    run_id TEXT NOT NULL, trace_id TEXT NOT NULL, actor_id TEXT NOT NULL, operation TEXT NOT NULL,
    target_type TEXT NOT NULL, target_id TEXT NOT NULL, purpose TEXT NOT NULL, approval_id TEXT, channel TEXT NOT NULL,
    created_at INTEGER NOT NULL, result_status TEXT, result_at INTEGER, after_revocation INTEGER) STRICT;
  CREATE TABLE v1_agent_passport_grants (account_id TEXT NOT NULL, agent_uid TEXT NOT NULL,
    passport_version INTEGER NOT NULL, row_key TEXT NOT NULL, grant_id TEXT NOT NULL UNIQUE,
    PRIMARY KEY (account_id, agent_uid, passport_version, row_key)) STRICT;

  UPDATE accounts SET agent_stop_epoch = 1;
  INSERT INTO v1_agent_uses VALUES ('handle', 'ada', 'worker', 'live', 'grant', 1, 1, 'run', 'run', 'worker', 'USE',
    'item', 'login', 'Pay', NULL, 'cli', 1, NULL, NULL, NULL);
  INSERT INTO v1_agent_passport_grants VALUES ('ada', 'install', 1, 'item:login:USE', 'grant');
`
