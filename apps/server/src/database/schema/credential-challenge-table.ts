/** The challenges that verifiers have sent with credential requests. Times are in seconds. */
export const CREATE_CREDENTIAL_CHALLENGES = `
  CREATE TABLE IF NOT EXISTS tavra_credential_challenges_v2 (
    verifier_id    TEXT NOT NULL,
    nonce_hash     TEXT NOT NULL,
    request_digest TEXT NOT NULL,
    state          TEXT NOT NULL CHECK (state IN ('ISSUED', 'CONSUMED', 'EXPIRED', 'CANCELLED')),
    issued_at      INTEGER NOT NULL,
    expires_at     INTEGER NOT NULL,
    consumed_at    INTEGER,
    cancelled_at   INTEGER,
    expired_at     INTEGER,
    PRIMARY KEY (verifier_id, nonce_hash)
  ) STRICT;
`
