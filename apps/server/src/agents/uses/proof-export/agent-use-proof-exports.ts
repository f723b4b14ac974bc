/**
 * Proofs of why uses by agents were allowed, for a server on which they are tried out.
 *
 * In the transaction that reserves a use, a snapshot is taken of what allowed it. When the agent reports the result, the
 * snapshot gets the signed receipt of this very use. Both together can be exported, and `verifyProofExport` checks them
 * anywhere. No route leads here: only what runs beside the server exports proofs.
 */
import {
  type Attestation,
  claimsMatchUse,
  claimsSoundSpend,
  claimsUnknownApproval,
  destinationBound,
  LEGACY_PROOF_CAPTURE_VERSION,
  PROOF_CAPTURE_VERSION,
  PROOF_EXPORT_VERSION,
  RECEIPT_CONTRACT_VERSION,
  type UseProofExport,
  type UseSnapshot,
} from '@orvane-tavra/agent-broker'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import type { ChainPlace, ReceiptRecord } from '../../evidence/receipts/receipt-store.ts'
import type { ReceiptTransparency } from '../../evidence/transparency/receipt-transparency.ts'
import type { AgentStore } from '../agent-store.ts'
import type { UseRow } from '../use-table.ts'
import {
  type CapturedUse,
  snapshotOf,
  UNSUPPORTED_DESTINATION_BOUND_GRANT,
  type UnsupportedReason,
} from './use-snapshot.ts'

interface CaptureRow {
  version: string
  /** Null for a use that can't be proven, and then there is a reason. */
  snapshot_json: string | null
  unsupported_reason: UnsupportedReason | null
  receipt_id: string | null
}

type Capture = { status: 'captured'; reason: null } | { status: 'unsupported'; reason: UnsupportedReason }

type Binding =
  { status: 'not_captured' } | { status: 'unsupported'; reason: UnsupportedReason } | { status: 'completed' }

type CompletedCapture = UseSnapshot & { receipt: UseProofExport['receipt'] }

const CAPTURE_VERSIONS = [PROOF_CAPTURE_VERSION, LEGACY_PROOF_CAPTURE_VERSION]

export class AgentUseProofExports {
  readonly #store
  readonly #findUse
  readonly #find
  readonly #add
  readonly #saveReceipt

  constructor(store: Pick<AgentStore, 'getAgentGrant' | 'getAgentReceiptText'> & { db: Database }) {
    const { db } = store
    this.#store = store
    this.#findUse = query<UseRow>(db, 'SELECT * FROM v1_agent_uses WHERE handle_hash = ? AND account_id = ?')
    this.#find = query<CaptureRow>(
      db,
      'SELECT * FROM v1_agent_use_proof_exports WHERE handle_hash = ? AND account_id = ?',
    )
    this.#add = query(
      db,
      `INSERT INTO v1_agent_use_proof_exports (handle_hash, account_id, version, snapshot_json, unsupported_reason)
       VALUES (?, ?, ?, ?, ?)`,
    )
    this.#saveReceipt = query(db, 'UPDATE v1_agent_use_proof_exports SET receipt_id = ? WHERE handle_hash = ?')
  }

  /** Takes the snapshot of a use, in the transaction that has just recorded it. */
  capture(accountId: string, handleHash: string, captured: CapturedUse): Capture {
    this.#assertTransaction()
    const use = this.#findUse.get(handleHash, accountId)
    if (!use || !isOfUse(captured, use)) throw new Error('PROOF_CAPTURE_RESERVATION_MISMATCH')
    const { principal, policy } = captured
    const switches = [principal.hosted, policy.strictMode, policy.categoriesMode]
    if (switches.some((value) => typeof value !== 'boolean')) throw new Error('PROOF_CAPTURE_POLICY_INVALID')

    const snapshot = snapshotOf(captured, use)
    if (typeof snapshot === 'string') {
      this.#add.run(handleHash, accountId, PROOF_CAPTURE_VERSION, null, snapshot)
      return { status: 'unsupported', reason: snapshot }
    }
    this.#add.run(handleHash, accountId, PROOF_CAPTURE_VERSION, JSON.stringify(snapshot), null)
    return { status: 'captured', reason: null }
  }

  /** Gives the snapshot its receipt, in the transaction that has just stored the receipt. */
  bindReceipt(accountId: string, handleHash: string, receipt: ReceiptRecord): Binding {
    this.#assertTransaction()
    // The use may be older than these proofs, or its snapshot was deleted with the vault. Its result counts all the same.
    if (!this.#find.get(handleHash, accountId)) return { status: 'not_captured' }
    const { snapshot_json, unsupported_reason, receipt_id } = this.#capture(accountId, handleHash)
    if (unsupported_reason !== null) return { status: 'unsupported', reason: unsupported_reason }

    if (receipt_id !== null && receipt_id !== receipt.id) throw new Error('PROOF_RECEIPT_MISMATCH')
    const isStored = this.#store.getAgentReceiptText(accountId, receipt.id) === JSON.stringify(receipt)
    if (!isStored) throw new Error('PROOF_RECEIPT_NOT_PERSISTED')
    const snapshot: UseSnapshot = JSON.parse(String(snapshot_json))
    const claims = (receipt.attestation as Attestation | undefined)?.envelope
    const isItsReceipt =
      claims?.id === receipt.id &&
      !claimsUnknownApproval(claims, snapshot) &&
      claimsMatchUse(claims, snapshot, accountId)
    if (!isItsReceipt) throw new Error('PROOF_RECEIPT_BINDING_MISMATCH')
    if (!claimsSoundSpend(claims)) throw new Error('PROOF_RECEIPT_SPEND_INVALID')
    this.#saveReceipt.run(receipt.id, handleHash)
    return { status: 'completed' }
  }

  /** Returns the snapshot with its receipt. */
  loadCompleted(accountId: string, handleHash: string): CompletedCapture {
    const { snapshot_json, unsupported_reason, receipt_id } = this.#capture(accountId, handleHash)
    if (unsupported_reason !== null) throw unsupported(unsupported_reason)
    const snapshot: UseSnapshot = JSON.parse(String(snapshot_json))
    // Older snapshots have left out the lists. Since these never change, the grant still has them.
    const grant = this.#store.getAgentGrant(accountId, String(snapshot.grant.id))
    if (grant && destinationBound(grant)) throw unsupported(UNSUPPORTED_DESTINATION_BOUND_GRANT)
    if (receipt_id === null) throw new Error('PROOF_CAPTURE_INCOMPLETE')
    const receipt = this.#store.getAgentReceiptText(accountId, receipt_id)
    if (receipt === null) throw new Error('PROOF_RECEIPT_NOT_FOUND')
    return { ...snapshot, receipt: JSON.parse(receipt) }
  }

  /** Returns what outsiders need to check the use. Fails when the account's chain of receipts is broken. */
  async exportProof(
    accountId: string,
    handleHash: string,
    transparency: Pick<ReceiptTransparency, 'inclusionProof'>,
  ): Promise<UseProofExport> {
    const { receipt, ...snapshot } = this.loadCompleted(accountId, handleHash)
    const { version: captureVersion } = this.#capture(accountId, handleHash)
    const proof = { version: PROOF_EXPORT_VERSION, captureVersion, snapshot, receipt }
    const attestation = receipt.attestation as Attestation | undefined
    if (attestation?.envelope?.contractVersion !== RECEIPT_CONTRACT_VERSION) {
      return { ...proof, chain: null, checkpoint: null }
    }
    const inclusion = await transparency.inclusionProof(accountId, receipt.id)
    const { sequence, previousDigest } = attestation.envelope as unknown as ChainPlace
    const chain = { sequence, previousDigest, digest: attestation.integrity.digest, inclusion }
    return { ...proof, chain, checkpoint: inclusion.checkpoint }
  }

  #capture(accountId: string, handleHash: string): CaptureRow {
    const row = this.#find.get(handleHash, accountId)
    if (!row) throw new Error('PROOF_CAPTURE_NOT_FOUND')
    if (!CAPTURE_VERSIONS.includes(row.version)) throw new Error('PROOF_CAPTURE_VERSION_UNSUPPORTED')
    return row
  }

  #assertTransaction() {
    if (!this.#store.db.isTransaction) throw new Error('PROOF_CAPTURE_TRANSACTION_REQUIRED')
  }
}

/** Whether everything that is captured belongs to this use, and to the grant as it was just before it. */
function isOfUse({ grant, request, principal, reservation }: CapturedUse, use: UseRow): boolean {
  const owners = [grant.ownerUserId, request.ownerUserId, principal.userId]
  return (
    owners.every((owner) => owner === use.account_id) &&
    principal.agentId === use.agent_id &&
    request.agentId === use.agent_id &&
    grant.id === use.grant_id &&
    request.runId === use.run_id &&
    request.itemId === use.target_id &&
    request.purpose === use.purpose &&
    request.operation === 'USE' &&
    reservation.reservedAt === use.created_at &&
    reservation.grantRevision === use.grant_revision &&
    reservation.useOrdinal === use.use_ordinal &&
    grant.revision + 1 === use.grant_revision &&
    grant.usedCount + 1 === use.use_ordinal
  )
}

function unsupported(reason: UnsupportedReason) {
  return new Error(`PROOF_CAPTURE_UNSUPPORTED:${reason}`)
}
