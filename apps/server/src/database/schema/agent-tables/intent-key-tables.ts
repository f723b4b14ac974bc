/** The tables of the keys with which agents sign what they ask for. Times are in milliseconds. */
export const INTENT_KEY_TABLES = `
  CREATE TABLE IF NOT EXISTS tavra_agent_intent_keys (
    account_id TEXT NOT NULL,
    kid        TEXT NOT NULL,
    agent_uid  TEXT NOT NULL,
    agent_id   TEXT NOT NULL,
    x          TEXT NOT NULL,
    status     TEXT NOT NULL CHECK (status IN ('active', 'pending', 'retired', 'denied')),
    created_at INTEGER NOT NULL,
    decided_at INTEGER,
    PRIMARY KEY (account_id, kid)
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS idx_tavra_intent_key_active ON tavra_agent_intent_keys (account_id, agent_uid)
    WHERE status = 'active';
  CREATE UNIQUE INDEX IF NOT EXISTS idx_tavra_intent_key_pending ON tavra_agent_intent_keys (account_id, agent_uid)
    WHERE status = 'pending';

  CREATE TABLE IF NOT EXISTS tavra_use_intent_settings (
    account_id  TEXT PRIMARY KEY,
    signed_only INTEGER NOT NULL CHECK (signed_only IN (0, 1))
  ) STRICT;
`
