/** What the agent is told about its use while all goes well. */
import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import type { SafeApproval, SafeReceipt, UseCredentialResult } from '@orvane-tavra/tavra-mcp/tools'
import { OPERATION_MS } from './hosted-approvals.ts'
import type { OperationRow } from './operations.ts'

export function filled(receipt: SafeReceipt): UseCredentialResult {
  return { status: 'succeeded', output: { used: true, kind: 'login', status: 'filled' }, receipt }
}

export function awaitingOwner(operation: OperationRow, approval: VaultApproval): UseCredentialResult {
  const { id, status, createdAt, decidedAt } = approval
  return awaiting(operation, approval, { id, status, createdAt, decidedAt })
}

export function awaitingBrowser(operation: OperationRow, grant: AccessGrant): UseCredentialResult {
  const { operation_id: id, run_id: runId, target_id: targetId, created_at } = operation
  const { id: grantId, revision: grantRevision, purpose } = grant
  const use = { grantId, grantRevision, runId, operation: 'USE', targetType: 'item', targetId, purpose } as const
  const createdAt = new Date(created_at).toISOString()
  return awaiting(operation, use, { id, status: 'pending', createdAt, decidedAt: null })
}

type Decision = Pick<SafeApproval, 'id' | 'status' | 'createdAt' | 'decidedAt'>

function awaiting(
  { operation_id, created_at }: OperationRow,
  {
    grantId,
    grantRevision,
    runId,
    operation,
    targetType,
    targetId,
    purpose,
  }: Omit<SafeApproval, keyof Decision | 'inputSummary'>,
  decision: Decision,
): UseCredentialResult {
  const use = { grantId, grantRevision, runId, operation, targetType, targetId, purpose, inputSummary: {} }
  return {
    status: 'awaiting_approval',
    operationHandle: operation_id,
    handleExpiresAt: new Date(created_at + OPERATION_MS).toISOString(),
    approval: { ...decision, ...use },
  }
}
