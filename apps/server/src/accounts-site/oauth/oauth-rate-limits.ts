/**
 * How often the endpoints for other people's servers and programs may be called.
 *
 * A bucket is named by its kind, two words with a colon behind each, and whom it counts: "token:ip:192.0.2.1". Windows
 * that are over are deleted by later calls of their kind, a few at a time.
 */
import type { RateLimit } from '../../accounts/limits.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { BUCKET_KIND } from '../../database/schema/oauth-rate-limit-table.ts'
import { tooMany } from './oauth-error.ts'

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

  /** Counts one call, or refuses it. */
  return function hit(bucket: string, { max, windowMs }: RateLimit) {
    const at = now()
    const [kind] = /^[^:]*:[^:]*:/.exec(bucket)!
    deleteOld.run(kind, at - windowMs)
    const window = findWindow.get(bucket)
    // A clock that is set back must not leave a window open until the time it had shown.
    if (!window || Math.abs(at - window.window_start) >= windowMs) openWindow.run(bucket, at)
    else if (window.count >= max) throw tooMany('too many requests', Math.ceil(windowMs / 1000))
    else countHit.run(bucket)
  }
}
