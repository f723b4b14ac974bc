import { readStopEpoch } from '../accounts/state/stop-epoch.ts'
import type { Database } from '../database/open-database.ts'
import { RelayRoutes } from './relay-routes.ts'
import { StopEpochHub } from './stop-epoch-hub.ts'

interface CloudTicketsOptions {
  db: Database
  now: () => number
  /** How often expired routes are deleted. */
  cleanupMs: number
}

export type CloudTickets = ReturnType<typeof createCloudTickets>

/** The server's part in cloud tickets, with which agents elsewhere reach the owner's computer through a relay. */
export function createCloudTickets({ db, now, cleanupMs }: CloudTicketsOptions) {
  const relayRoutes = new RelayRoutes({ db, now })
  const stopEpochs = new StopEpochHub({ readEpoch: (accountId) => readStopEpoch(db, accountId), now })
  let timer: NodeJS.Timeout | undefined

  function sweep() {
    try {
      relayRoutes.cleanupExpired()
    } catch {
      // Expired routes count nowhere, and the next sweep finds them again.
    }
  }

  return {
    relayRoutes,
    stopEpochs,
    start() {
      timer ??= setInterval(sweep, cleanupMs).unref()
    },
    /** Also answers everybody who waits for a stop. */
    stop() {
      clearInterval(timer)
      stopEpochs.closeAll()
    },
  }
}
