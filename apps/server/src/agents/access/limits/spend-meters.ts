/**
 * What the agents of an account have spent today, in whole Australian cents.
 *
 * A grant's meter also counts what was spent under the grants that were handed on from it. A row from an earlier day
 * counts as nothing spent, and the next use writes over it.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../database/open-database.ts'
import { sharedQuery } from '../../../database/query.ts'
import { perthDay } from './account-limits.ts'

export interface AccountDay {
  /** The time of the use in milliseconds. */
  now: number
  day: string
  spentCents: number
}

interface MeterRow {
  day: string
  spent_cents: number
}

const DAY_MS = 24 * 60 * 60_000

const SAVE_ACCOUNT = `
  INSERT INTO tavra_account_grant_meter (account_id, day, spent_cents, last_seen_at) VALUES (?, ?, ?, ?)
  ON CONFLICT (account_id) DO UPDATE SET
    day = excluded.day, spent_cents = excluded.spent_cents, last_seen_at = excluded.last_seen_at`

const SAVE_GRANT = `
  INSERT INTO tavra_grant_daily_meter (account_id, grant_id, day, spent_cents) VALUES (?, ?, ?, ?)
  ON CONFLICT (account_id, grant_id) DO UPDATE SET day = excluded.day, spent_cents = excluded.spent_cents`

export function createSpendMeters(db: Database) {
  const findAccount = sharedQuery<MeterRow & { last_seen_at: number }>(
    db,
    'SELECT day, spent_cents, last_seen_at FROM tavra_account_grant_meter WHERE account_id = ?',
  )
  const saveAccount = sharedQuery(db, SAVE_ACCOUNT)
  const findGrant = sharedQuery<MeterRow>(
    db,
    'SELECT day, spent_cents FROM tavra_grant_daily_meter WHERE account_id = ? AND grant_id = ?',
  )
  const saveGrant = sharedQuery(db, SAVE_GRANT)

  /**
   * A clock that was set back neither reopens a day that is spent nor makes the last uses look older: the time of the
   * last use holds until the clock has caught up. If that would take more than a day, the clock was wrong before, and
   * waiting for it would stop the account's agents.
   */
  function accountDay(accountId: string, clock: number): AccountDay {
    const row = findAccount.get(accountId)
    const lastUse = row?.last_seen_at ?? 0
    const now = lastUse - clock > DAY_MS ? clock : Math.max(clock, lastUse)
    const day = perthDay(now)
    return { now, day, spentCents: spentOn(day, row) }
  }

  function saveAccountDay(accountId: string, { now, day, spentCents }: AccountDay) {
    saveAccount.run(accountId, day, spentCents, now)
  }

  function grantSpentOn(day: string, { ownerUserId, id }: AccessGrant): number {
    return spentOn(day, findGrant.get(ownerUserId, id))
  }

  function saveGrantDay({ ownerUserId, id }: AccessGrant, day: string, spentCents: number) {
    saveGrant.run(ownerUserId, id, day, spentCents)
  }

  return { accountDay, saveAccountDay, grantSpentOn, saveGrantDay }
}

function spentOn(day: string, row: MeterRow | undefined): number {
  return row?.day === day ? row.spent_cents : 0
}
