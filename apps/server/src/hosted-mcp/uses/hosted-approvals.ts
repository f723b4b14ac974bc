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
  SELECT approval_id, ${installSql('operation.credential_id')} AS agent_uid FROM remote_mcp_operations AS operation
  WHERE account_id = ? AND approval_id IS NOT NULL`

const FIND_OTHER_ORIGIN = `
  SELECT 1 FROM remote_mcp_operations AS operation
  WHERE account_id = ? AND approval_id = ? AND ${installSql('operation.credential_id')} IS NOT ?`

// Operations of one run may wait for the same approval, the one that lets a paused agent go on. The last of them counts.
const FIND_OVERDUE = `
  ${waitingApprovalsSql('?1')}
    AND id IN (
      SELECT approval_id FROM remote_mcp_operations WHERE account_id = ?1 AND created_at <= ?2
      UNION ALL SELECT cap_approval_id FROM remote_mcp_operations WHERE account_id = ?1 AND created_at <= ?2
    )
    AND id NOT IN (
      SELECT cap_approval_id FROM remote_mcp_operations
      WHERE account_id = ?1 AND created_at > ?2 AND cap_approval_id IS NOT NULL
    )`

/** Returns, by the ids of these approvals, the installs whose connections have asked. */
export function approvalOrigins(db: Database, accountId: string): ReadonlyMap<string, string> {
  const rows = sharedQuery<{ approval_id: string; agent_uid: string }>(db, FIND_ORIGINS).all(accountId)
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
  store: Pick<AgentStore, 'db' | 'decideAgentApproval'>,
  accountId: string,
  now: number,
) {
  const overdue = sharedQuery<{ id: string }>(store.db, FIND_OVERDUE).all(accountId, now - OPERATION_MS)
  for (const { id } of overdue) store.decideAgentApproval(accountId, id, 'deny', EXPIRED)
}
