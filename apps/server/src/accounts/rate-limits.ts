/**
 * How often something may be tried.
 *
 * A window opens at the first hit and lasts its full time; hits beyond the limit are refused and don't count. The
 * windows are stored in the database, so they outlive a restart.
 *
 * A bucket for an e-mail address is named after the address's keyed digest. So its count can outlast the account: if it
 * ended with a deletion, whoever had reached the limit would notice.
 *
 * A bucket can also count how many of its hits came from each client's address, to take those back later. These counts
 * are rows of the same table, with the address added to the bucket's name. They begin anew with each window.
 */
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { joinOrBegin } from '../database/transaction.ts'
import { RateLimitError } from '../http/auth-error.ts'
import type { RateLimit } from './limits.ts'

/** How long a window is kept after its end. */
const KEPT_MS = 24 * 60 * 60_000

const COUNT_ATTEMPT = `
  INSERT INTO account_rate_limits (bucket, window_start, count, window_ms) VALUES (?1, ?2, 1, ?3)
  ON CONFLICT (bucket) DO UPDATE SET
    count = iif(abs(?2 - window_start) >= ?3, 1, count + 1),
    window_start = iif(abs(?2 - window_start) >= ?3, ?2, window_start),
    window_ms = ?3
  RETURNING window_start, count`

const COUNT_SOURCE = `
  INSERT INTO account_rate_limits (bucket, window_start, count, window_ms)
  SELECT bucket || ':ip:' || ?2, window_start, 1, window_ms FROM account_rate_limits WHERE bucket = ?1
  ON CONFLICT (bucket) DO UPDATE SET
    count = iif(window_start = excluded.window_start, count + 1, 1), window_start = excluded.window_start`

const SUBTRACT_SOURCE = `
  UPDATE account_rate_limits AS bucket SET count = bucket.count - source.count
  FROM account_rate_limits AS source
  WHERE bucket.bucket = ?1 AND source.bucket = ?1 || ':ip:' || ?2 AND source.window_start = bucket.window_start`

export type RateLimits = ReturnType<typeof createRateLimits>

/** Forgets all counts whose names fit a pattern, such as "org:*:ada". */
export function deleteCounts(db: Database, pattern: string) {
  query(db, 'DELETE FROM account_rate_limits WHERE bucket GLOB ?').run(pattern)
}

export function createRateLimits(db: Database, now: () => number) {
  const findWindow = query<{ window_start: number; count: number }>(
    db,
    'SELECT window_start, count FROM account_rate_limits WHERE bucket = ?',
  )
  const openWindow = query(
    db,
    'INSERT OR REPLACE INTO account_rate_limits (bucket, window_start, count, window_ms) VALUES (?, ?, 1, ?)',
  )
  const countHit = query(db, 'UPDATE account_rate_limits SET count = count + 1, window_ms = ? WHERE bucket = ?')
  const countAlways = query<{ window_start: number; count: number }>(db, COUNT_ATTEMPT)
  const uncount = query(db, 'UPDATE account_rate_limits SET count = count - 1 WHERE bucket = ? AND window_start <= ?')
  const countSource = query(db, COUNT_SOURCE)
  const subtractSource = query(db, SUBTRACT_SOURCE)
  const removeSource = query(db, "DELETE FROM account_rate_limits WHERE bucket = ?1 || ':ip:' || ?2")
  const deleteOld = query(db, 'DELETE FROM account_rate_limits WHERE window_start + window_ms <= ?')

  /** Returns how many attempts have been counted in the current window. */
  function countOf(bucket: string, { windowMs }: RateLimit): number {
    const window = findWindow.get(bucket)
    return window && isOpen(window, windowMs) ? window.count : 0
  }

  /** If the clock was ahead and is set back, a window from the future must not last until then. */
  function isOpen({ window_start }: { window_start: number }, windowMs: number): boolean {
    return Math.abs(now() - window_start) < windowMs
  }

  /** Counts one attempt, or refuses it. */
  function hit(bucket: string, { max, windowMs }: RateLimit) {
    joinOrBegin(db, () => {
      const at = now()
      sweep(at)
      const window = findWindow.get(bucket)
      if (!window || !isOpen(window, windowMs)) {
        openWindow.run(bucket, at, windowMs)
      } else {
        if (window.count >= max) throw new RateLimitError()
        countHit.run(windowMs, bucket)
      }
    })
  }

  /** Takes back one attempt in each bucket, counted by `hit` at this time, unless another window has begun since. */
  function takeBackOne(buckets: readonly string[], at: number) {
    for (const bucket of buckets) uncount.run(bucket, at)
  }

  /**
   * Counts one attempt even beyond the limit. Returns 0, or after too many attempts the time until the window is over.
   */
  function countAttempt(bucket: string, { max, windowMs }: RateLimit): number {
    const at = now()
    const window = countAlways.get(bucket, at, windowMs)!
    return window.count > max ? window.window_start + windowMs - at : 0
  }

  /** Counts one attempt from an address, or refuses it. */
  function hitFrom(clientAddress: string, bucket: string, limit: RateLimit) {
    joinOrBegin(db, () => {
      hit(bucket, limit)
      countSource.run(bucket, clientAddress)
    })
  }

  /** Takes back what `hitFrom` has counted for this address in the current window. */
  function takeBack(clientAddress: string, bucket: string) {
    joinOrBegin(db, () => {
      subtractSource.run(bucket, clientAddress)
      removeSource.run(bucket, clientAddress)
    })
  }

  function sweep(at: number) {
    deleteOld.run(at - KEPT_MS)
  }

  return { countOf, hit, takeBackOne, countAttempt, hitFrom, takeBack, sweep }
}
