/**
 * The tables of what agents may spend and how fast they may go. Amounts are whole Australian cents, days are calendar
 * days in Perth, and times are in milliseconds.
 */
export const AGENT_LIMIT_TABLES = `
  CREATE TABLE IF NOT EXISTS tavra_account_grant_limits (
    account_id              TEXT PRIMARY KEY,
    daily_spend_limit_cents INTEGER NOT NULL CHECK (daily_spend_limit_cents BETWEEN 0 AND 1000000000),
    agent_uses_per_minute   INTEGER NOT NULL CHECK (agent_uses_per_minute BETWEEN 1 AND 10000)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS tavra_account_grant_meter (
    account_id   TEXT PRIMARY KEY,
    day          TEXT NOT NULL,
    spent_cents  INTEGER NOT NULL CHECK (spent_cents >= 0),
    last_seen_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS tavra_grant_daily_meter (
    account_id  TEXT NOT NULL,
    grant_id    TEXT NOT NULL,
    day         TEXT NOT NULL,
    spent_cents INTEGER NOT NULL CHECK (spent_cents >= 0),
    PRIMARY KEY (account_id, grant_id)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS tavra_agent_cap_uses (
    account_id TEXT NOT NULL,
    agent_id   TEXT NOT NULL,
    used_at    INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_tavra_cap_uses ON tavra_agent_cap_uses (account_id, agent_id, used_at);
  CREATE INDEX IF NOT EXISTS idx_tavra_cap_uses_age ON tavra_agent_cap_uses (account_id, used_at);

  CREATE TABLE IF NOT EXISTS tavra_agent_cap_pauses (
    account_id TEXT NOT NULL,
    agent_id   TEXT NOT NULL,
    paused_at  INTEGER NOT NULL,
    PRIMARY KEY (account_id, agent_id)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS tavra_agent_cap_approvals (
    account_id  TEXT NOT NULL,
    agent_id    TEXT NOT NULL,
    approval_id TEXT NOT NULL UNIQUE,
    PRIMARY KEY (account_id, agent_id, approval_id)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS tavra_grant_mission_meter (
    account_id  TEXT NOT NULL,
    grant_id    TEXT NOT NULL,
    spent_cents INTEGER NOT NULL CHECK (spent_cents >= 0),
    PRIMARY KEY (account_id, grant_id)
  ) STRICT;
`
