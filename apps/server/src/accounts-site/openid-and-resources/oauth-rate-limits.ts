/**
 * How often the endpoints for other people's servers and programs may be called.
 *
 * The name of a bucket is its kind, two words with a colon after each, and the caller that it counts:
 * "token:ip:192.0.2.1". Each call deletes a few expired windows of its kind.
 */
import type { RateLimit } from '../../accounts/limits.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { BUCKET_KIND } from '../../database/schema/oauth-rate-limit-table.ts'
import { tooMany } from './oauth-failures.ts'

const DELETE_OLD = `
  DELETE FROM oidc_rate_limits WHERE bucket IN (
    SELECT bucket FROM oidc_rate_limits WHERE ${BUCKET_KIND} = ? AND window_start <= ? LIMIT 100)`

export function createOAuthRateLimits(db: Database, now: () => number) {
  const deleteOld = query(db, DELETE_OLD)
  const findWindow = query<{ window_start: number; count: number }>(
    db,
    'SELECT window_start, count FROM oidc_rate_limits WHERE bucket = ?',
  )
  const openWindow = query(db, 'INSERT OR REPLACE INTO oidc_rate_limits (bucket, window_start, count) VALUES (?, ?, 1)')
  const countHit = query(db, 'UPDATE oidc_rate_limits SET count = count + 1 WHERE bucket = ?')

  /** Counts one call. Throws when there were too many. */
  return function hit(bucket: string, { max, windowMs }: RateLimit) {
    const at = now()
    const [kind] = /^[^:]*:[^:]*:/.exec(bucket)!
    deleteOld.run(kind, at - windowMs)
    const window = findWindow.get(bucket)
    // If the clock was set back, the window would otherwise stay open until the clock reaches the old time again.
    if (!window || Math.abs(at - window.window_start) >= windowMs) openWindow.run(bucket, at)
    else if (window.count >= max) throw tooMany('too many requests', Math.ceil(windowMs / 1000))
    else countHit.run(bucket)
  }
}
