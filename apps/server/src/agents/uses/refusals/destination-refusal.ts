/** What the owner keeps of a use that wanted to send a secret to a host outside its grant. */
import { type AccessGrant, type Destination, hostAllowed, useUnder } from '@orvane-tavra/agent-broker'
import type { AuditFields, createAuditWriter } from '../../evidence/audit/audit-writer.ts'
import { proofOfRefusal, type ReceiptWriter, refusalReceipt } from '../../evidence/receipts/receipt-writer.ts'
import { refusedUse } from './refused-use.ts'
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
  const { channel } = event
  const { purpose } = grant
  const use = { ...refusedUse(useUnder(grant, event), event), approvalId: null }
  const error = 'destination_not_allowed'
  const receipt = writeReceipt(refusalReceipt(use, { error, refusedAt: reservedAt, channel }), proofOfRefusal(grant))
  const detail = joinNotes(error, citation)
  audit({ ...event, purpose, eventType: 'grant.consume_failed', status: 'denied', receiptId: receipt.id, detail })
}
