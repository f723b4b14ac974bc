/** The one way in which the server writes receipts: it redacts them, signs them, chains them and stores them. */
import { randomUUID } from 'node:crypto'
import {
  type AccessGrant,
  RECEIPT_CONTRACT_VERSION,
  RECEIPT_CONTRACT_VERSION_V1,
  redactForPersistence,
} from '@orvane-tavra/agent-broker'
import type { AuditFields } from '../audit/audit-writer.ts'
import type { ReceiptSigner } from './receipt-signer.ts'
import type { AgentReceipts, ReceiptRecord } from './receipt-store.ts'

/** A receipt that the server writes. `receiptId` repeats the id: the check of the chain looks for both. */
export interface ServerReceipt extends ReceiptRecord {
  receiptId: string
}

export interface ReceiptWriterOptions {
  receipts: Pick<AgentReceipts, 'saveAgentReceipt' | 'saveChainedAgentReceipt'>
  /** Without it, no receipt is signed and the chain stays as it is. */
  signer: ReceiptSigner | null
  /** Takes out what a receipt must not tell. */
  redact?: (receipt: ServerReceipt) => ServerReceipt
}

/** How a receipt can be checked later: as the next link of its account's chain, by its signature alone, or not at all. */
export type ReceiptProof = 'chained' | 'alone' | 'unsigned'

export type ReceiptWriter = ReturnType<typeof createReceiptWriter>

/** Returns a function that writes a receipt, in the transaction of what it is about, and returns it as it is stored. */
export function createReceiptWriter({ receipts, signer, redact = redactForPersistence }: ReceiptWriterOptions) {
  return function writeReceipt(unredacted: ServerReceipt, proof: ReceiptProof = 'chained'): ServerReceipt {
    const receipt = redact(unredacted)
    const { ownerUserId } = receipt
    if (!signer || proof === 'unsigned')
      return receipts.saveAgentReceipt(ownerUserId, { ...receipt, signed: false }).record

    if (proof === 'alone') {
      const attestation = signer.attest({ contractVersion: RECEIPT_CONTRACT_VERSION_V1, ...receipt })
      return receipts.saveAgentReceipt(ownerUserId, { ...receipt, signed: true, attestation }).record
    }
    return receipts.saveChainedAgentReceipt(ownerUserId, (place) => {
      const attestation = signer.attest({ contractVersion: RECEIPT_CONTRACT_VERSION, ...receipt, ...place })
      return { ...receipt, signed: true, ...place, attestation }
    }).record
  }
}

/** What is said of a refused use beside the reason: whose it was, for what, and about which approvals. */
interface RefusedUse extends Pick<ReceiptRecord, 'grantId' | 'ownerUserId' | 'agentId' | 'runId'> {
  approvalId: null
}

interface Refusal {
  /** The reason, as a code. */
  error: string
  /** Milliseconds. */
  refusedAt: number
  channel: AuditFields['channel']
  /** What the use would have cost. Only named where that was the reason. */
  attemptedSpendCents?: number
}

/** Returns the receipt of a use that was refused, and so neither counted nor paid. */
export function refusalReceipt(
  use: RefusedUse,
  { error, refusedAt, channel, attemptedSpendCents }: Refusal,
): ServerReceipt {
  const id = randomUUID()
  return {
    version: 1,
    id,
    ...use,
    useOrdinal: null,
    status: 'denied',
    channel,
    createdAt: new Date(refusedAt).toISOString(),
    kind: 'vaultExecutionReceipt',
    receiptId: id,
    authorityRevision: null,
    runtimeAdapterId: null,
    plaintextDisclosed: false,
    error,
    afterRevocation: false,
    spendCents: 0,
    attemptedSpendCents,
    currency: 'AUD',
  }
}

/**
 * Returns how the receipt of a refused use is written. Of a grant that one agent handed to another, the chain takes only
 * numbered uses: a refusal there would make the whole chain unsound.
 */
export function proofOfRefusal({ parentGrantId }: Pick<AccessGrant, 'parentGrantId'>): ReceiptProof {
  return parentGrantId === undefined ? 'chained' : 'unsigned'
}
