/**
 * The approvals for which the hosted endpoint has asked the owner.
 *
 * Each belongs to an operation there: the attempt of one connection to use one login. Nobody else can use the approval,
 * and once the operation's time is over it would lead to nothing. So the server denies it then.
 */
import { installSql } from '../../agents/access/credentials/credential-rows.ts'
import type { AgentStore } from '../../agents/uses/agent-store.ts'
import { EXPIRED, waitingApprovalsSql } from '../../agents/uses/approvals/approval-store.ts'
import type { Database } from '../../database/open-database.ts'
import { sharedQuery } from '../../database/query.ts'
import type { AgentPrincipal } from '../../http/callers.ts'

/** How long an agent has for an operation, from the call that begins it. */
export const OPERATION_MS = 10 * 60_000

const FIND_ORIGINS = `
  SELECT approval_id, ${installSql('operation.credential_id')} AS agent_uid
  FROM json_each(?) AS asked CROSS JOIN remote_mcp_operations AS operation ON approval_id = asked.value
  WHERE account_id = ?`

const FIND_OTHER_ORIGIN = `
  SELECT 1 FROM remote_mcp_operations AS operation
  WHERE account_id = ? AND approval_id = ? AND ${installSql('operation.credential_id')} IS NOT ?`

// Operations of one run may wait for the same approval, the one that lets a paused agent go on. The last of them counts.
const FIND_OVERDUE = `
  SELECT id FROM (${waitingApprovalsSql('?1')}) AS waiting
  WHERE (
    EXISTS (SELECT 1 FROM remote_mcp_operations WHERE approval_id = waiting.id AND created_at <= ?2)
    OR EXISTS (SELECT 1 FROM remote_mcp_operations WHERE cap_approval_id = waiting.id AND created_at <= ?2)
  ) AND NOT EXISTS (SELECT 1 FROM remote_mcp_operations WHERE cap_approval_id = waiting.id AND created_at > ?2)`

/**
 * Returns the installs whose connections have asked for these approvals, by the ids of the approvals. An install that was
 * forgotten since then is null.
 */
export function approvalOrigins(
  db: Database,
  accountId: string,
  approvalIds: readonly string[],
): ReadonlyMap<string, string | null> {
  const find = sharedQuery<{ approval_id: string; agent_uid: string | null }>(db, FIND_ORIGINS)
  const rows = find.all(JSON.stringify(approvalIds), accountId)
  return new Map(rows.map(({ approval_id, agent_uid }) => [approval_id, agent_uid]))
}

/** Returns whether the approval was asked for through the hosted endpoint by another install than this one. */
export function isAskedByOther(
  db: Database,
  { userId, agentUid }: Pick<AgentPrincipal, 'userId' | 'agentUid'>,
  approvalId: string,
): boolean {
  return sharedQuery(db, FIND_OTHER_ORIGIN).get(userId, approvalId, agentUid) !== undefined
}

/** Denies what still waits for the owner when the time of its operation is over. */
export function denyOverdueApprovals(
  store: Pick<AgentStore, 'db' | 'withdrawAgentApprovals'>,
  accountId: string,
  now: number,
) {
  const overdue = sharedQuery<{ id: string }>(store.db, FIND_OVERDUE).all(accountId, now - OPERATION_MS)
  store.withdrawAgentApprovals(
    accountId,
    overdue.map(({ id }) => id),
    EXPIRED,
  )
}
