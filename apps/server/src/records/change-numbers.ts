import { randomInt } from 'node:crypto'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'

const SECOND = 1_000_000
/** In the year 2112. However wrong the clock is, half of the numbers that JavaScript holds exactly are left. */
const LATEST_START = 2 ** 52

/**
 * Returns a function that returns the number of the next change. To be called in the transaction that stores it.
 *
 * All accounts share the numbers, which always rise. If they just counted, everybody could see in their own how often all
 * others save. So they are times, in microseconds since 1970. No server stores changes faster than that.
 */
export function createChangeNumbers(db: Database): () => number {
  // Also knows the numbers of deleted changes, and those that another server on this database has given out.
  const findLast = query<{ seq: number }>(db, "SELECT seq FROM sqlite_sequence WHERE name = 'sync_changes'")
  const sinceStart = () => Math.floor(performance.now() * 1000)
  let start = Math.min(Date.now() * 1000, LATEST_START) - sinceStart()

  return () => {
    const last = findLast.get()?.seq ?? 0
    // An earlier clock was ahead of this one. The numbers go on from where they are, with the time that passes.
    if (last - start - sinceStart() > SECOND) start = last - sinceStart()
    // `Math.random` can be predicted from its numbers, which would show how many others have drawn.
    return Math.max(last + 1, start + sinceStart() + randomInt(1000))
  }
}
