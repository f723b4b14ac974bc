/**
 * An account's stop epoch: how often its owner has stopped all agents.
 *
 * Whatever was issued under a lower number than the present one is dead.
 */
import type { Database } from '../../database/open-database.ts'
import { query, sharedQuery } from '../../database/query.ts'

/** Lets one statement read the stop epoch together with what was issued under it. */
export function stopEpochSql(accountId: string): string {
  return `(SELECT agent_stop_epoch FROM accounts WHERE id = ${accountId})`
}

/** Returns 0 for a missing account. */
export function readStopEpoch(db: Database, accountId: string): number {
  return sharedQuery<{ epoch: number | null }>(db, `SELECT ${stopEpochSql('?')} AS epoch`).get(accountId)?.epoch ?? 0
}

export function raiseStopEpoch(db: Database, accountId: string) {
  query(db, 'UPDATE accounts SET agent_stop_epoch = agent_stop_epoch + 1 WHERE id = ?').run(accountId)
}
