/*
 * Tells whether a pause, the rate of uses or the daily spending would stop a use, as seen from one
 * moment. The account's limits and spending are read once at the start, an agent's pause and
 * recent uses when first asked for, and a grant's own spending only for a use that costs
 * something.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../../database/open-database.ts'
import { sharedQuery } from '../../../../database/query.ts'
import { remember } from '../../../../lib/remember.ts'
import { createAccountLimits } from '../../limits/account-limits.ts'
import { createSpendMeters } from '../../limits/spend-meters.ts'

export interface LimitsLeft {
  /** Whether one of the owner's limits would stop a use now. The lineage begins with the grant that is used. */
  wouldStop(lineage: readonly AccessGrant[]): boolean
}

const MINUTE_MS = 60_000

/** Returns what the owner's limits leave to all agents of an account at this moment. */
export function readLimitsLeft(db: Database, accountId: string, clock: number): LimitsLeft {
  const { dailySpendLimitCents, agentUsesPerMinute } = createAccountLimits(db).get(accountId)
  const meters = createSpendMeters(db)
  const { now, day, spentCents } = meters.accountDay(accountId, clock)
  const findPause = sharedQuery(db, 'SELECT 1 FROM tavra_agent_cap_pauses WHERE account_id = ? AND agent_id = ?')
  const countUses = sharedQuery<{ count: number }>(
    db,
    `SELECT count(*) AS count FROM tavra_agent_cap_uses
     WHERE account_id = ? AND agent_id = ? AND used_at > ? AND used_at <= ?`,
  )
  // The window leaves out a use exactly 60,000 ms old. With a limit of 5, five uses within it stop
  // the sixth.
  const isStopped = remember(
    (agentId: string) =>
      findPause.get(accountId, agentId) !== undefined ||
      countUses.get(accountId, agentId, now - MINUTE_MS, now)!.count >= agentUsesPerMinute,
  )

  function wouldStop(lineage: readonly AccessGrant[]): boolean {
    const [{ agentId = '', spendPerUseCents: cost = 0 } = {}] = lineage
    if (isStopped(agentId)) return true
    // Must come before the comparison: with an overspent budget, 0 > -50 would stop a free use.
    if (cost === 0) return false
    const left = lineage.map((link) =>
      link.dailySpendLimitCents === undefined
        ? Number.POSITIVE_INFINITY
        : link.dailySpendLimitCents - meters.grantSpentOn(day, link),
    )
    // The tightest budget in the lineage decides. With 100 left, a cost of 100 passes and 101 is
    // stopped.
    return cost > Math.min(dailySpendLimitCents - spentCents, ...left)
  }

  return { wouldStop }
}
