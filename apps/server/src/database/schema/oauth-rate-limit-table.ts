/**
 * The kind of a row's bucket, as the index has it: SQLite finds rows by the index only where a query says exactly the
 * same.
 */
export const BUCKET_KIND = "substr(bucket, 1, instr(bucket, ':') + instr(substr(bucket, instr(bucket, ':') + 1), ':'))"

/** How often the endpoints for other people's servers and programs were called. Times are in milliseconds. */
export const OAUTH_RATE_LIMIT_TABLE = `
  CREATE TABLE IF NOT EXISTS oidc_rate_limits (
    bucket       TEXT PRIMARY KEY,
    window_start INTEGER NOT NULL,
    count        INTEGER NOT NULL
  ) STRICT;
  -- The kind leads, since an hour's windows of one kind mustn't slow down the others.
  CREATE INDEX IF NOT EXISTS oidc_rate_limits_by_kind ON oidc_rate_limits (${BUCKET_KIND}, window_start);
`
