import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../../database/open-database.ts'
import { sharedQuery } from '../../../../database/query.ts'
import { createAccountLimits } from '../../limits/account-limits.ts'
import { createSpendMeters } from '../../limits/spend-meters.ts'

export interface LimitsLeft {
  /** Whether one of the owner's limits would stop a use now. The lineage begins with the grant that is used. */
  wouldStop(lineage: readonly AccessGrant[]): boolean
}

const MINUTE_MS = 60_000

/** Reads what the owner's limits leave to all agents of an account at this moment. */
export function readLimitsLeft(db: Database, accountId: string, clock: number): LimitsLeft {
  const { dailySpendLimitCents, agentUsesPerMinute } = createAccountLimits(db).get(accountId)
  const { now, day, spentCents } = createSpendMeters(db).accountDay(accountId, clock)
  const spentByGrant = countsByName(
    db,
    'SELECT grant_id AS name, spent_cents AS count FROM tavra_grant_daily_meter WHERE account_id = ? AND day = ?',
    [accountId, day],
  )
  const recentUses = countsByName(
    db,
    `SELECT agent_id AS name, count(*) AS count FROM tavra_agent_cap_uses
     WHERE account_id = ? AND used_at > ? AND used_at <= ? GROUP BY agent_id`,
    [accountId, now - MINUTE_MS, now],
  )
  const pauses = countsByName(
    db,
    'SELECT agent_id AS name, 1 AS count FROM tavra_agent_cap_pauses WHERE account_id = ?',
    [accountId],
  )

  function wouldStop(lineage: readonly AccessGrant[]): boolean {
    const [{ agentId = '', spendPerUseCents: cost = 0 } = {}] = lineage
    const isTooMuch = (leftCents: number) => cost > 0 && cost > leftCents
    return (
      pauses.has(agentId) ||
      (recentUses.get(agentId) ?? 0) >= agentUsesPerMinute ||
      isTooMuch(dailySpendLimitCents - spentCents) ||
      lineage.some(({ id, dailySpendLimitCents: limitCents = Number.POSITIVE_INFINITY }) =>
        isTooMuch(limitCents - (spentByGrant.get(id) ?? 0)),
      )
    )
  }

  return { wouldStop }
}

function countsByName(db: Database, sql: string, values: (string | number)[]): Map<string, number> {
  const rows = sharedQuery<{ name: string; count: number }>(db, sql).all(...values)
  return new Map(rows.map(({ name, count }) => [name, count]))
}
