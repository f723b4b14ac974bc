/** How many anonymous tokens each account was given on each day. */
export const TOKEN_COUNT_TABLE = `
  CREATE TABLE IF NOT EXISTS privacy_pass_daily_counts (
    account_id TEXT NOT NULL,
    day        TEXT NOT NULL,
    count      INTEGER NOT NULL CHECK (count >= 0),
    PRIMARY KEY (account_id, day)
  ) STRICT;
`
