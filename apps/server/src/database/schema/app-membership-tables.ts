/** Which applications an account is a member of. Times are in milliseconds. */
export const APP_MEMBERSHIP_TABLE = `
  -- Where deletion across applications is on, triggers on key_bundles and vaults write here: see vault-enrolment.ts.
  CREATE TABLE IF NOT EXISTS account_app_memberships (
    account_id   TEXT NOT NULL,
    app          TEXT NOT NULL CHECK (app IN ('mirel', 'tavra', 'kol')),
    generation   INTEGER NOT NULL,
    state        TEXT NOT NULL CHECK (state IN ('active', 'suspended', 'deleted')),
    operation_id TEXT,
    updated_at   INTEGER NOT NULL,
    PRIMARY KEY (account_id, app)
  ) STRICT;
`

/** The requests to enrol that the server has answered. A request that is sent again gets the same answer. */
export const ENROLMENT_KEY_TABLE = `
  CREATE TABLE IF NOT EXISTS v1_enrol_keys (
    account_id      TEXT NOT NULL,
    idempotency_key TEXT NOT NULL,
    body_hash       TEXT NOT NULL,
    generation      INTEGER NOT NULL,
    created_at      INTEGER NOT NULL,
    PRIMARY KEY (account_id, idempotency_key)
  ) STRICT;
`
