/** The owner's limits for all agents of an account together. Amounts are whole Australian cents. */
import type { AccountGrantLimits } from '@orvane-tavra/web-core/records'
import type { Database } from '../../../database/open-database.ts'
import { sharedQuery } from '../../../database/query.ts'
import { assertSpendCents } from '../../../validate/agent-records/grant-spend.ts'
import { isWholeNumber } from '../../../validate/agent-records/shared-forms.ts'
import { isPlainObject, ValidationError } from '../../../validate/checks.ts'

type ChosenLimits = Pick<AccountGrantLimits, 'dailySpendLimitCents' | 'agentUsesPerMinute'>

/** They hold until the owner sets others. */
const DEFAULT_ACCOUNT_GRANT_LIMITS: Readonly<ChosenLimits> = Object.freeze({
  dailySpendLimitCents: 5000,
  agentUsesPerMinute: 30,
})

const MAX_USES_PER_MINUTE = 10_000
/**
 * Can be a constant because Perth has no daylight saving time.
 */
const PERTH_OFFSET_MS = 8 * 60 * 60 * 1000

const SAVE = `
  INSERT INTO tavra_account_grant_limits (account_id, daily_spend_limit_cents, agent_uses_per_minute) VALUES (?, ?, ?)
  ON CONFLICT (account_id) DO UPDATE SET
    daily_spend_limit_cents = excluded.daily_spend_limit_cents, agent_uses_per_minute = excluded.agent_uses_per_minute`

export function createAccountLimits(db: Database) {
  const find = sharedQuery<{ daily_spend_limit_cents: number; agent_uses_per_minute: number }>(
    db,
    'SELECT daily_spend_limit_cents, agent_uses_per_minute FROM tavra_account_grant_limits WHERE account_id = ?',
  )
  const save = sharedQuery(db, SAVE)

  // An account without a row gets the defaults, 5000 cents a day and 30 uses a minute. Only a
  // missing value falls back to them: with `??`, a stored 0 would stay 0.
  function get(accountId: string): AccountGrantLimits {
    const row = find.get(accountId)
    return {
      version: 1,
      currency: 'AUD',
      dayTimeZone: 'Australia/Perth',
      dailySpendLimitCents: row?.daily_spend_limit_cents ?? DEFAULT_ACCOUNT_GRANT_LIMITS.dailySpendLimitCents,
      agentUsesPerMinute: row?.agent_uses_per_minute ?? DEFAULT_ACCOUNT_GRANT_LIMITS.agentUsesPerMinute,
    }
  }

  // Replaces both limits at once, so the caller has to send the one that stays the same too. Bad
  // input throws before anything is saved.
  function set(accountId: string, wanted: unknown): AccountGrantLimits {
    const { dailySpendLimitCents, agentUsesPerMinute } = chosenLimits(wanted)
    save.run(accountId, dailySpendLimitCents, agentUsesPerMinute)
    return get(accountId)
  }

  return { get, set }
}

/** Returns the calendar day in Perth, where the clocks never change. `now` is in milliseconds. */
export function perthDay(now: number): string {
  // Moves the time by eight hours and reads the UTC date of the result: 16:30 UTC on 1 January
  // becomes 00:30 on 2 January, so the day is the 2nd.
  return new Date(now + PERTH_OFFSET_MS).toISOString().slice(0, 10)
}

function chosenLimits(wanted: unknown): ChosenLimits {
  // Anything but a plain object is treated as an empty one, which then fails for want of a
  // version. Unknown members gather in `others` and are refused, not ignored.
  const { version, dailySpendLimitCents, agentUsesPerMinute, ...others } = isPlainObject(wanted) ? wanted : {}
  if (version !== 1 || Object.keys(others).length > 0) throw new ValidationError('invalid account grant limits')
  assertSpendCents(dailySpendLimitCents)
  if (!isWholeNumber(agentUsesPerMinute, 1, MAX_USES_PER_MINUTE)) {
    throw new ValidationError(`agentUsesPerMinute must be between 1 and ${MAX_USES_PER_MINUTE}`)
  }
  return { dailySpendLimitCents, agentUsesPerMinute }
}
