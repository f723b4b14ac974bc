/** What gives agents access, and ends with "Stop all agents". The steps run in this order, in one transaction. */
import type { StoppedAgents } from '@orvane-tavra/web-core/records'
import type { Database } from '../../../database/open-database.ts'
import { deleteRelayRoutes } from '../../../relay/relay-routes.ts'
import { createRevocation } from '../../access/credentials/revocation.ts'
import { revokeAllGrants } from '../../access/grants/grant-store.ts'
import { revokeMachineTokens } from '../../machines/machine-tokens.ts'
import { denyWaitingApprovals } from '../approvals/approval-store.ts'

/** How much was ended, as the owner is told. */
export type StoppedCounts = Omit<StoppedAgents, 'version'>

/** Ends what one room has given to the account's agents. Returns what the owner is told about it. */
type StopStep = (db: Database, accountId: string, now: number) => Partial<StoppedCounts>

export const stopSteps: readonly StopStep[] = [endCredentials, endMachineTokens, endRelayRoutes, endAccess]

/** Comes first: it also ends whatever agents were issued under their credentials. */
function endCredentials(db: Database, accountId: string, now: number) {
  return { credentials: createRevocation(db).stopAll(accountId, now) }
}

/** The owner isn't told how many there were. */
function endMachineTokens(db: Database, accountId: string, now: number) {
  revokeMachineTokens(db, accountId, now)
  return {}
}

/** Agents elsewhere no longer reach the owner's computer. The owner isn't told how many routes there were. */
function endRelayRoutes(db: Database, accountId: string) {
  deleteRelayRoutes(db, accountId)
  return {}
}

function endAccess(db: Database, accountId: string, now: number) {
  return stopAgentAccess(db, accountId, `user:${accountId}`, new Date(now).toISOString())
}

/** Revokes every active grant, and denies the approvals for which the agents wait. `at` is an ISO time. */
export function stopAgentAccess(db: Database, ownerUserId: string, decidedBy: string, at: string) {
  return {
    revoked: revokeAllGrants(db, ownerUserId, at),
    denied: denyWaitingApprovals(db, ownerUserId, decidedBy, at),
  }
}
