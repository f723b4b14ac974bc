import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { SignedUseRefusal } from './signed-use-refusal.ts'

const CHARGE = `
  INSERT INTO tavra_grant_mission_meter (account_id, grant_id, spent_cents) VALUES (?, ?, ?)
  ON CONFLICT (account_id, grant_id) DO UPDATE SET spent_cents = spent_cents + excluded.spent_cents`

/**
 * What the uses of a grant may cost in its whole life. Nothing is ever paid back, however a use ends. Both functions look
 * at every grant of a lineage that has a budget, and need an open transaction.
 */
export function createMissionBudgets(db: Database) {
  const findSpent = query<{ spent_cents: number }>(
    db,
    'SELECT spent_cents FROM tavra_grant_mission_meter WHERE account_id = ? AND grant_id = ?',
  )
  const saveCharge = query(db, CHARGE)

  function assertWithin(lineage: readonly AccessGrant[], cents: number) {
    for (const { ownerUserId, id, missionBudgetCents } of lineage) {
      if (missionBudgetCents === undefined) continue
      const spent = findSpent.get(ownerUserId, id)?.spent_cents ?? 0
      if (cents > missionBudgetCents - spent) throw new SignedUseRefusal('mission_budget_exhausted')
    }
  }

  function charge(lineage: readonly AccessGrant[], cents: number) {
    for (const { ownerUserId, id, missionBudgetCents } of lineage) {
      if (missionBudgetCents !== undefined) saveCharge.run(ownerUserId, id, cents)
    }
  }

  return { assertWithin, charge }
}
