import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { errorName } from '../lib/error-name.ts'
import type { RateLimits } from './rate-limits.ts'

const HOUR_MS = 60 * 60_000
/** How long a client may ask again whether its change of credentials went through. */
export const CREDENTIAL_FINISH_REPLAY_MS = 24 * HOUR_MS

export type HourlySweep = (now: number) => void

/** Deletes expired rows. This only saves space: whoever reads a row also compares its time with the clock. */
export function createHousekeeping(db: Database, now: () => number, rateLimits: RateLimits) {
  const deleteExpired = [
    'account_email_codes',
    'account_pending_signups',
    'account_login_states',
    'account_sessions',
    'account_known_networks',
  ].map((table) => query(db, `DELETE FROM ${table} WHERE expires_at <= ?`))
  const deleteFinishes = query(db, 'DELETE FROM account_credential_finishes WHERE created_at <= ?')

  const hourlySweeps = new Set<HourlySweep>([
    rateLimits.sweep,
    (at) => deleteFinishes.run(at - CREDENTIAL_FINISH_REPLAY_MS),
  ])
  const timer = setInterval(runHourlySweeps, HOUR_MS).unref()

  /** Runs at the start of every sign-up, sign-in and proof. */
  function sweep() {
    const at = now()
    for (const expired of deleteExpired) expired.run(at)
  }

  function runHourlySweeps() {
    // A host may close the store and leave the account service as it is.
    if (!db.isOpen) return stop()
    for (const hourlySweep of hourlySweeps) {
      try {
        hourlySweep(now())
      } catch (error) {
        // The next run, in an hour, deletes what this one has left. The other sweeps still run.
        console.error('An hourly sweep failed:', errorName(error))
      }
    }
  }

  /** Adds a sweep and runs it immediately for the first time. */
  function registerHourlySweep(hourlySweep: HourlySweep) {
    if (typeof hourlySweep !== 'function') throw new TypeError('hourly sweep must be a function')
    hourlySweeps.add(hourlySweep)
    hourlySweep(now())
  }

  function stop() {
    clearInterval(timer)
  }

  return { sweep, registerHourlySweep, stop }
}
