/**
 * The SQL expression for the kind of a bucket. SQLite uses the index below only for a query that contains exactly this
 * expression.
 */
export const BUCKET_KIND = "substr(bucket, 1, instr(bucket, ':') + instr(substr(bucket, instr(bucket, ':') + 1), ':'))"

/** How often the endpoints for other people's servers and programs were called. Times are in milliseconds. */
export const OAUTH_RATE_LIMIT_TABLE = `
  CREATE TABLE IF NOT EXISTS oidc_rate_limits (
    bucket       TEXT PRIMARY KEY,
    window_start INTEGER NOT NULL,
    count        INTEGER NOT NULL
  ) STRICT;
  -- The kind comes first, so that many rows of one kind don't slow down the queries for another.
  CREATE INDEX IF NOT EXISTS oidc_rate_limits_by_kind ON oidc_rate_limits (${BUCKET_KIND}, window_start);
`
