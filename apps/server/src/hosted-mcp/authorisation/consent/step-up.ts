/**
 * A client may be told to ask for its consent again because one use waits for the owner's approval. It then asks for a
 * scope that names the approval, and gets tokens for the connection that it has already. Nothing is approved by this.
 */
import { approvalIsFor } from '@orvane-tavra/agent-broker'
import type { AgentCredentials } from '../../../agents/access/credentials/agent-credentials.ts'
import type { AgentStore } from '../../../agents/uses/agent-store.ts'
import { query } from '../../../database/query.ts'
import { OPERATION_MS } from '../../uses/hosted-approvals.ts'
import { useOfOperation } from '../../uses/operations.ts'
import type { Connections } from '../tokens/connections.ts'

interface StepUpParts {
  store: AgentStore
  credentials: AgentCredentials
  connections: Connections
  resourceUrl: string
  now: () => number
}

interface AskedStepUp {
  accountId: string
  agentId: string
  clientId: string
  approvalId: string
}

interface OperationRow {
  credential_id: string
  grant_id: string
  run_id: string
  target_id: string
}

const FIND_OPERATION = `
  SELECT credential_id, grant_id, run_id, target_id FROM remote_mcp_operations
  WHERE account_id = ? AND ? IN (approval_id, cap_approval_id) AND created_at > ?`

const FIND_ACCESS = `
  SELECT 1 FROM remote_mcp_tokens
  WHERE account_id = ? AND credential_id = ? AND client_id = ? AND audience = ?5 AND kind = 'access'
    AND revoked_at IS NULL AND expires_at > ?4`

export function createStepUp({ store, credentials, connections, resourceUrl, now }: StepUpParts) {
  const findOperation = query<OperationRow>(store.db, FIND_OPERATION)
  const findAccess = query(store.db, FIND_ACCESS)

  /** Returns the credential of the connection whose use waits for the approval, or null when the client has none. */
  return function connectionWaitingFor({ accountId, agentId, clientId, approvalId }: AskedStepUp): string | null {
    const operation = findOperation.get(accountId, approvalId, now() - OPERATION_MS)
    if (!operation) return null
    const { credential_id: credentialId, grant_id: grantId } = operation

    const approval = store.getAgentApproval(accountId, approvalId)
    if (approval?.status !== 'pending' && approval?.status !== 'approved') return null

    const agent = connections.find(accountId, credentialId)
    const grant = store.getAgentGrant(accountId, grantId)
    const isUsable =
      agent?.agentId === agentId &&
      grant !== null &&
      approvalIsFor(approval, useOfOperation(operation, grant)) &&
      credentials.grantBoundTo(accountId, grantId) === agent.agentUid
    const holdsToken = findAccess.get(accountId, credentialId, clientId, now(), resourceUrl) !== undefined
    return isUsable && holdsToken ? credentialId : null
  }
}
