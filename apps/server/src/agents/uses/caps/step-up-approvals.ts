/**
 * The approvals that let a paused agent go on.
 *
 * Each is for one request, exactly as the agent made it. It is an approval like any other, with a tag that stays: so it
 * can never stand in for the approval of a use, not even after it has served.
 *
 * Only the newest request of a paused agent waits for the owner, and the one before it gives way. An agent with several
 * jobs asks for each of them in turn, and the owner's page may show any of these requests. So one that gave way is taken up
 * again, under its id, when its job comes back or when the owner answers it. After the pause it is dead.
 */
import { approvalIsFor, inputDigest, type VaultApproval, type VaultUse } from '@orvane-tavra/agent-broker'
import { query } from '../../../database/query.ts'
import type { AgentStore } from '../agent-store.ts'
import { TooManyWaiting } from '../approvals/approval-store.ts'
import { newApproval } from '../approvals/new-approval.ts'

const SUPERSEDED = 'system:account-cap-superseded'

// The cross join keeps its order. The other way round, SQLite would read every tag that the agent has ever got.
const FIND_OPEN = `
  SELECT record_json FROM vault_agent_approvals AS approval
  CROSS JOIN tavra_agent_cap_approvals AS tag ON tag.approval_id = approval.id
  WHERE owner_user_id = ?1 AND status IN ('pending', 'approved') AND account_id = ?1 AND agent_id = ?2`

/** ?1 is the time. */
const WITHDRAW = `
  UPDATE vault_agent_approvals SET
    status = 'denied', updated_at = ?1,
    record_json = json_set(record_json, '$.status', 'denied', '$.decidedBy', '${SUPERSEDED}', '$.decidedAt', ?1)
  WHERE id = ?2 AND status IN ('pending', 'approved')`

// By itself, SQLite would read every approval of the account for the few of this use.
const FIND_SUPERSEDED = `
  SELECT record_json FROM vault_agent_approvals INDEXED BY idx_vault_approvals_binding
  WHERE owner_user_id = ? AND grant_id = ? AND grant_revision = ? AND run_id = ? AND operation = ? AND target_type = ?
    AND target_id = ? AND json_extract(record_json, '$.inputDigest') = ?
    AND json_extract(record_json, '$.decidedBy') = '${SUPERSEDED}'
  ORDER BY created_at DESC, rowid DESC LIMIT 1`

/** ?1 is the time. */
const TAKE_UP_AGAIN = `
  UPDATE vault_agent_approvals SET
    status = 'pending', updated_at = ?1,
    record_json = json_set(record_json, '$.status', 'pending', '$.decidedBy', NULL, '$.decidedAt', NULL)
  WHERE id = ?2 AND status = 'denied' AND json_extract(record_json, '$.decidedBy') = '${SUPERSEDED}'`

/**
 * A paused agent can ask for another use each time, and the owner's pages read what their agents have ever asked. So
 * withdrawn requests stay only among the agent's newest 101. An agent may have asked many thousands of times, so each new
 * request clears only the 100 before these.
 */
const FORGET_SUPERSEDED = `
  DELETE FROM vault_agent_approvals
  WHERE json_extract(record_json, '$.decidedBy') = '${SUPERSEDED}' AND rowid IN (
    SELECT rowid FROM vault_agent_approvals
    WHERE owner_user_id = ? AND json_extract(record_json, '$.agentId') = ?
    ORDER BY created_at DESC LIMIT 100 OFFSET 101
  )`

export function createStepUpApprovals(store: AgentStore) {
  const findOpen = query<{ record_json: string }>(store.db, FIND_OPEN)
  const withdrawOne = query(store.db, WITHDRAW)
  const findSuperseded = query<{ record_json: string }>(store.db, FIND_SUPERSEDED)
  const takeUpOne = query(store.db, TAKE_UP_AGAIN)
  const forgetSuperseded = query(store.db, FORGET_SUPERSEDED)
  const addTag = query(
    store.db,
    'INSERT INTO tavra_agent_cap_approvals (account_id, agent_id, approval_id) VALUES (?, ?, ?)',
  )

  /** Returns those of an agent that wait for the owner, and those that are approved and haven't served yet. */
  function listOpen(accountId: string, agentId: string): VaultApproval[] {
    return findOpen.all(accountId, agentId).map(({ record_json }) => JSON.parse(record_json))
  }

  /** Asks the owner to let the agent go on with this use. Returns null while too much else waits for them. */
  function ask(use: VaultUse, now: number): VaultApproval | null {
    const { ownerUserId, agentId } = use
    const approval = newApproval(use, now)
    try {
      store.requestAgentApproval(ownerUserId, approval, { fresh: true })
    } catch (error) {
      if (error instanceof TooManyWaiting) return null
      throw error
    }
    addTag.run(ownerUserId, agentId, approval.id)
    forgetSuperseded.run(ownerUserId, agentId)
    return approval
  }

  /** Denies approvals that no longer count, also where the owner has approved them. */
  function withdraw(approvals: readonly VaultApproval[], now: number) {
    for (const { id } of approvals) withdrawOne.run(new Date(now).toISOString(), id)
  }

  /** Returns the request for this very use that gave way during the pause, or null. */
  function findGivenWay(use: VaultUse, pausedAt: number): VaultApproval | null {
    const { ownerUserId, grantId, grantRevision, runId, operation, targetType, targetId, inputSummary } = use
    const place = [ownerUserId, grantId, grantRevision, runId, operation, targetType, targetId]
    const row = findSuperseded.get(...place, inputDigest(inputSummary))
    const asked: VaultApproval | null = row ? JSON.parse(row.record_json) : null
    return asked && approvalIsFor(asked, use) && hasGivenWay(asked, pausedAt) ? asked : null
  }

  function takeUpAgain(approval: VaultApproval, now: number): VaultApproval {
    takeUpOne.run(new Date(now).toISOString(), approval.id)
    return { ...approval, status: 'pending', decidedBy: null, decidedAt: null }
  }

  return { listOpen, ask, withdraw, findGivenWay, takeUpAgain }
}

/** Whether the request belongs to the pause that began then, and has only given way to another one. */
export function hasGivenWay({ status, decidedBy, createdAt }: VaultApproval, pausedAt: number): boolean {
  return status === 'denied' && decidedBy === SUPERSEDED && Date.parse(createdAt) >= pausedAt
}
