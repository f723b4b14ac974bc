/** What the owner keeps of a use that wanted to send a secret to a host outside its grant. */
import { randomUUID } from 'node:crypto'
import { type AccessGrant, type Destination, hostAllowed } from '@orvane-tavra/agent-broker'
import type { AuditFields, createAuditWriter } from '../audit/audit-writer.ts'
import { proofOfRefusal, type ReceiptWriter } from '../receipts/receipt-writer.ts'
import { joinNotes, type RefusalNotes } from './use-refusals.ts'

/** What every event about a use says. */
export type UseEvent = Omit<AuditFields, 'eventType' | 'status'>

/** The two ways in which the server writes down what became of a use. */
export interface UseRecords {
  audit: ReturnType<typeof createAuditWriter>
  writeReceipt: ReceiptWriter
}

/** A grant that names hosts releases its secret to them alone. */
export function mayReleaseTo({ allowedHosts }: AccessGrant, destination?: Destination): boolean {
  return !allowedHosts || (destination?.type === 'host' && hostAllowed(destination.value, allowedHosts))
}

/** Writes in the transaction of the use. The host itself isn't recorded: the agent has made it up. */
export function recordDestinationRefusal(
  { audit, writeReceipt }: UseRecords,
  { event, citation }: { event: UseEvent } & Pick<RefusalNotes, 'citation'>,
  grant: AccessGrant,
  reservedAt: number,
) {
  const { accountId: ownerUserId, agentId, actorId, runId, traceId, operation, targetType, targetId, channel } = event
  const { purpose } = grant
  const id = randomUUID()
  writeReceipt(
    {
      version: 1,
      id,
      grantId: grant.id,
      grantRevision: grant.revision,
      ownerUserId,
      agentId,
      actorId,
      runId,
      traceId,
      operation,
      targetType,
      targetId,
      purpose,
      approvalId: null,
      useOrdinal: null,
      status: 'denied',
      channel,
      createdAt: new Date(reservedAt).toISOString(),
      kind: 'vaultExecutionReceipt',
      receiptId: id,
      authorityRevision: null,
      runtimeAdapterId: null,
      plaintextDisclosed: false,
      error: 'destination_not_allowed',
      afterRevocation: false,
      spendCents: 0,
      currency: 'AUD',
    },
    proofOfRefusal(grant),
  )
  const detail = joinNotes('destination_not_allowed', citation)
  audit({ ...event, purpose, eventType: 'grant.consume_failed', status: 'denied', receiptId: id, detail })
}
