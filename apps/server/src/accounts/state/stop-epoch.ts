/**
 * An account's stop epoch: how often its owner has stopped all agents.
 *
 * Whatever was issued under a lower number than the present one is dead.
 */
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'

/** Lets one statement read the stop epoch together with what was issued under it. */
export function stopEpochSql(accountId: string): string {
  return `(SELECT agent_stop_epoch FROM accounts WHERE id = ${accountId})`
}

export function raiseStopEpoch(db: Database, accountId: string) {
  query(db, 'UPDATE accounts SET agent_stop_epoch = agent_stop_epoch + 1 WHERE id = ?').run(accountId)
}
