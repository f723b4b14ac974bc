/**
 * Requests to the owner that can lead to nothing any more. The server denies them, so that nobody approves in vain.
 *
 * The owner approves a use under the grant as it stands, so a request ends with any change of its grant. It also ends when
 * its agent can't come back to the use: a companion has forgotten it, or the intent that the agent signed has expired.
 * Whoever still wants the use asks again.
 *
 * What was asked through the hosted endpoint also ends with its operation there: see `denyOverdueApprovals`.
 */
import { COMPANION_RUN, COMPANION_WAIT_MS, isUsable, STALE, type VaultApproval } from '@orvane-tavra/agent-broker'
import { sharedQuery } from '../../../database/query.ts'
import type { AgentStore } from '../agent-store.ts'
import { MAX_INTENT_MS } from '../signed-uses/verify-use-intent.ts'

// The server itself dates the request that ends a pause. Any other has the time of its client, whose clock may be wrong.
const FIND_WAITING = `
  SELECT record_json, iif(
    EXISTS (SELECT 1 FROM tavra_agent_cap_approvals WHERE approval_id = vault_agent_approvals.id), created_at, updated_at
  ) AS asked_at
  FROM vault_agent_approvals WHERE owner_user_id = ? AND status = 'pending'`

/** An account may have thousands of agents. Nobody reads more requests than these. */
const FIND_NEWEST = `${FIND_WAITING} ORDER BY created_at DESC LIMIT 200`
const FIND_ONE = `${FIND_WAITING} AND id = ?`

interface WaitingRow {
  record_json: string
  asked_at: string
}

/** Looks at the newest requests. `now` is in milliseconds. */
export function denyStaleApprovals(store: AgentStore, accountId: string, now: number) {
  denyStale(store, accountId, sharedQuery<WaitingRow>(store.db, FIND_NEWEST).all(accountId), now)
}

/** Looks at one request, before its owner's answer is stored. */
export function denyIfStale(store: AgentStore, accountId: string, approvalId: string, now: number) {
  denyStale(store, accountId, sharedQuery<WaitingRow>(store.db, FIND_ONE).all(accountId, approvalId), now)
}

function denyStale(store: AgentStore, accountId: string, rows: readonly WaitingRow[], now: number) {
  const stale = rows.flatMap(({ record_json, asked_at }) => {
    const approval: VaultApproval = JSON.parse(record_json)
    const isLate = now - Date.parse(asked_at) >= longestWaitMs(approval)
    return isLate || !isOfCurrentGrant(store, approval, now) ? [approval.id] : []
  })
  store.withdrawAgentApprovals(accountId, stale, STALE)
}

function longestWaitMs({ runId, inputSummary }: VaultApproval): number {
  if ('intentHash' in inputSummary) return MAX_INTENT_MS
  return runId.startsWith(COMPANION_RUN) ? COMPANION_WAIT_MS : Number.POSITIVE_INFINITY
}

function isOfCurrentGrant(store: AgentStore, { ownerUserId, grantId, grantRevision }: VaultApproval, now: number) {
  const grant = store.getAgentGrant(ownerUserId, grantId)
  return grant?.revision === grantRevision && isUsable(grant, now)
}
