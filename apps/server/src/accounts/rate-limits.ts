/**
 * How often something may be tried.
 *
 * A window opens at the first hit and lasts its full time; hits beyond the limit are refused and don't count. The
 * windows are stored in the database, so they outlive a restart.
 */
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { joinOrBegin } from '../database/transaction.ts'
import { RateLimitError } from '../http/auth-error.ts'
import type { RateLimit } from './limits.ts'

/** How long the window of a client's address is kept after its end. */
const ADDRESS_KEPT_MS = 24 * 60 * 60_000

const DELETE_OLD_ADDRESSES = `
  DELETE FROM account_rate_limits WHERE instr(bucket, ':ip:') > 0 AND window_start + window_ms <= ?`

export type RateLimits = ReturnType<typeof createRateLimits>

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
  const deleteOldAddresses = query(db, DELETE_OLD_ADDRESSES)

  /** Counts one attempt, or refuses it. */
  function hit(bucket: string, { max, windowMs }: RateLimit) {
    joinOrBegin(db, () => {
      const at = now()
      sweepAddresses(at)
      const window = findWindow.get(bucket)
      // If the clock was ahead and is set back, a window from the future must not last until then.
      if (!window || Math.abs(at - window.window_start) >= windowMs) {
        openWindow.run(bucket, at, windowMs)
      } else {
        if (window.count >= max) throw new RateLimitError()
        countHit.run(windowMs, bucket)
      }
    })
  }

  function sweepAddresses(at: number) {
    deleteOldAddresses.run(at - ADDRESS_KEPT_MS)
  }

  return { hit, sweepAddresses }
}
