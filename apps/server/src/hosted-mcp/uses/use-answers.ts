/** What the agent is told about its use while all goes well. */
import type { AccessGrant, VaultApproval, VaultUse } from '@orvane-tavra/agent-broker'
import type { SafeApproval, SafeReceipt, UseCredentialResult } from '@orvane-tavra/tavra-mcp/tools'
import { OPERATION_MS } from './hosted-approvals.ts'
import { type OperationRow, useOfOperation } from './operations.ts'

export function filled(receipt: SafeReceipt): UseCredentialResult {
  return { status: 'succeeded', output: { used: true, kind: 'login', status: 'filled' }, receipt }
}

/**
 * The approval serves twice: as the use it was asked for, with the grant revision of that time,
 * and as the state of the owner's decision.
 */
export function awaitingOwner(operation: OperationRow, approval: VaultApproval): UseCredentialResult {
  const { id, status, createdAt, decidedAt } = approval
  return awaiting(operation, approval, { id, status, createdAt, decidedAt })
}

/**
 * No request to the owner stands behind this answer, so the operation's own id and start fill the
 * approval's fields, and `pending` means that the browser hasn't finished.
 */
export function awaitingBrowser(operation: OperationRow, grant: AccessGrant): UseCredentialResult {
  const { operation_id: id, created_at } = operation
  const createdAt = new Date(created_at).toISOString()
  return awaiting(operation, useOfOperation(operation, grant), { id, status: 'pending', createdAt, decidedAt: null })
}

/**
 * The expiry counts from the start of the operation, so asking again never extends it.
 */
function awaiting(
  { operation_id, created_at }: OperationRow,
  { grantId, grantRevision, runId, operation, targetType, targetId, purpose }: VaultUse,
  decision: Pick<SafeApproval, 'id' | 'status' | 'createdAt' | 'decidedAt'>,
): UseCredentialResult {
  // Picked field by field, so that others of an approval, such as `decidedBy`, don't reach the
  // agent.
  const use = { grantId, grantRevision, runId, operation, targetType, targetId, purpose, inputSummary: {} }
  return {
    status: 'awaiting_approval',
    operationHandle: operation_id,
    handleExpiresAt: new Date(created_at + OPERATION_MS).toISOString(),
    approval: { ...decision, ...use },
  }
}
