import type { Database } from '../../../database/open-database.ts'
import { immediate } from '../../../database/transaction.ts'
import type { AccountSession } from '../../../http/callers.ts'
import { requireFresh } from '../../../http/fresh.ts'
import { type StoppedCounts, stopSteps } from './stop-steps.ts'

/**
 * The owner's emergency stop. Nothing that was stopped comes back by itself: the owner issues new credentials and gives
 * new grants. Uses that were reserved before still take their results.
 */
export function stopAllAgents(
  db: Database,
  session: Pick<AccountSession, 'accountId' | 'fresh'>,
  now: number,
): StoppedCounts {
  requireFresh(session, 'sign in again to stop all agents')
  return immediate(db, () => {
    const counts = { revoked: 0, denied: 0, credentials: 0 }
    for (const step of stopSteps) Object.assign(counts, step(db, session.accountId, now))
    return counts
  })
}
