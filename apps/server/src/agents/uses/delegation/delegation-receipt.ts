import type { AccessGrant, AgentChannel } from '@orvane-tavra/agent-broker'
import { grantScope } from '../../access/lineage/child-grants.ts'
import { DELEGATION_EVENT } from '../../evidence/receipts/chained-delegations.ts'
import type { ChainedReceipt } from '../../evidence/receipts/receipt-store.ts'
import type { ServerReceipt } from '../../evidence/receipts/receipt-writer.ts'

interface Delegation {
  parent: AccessGrant
  child: AccessGrant
  /** The receipt by which the parent was handed on itself. Null for a grant from the owner. */
  above: ChainedReceipt | null
  /** The vault in which the child's target is. */
  targetVaultId: string
  /** Through what the agent delegates. */
  channel: AgentChannel
}

/** Returns the receipt that creates a child grant. It keeps both grants as they are at this moment. */
export function delegationReceipt({ parent, child, above, targetVaultId, channel }: Delegation): ServerReceipt {
  const id = String(child.delegationReceiptId)
  const runId = String(child.taskRunId)
  return {
    kind: 'vaultExecutionReceipt',
    version: 1,
    id,
    receiptId: id,
    eventType: DELEGATION_EVENT,
    ownerUserId: child.ownerUserId,
    grantId: child.id,
    grantRevision: child.revision,
    agentId: parent.agentId,
    actorId: parent.agentId,
    runId,
    traceId: runId,
    operation: 'DELEGATE',
    targetType: child.target.type,
    targetId: child.target.id,
    purpose: child.purpose,
    status: 'succeeded',
    plaintextDisclosed: false,
    channel,
    parentGrantId: parent.id,
    parentReceiptId: above?.id ?? null,
    parentReceiptDigest: above?.attestation.integrity.digest ?? null,
    parentGrant: grantScope(parent),
    childGrant: grantScope(child),
    targetVaultId,
    createdAt: child.createdAt,
  }
}
