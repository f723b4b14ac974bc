/**
 * The signed intents with which agents have used something, until they expire.
 *
 * `expires_at` is in milliseconds.
 */
export const USED_INTENT_TABLE = `
  CREATE TABLE IF NOT EXISTS tavra_use_intent_replay (
    account_id  TEXT NOT NULL,
    kid         TEXT NOT NULL,
    jti         TEXT NOT NULL,
    intent_hash TEXT NOT NULL,
    expires_at  INTEGER NOT NULL,
    PRIMARY KEY (account_id, kid, jti)
  ) STRICT;
`
