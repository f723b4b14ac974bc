/** The operations of hosted agents. Times are in milliseconds. */
import { type AccessGrant, useUnder } from '@orvane-tavra/agent-broker'
import { waitingApprovalsSql } from '../../agents/uses/approvals/approval-store.ts'
import type { Database } from '../../database/open-database.ts'
import { query } from '../../database/query.ts'
import type { AgentPrincipal } from '../../http/callers.ts'

export interface OperationRow {
  /** The handle that the agent holds. */
  operation_id: string
  account_id: string
  credential_id: string
  grant_id: string
  /** The login. */
  target_id: string
  run_id: string
  /** The owner's approval of the use. */
  approval_id: string | null
  /** Null until the use is reserved. */
  use_handle_hash: string | null
  created_at: number
  /** The approval with which the owner lets a paused agent go on. */
  cap_approval_id: string | null
  /** The host that the agent named. Null where the grant names no hosts. */
  destination_host: string | null
}

/** Returns the use that an operation is about, under its grant as it stands. */
export function useOfOperation({ run_id, target_id }: Pick<OperationRow, 'run_id' | 'target_id'>, grant: AccessGrant) {
  return useUnder(grant, { runId: run_id, operation: 'USE', targetType: 'item', targetId: target_id })
}

export type Operations = ReturnType<typeof createOperations>

type NewOperation = Omit<OperationRow, 'approval_id' | 'use_handle_hash' | 'cap_approval_id'>

const INSERT = `
  INSERT INTO remote_mcp_operations (operation_id, account_id, credential_id, grant_id, target_id, run_id, created_at,
    destination_host)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?)`

const COUNT_WAITING = `
  SELECT count(*) AS count FROM remote_mcp_operations
  WHERE account_id = ?1 AND created_at > ?2 AND credential_id = ?3
    AND (approval_id IN (${waitingApprovalsSql('?1')}) OR cap_approval_id IN (${waitingApprovalsSql('?1')}))`

/** After a busy day there can be tens of thousands. Each new one lets a few go. */
const DELETE_BEFORE = `
  DELETE FROM remote_mcp_operations WHERE rowid IN (
    SELECT rowid FROM remote_mcp_operations WHERE account_id = ? AND created_at < ? LIMIT 200)`

export function createOperations(db: Database) {
  const insert = query(db, INSERT)
  const findOwn = query<OperationRow>(
    db,
    'SELECT * FROM remote_mcp_operations WHERE operation_id = ? AND account_id = ? AND credential_id = ?',
  )
  const countWaiting = query<{ count: number }>(db, COUNT_WAITING)
  const deleteBefore = query(db, DELETE_BEFORE)
  const setApproval = query(db, 'UPDATE remote_mcp_operations SET approval_id = ? WHERE operation_id = ?')
  const setStepUp = query(db, 'UPDATE remote_mcp_operations SET cap_approval_id = ? WHERE operation_id = ?')
  const setUse = query(db, 'UPDATE remote_mcp_operations SET use_handle_hash = ? WHERE operation_id = ?')

  return {
    add(operation: NewOperation) {
      const { operation_id, account_id, credential_id, grant_id, target_id, run_id } = operation
      const { created_at, destination_host } = operation
      const about = [operation_id, account_id, credential_id, grant_id, target_id, run_id]
      insert.run(...about, created_at, destination_host)
    },
    /** Another connection's operation looks like one that was never begun. */
    find: ({ userId, credentialId }: AgentPrincipal, id: string) => findOwn.get(id, userId, credentialId),
    /** Counts what a connection has begun since then that waits for the owner's answer. */
    countWaiting: ({ userId, credentialId }: AgentPrincipal, since: number) =>
      countWaiting.get(userId, since, credentialId)!.count,
    /** Deletes some of them. */
    deleteBefore: (accountId: string, time: number) => void deleteBefore.run(accountId, time),
    setApproval: (id: string, approvalId: string) => void setApproval.run(approvalId, id),
    setStepUp: (id: string, approvalId: string | null) => void setStepUp.run(approvalId, id),
    setUse: (id: string, handleHash: string) => void setUse.run(handleHash, id),
  }
}
