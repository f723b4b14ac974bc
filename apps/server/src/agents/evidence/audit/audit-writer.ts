import { randomUUID } from 'node:crypto'
import { redactForPersistence, type VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type { AgentAudit } from './audit-log.ts'

type Described =
  | 'agentId'
  | 'grantId'
  | 'runId'
  | 'traceId'
  | 'actorId'
  | 'operation'
  | 'targetType'
  | 'targetId'
  | 'purpose'
  | 'eventType'
  | 'status'
type DescribedWhenKnown = 'authorityRevision' | 'approvalId' | 'useOrdinal' | 'receiptId' | 'detail' | 'category'

/** Channel and install come from the server's own records, never from the agent. */
export interface AuditFields
  extends Pick<VaultAuditEvent, Described>,
    Partial<Pick<VaultAuditEvent, DescribedWhenKnown>> {
  accountId: string
  agentUid?: string | null
  channel: NonNullable<VaultAuditEvent['channel']> | null
}

/**
 * Returns the function with which the server itself writes to the audit log. It takes part in its caller's transaction.
 * What it stores holds no secret; the event that it returns is the one that was described. `more` are members that only
 * some events have.
 */
export function createAuditWriter(store: Pick<AgentAudit, 'appendAgentAudit'>, now: () => number) {
  return function writeAuditEvent(fields: AuditFields, more: object = {}): VaultAuditEvent {
    const { accountId, agentUid, category } = fields
    const event: VaultAuditEvent = {
      kind: 'vaultAuditEvent',
      version: 1,
      id: randomUUID(),
      grantId: fields.grantId,
      ownerUserId: accountId,
      agentId: fields.agentId,
      ...(agentUid ? { agentUid } : {}),
      actorId: fields.actorId,
      runId: fields.runId,
      traceId: fields.traceId,
      operation: fields.operation,
      targetType: fields.targetType,
      targetId: fields.targetId,
      purpose: fields.purpose,
      eventType: fields.eventType,
      status: fields.status,
      authorityRevision: fields.authorityRevision ?? null,
      approvalId: fields.approvalId ?? null,
      useOrdinal: fields.useOrdinal ?? null,
      receiptId: fields.receiptId ?? null,
      channel: fields.channel,
      detail: fields.detail ?? null,
      ...(category ? { category } : {}),
      createdAt: new Date(now()).toISOString(),
      ...more,
    }
    store.appendAgentAudit(accountId, redactForPersistence(event))
    return event
  }
}
