import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'

const COUNT_ONE = `
  INSERT INTO privacy_pass_daily_counts (account_id, day, count) VALUES (?, ?, 1)
  ON CONFLICT (account_id, day) DO UPDATE SET count = count + 1 WHERE count < ?`

/** How many anonymous tokens each account was given on each day. */
export function createDailyCounts(db: Database) {
  const countOne = query(db, COUNT_ONE)

  /** Counts one more token and returns true, or returns false when the account already got `cap` tokens that day. */
  function consume(accountId: string, day: string, cap: number): boolean {
    return countOne.run(accountId, day, cap).changes === 1
  }

  return { consume }
}

export function deleteTokenCounts(db: Database, accountId: string) {
  query(db, 'DELETE FROM privacy_pass_daily_counts WHERE account_id = ?').run(accountId)
}
