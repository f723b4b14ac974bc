/**
 * How often people may send invitations and try to accept one.
 *
 * The windows are in the account service's table. Unlike there, a refused attempt counts too, in each of its buckets,
 * and the refusal says how long the window still lasts.
 */
import type { RateLimit } from '../../accounts/limits.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { AuthorityError } from '../common/authority-error.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

type Bucket = readonly [name: string, limit: RateLimit]

export function acceptBuckets(accountId: string, address: string): Bucket[] {
  return [
    [`org:accept:account:15m:${accountId}`, { max: 10, windowMs: 15 * MINUTE }],
    [`org:accept:account:day:${accountId}`, { max: 30, windowMs: DAY }],
    [`org:accept:ip:${address}`, { max: 30, windowMs: 15 * MINUTE }],
  ]
}

export function sendBuckets(orgId: string, accountId: string): Bucket[] {
  return [
    [`org:send:org:${orgId}`, { max: 50, windowMs: DAY }],
    [`org:send:actor:${accountId}`, { max: 20, windowMs: HOUR }],
  ]
}

/** Counts an attempt. The window starts again once it is over, or when the clock was set back. */
const COUNT = `
  INSERT INTO account_rate_limits (bucket, window_start, count, window_ms) VALUES (?1, ?2, 1, ?3)
  ON CONFLICT (bucket) DO UPDATE SET
    count = iif(abs(?2 - window_start) >= ?3, 1, count + 1),
    window_start = iif(abs(?2 - window_start) >= ?3, ?2, window_start),
    window_ms = ?3
  RETURNING window_start, count`

export function createAttemptLimits(db: Database, now: () => number) {
  const count = query<{ window_start: number; count: number }>(db, COUNT)

  /** Counts one attempt. Throws when there were too many. */
  return (buckets: readonly Bucket[]) => {
    const at = now()
    const refusals = immediate(db, () =>
      buckets.flatMap(([name, { max, windowMs }]) => {
        const window = count.get(name, at, windowMs)!
        return window.count > max ? [window.window_start + windowMs - at] : []
      }),
    )
    const [waitMs] = refusals
    if (waitMs !== undefined) throw new AuthorityError('rate_limited', Math.ceil(waitMs / 1000))
  }
}
