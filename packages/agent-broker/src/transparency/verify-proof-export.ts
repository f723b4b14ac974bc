import type { AccessGrant, VaultApproval } from '../records.ts'
import { approvalIsFor, useUnder } from '../use-rules.ts'
import { type Attestation, RECEIPT_CONTRACT_VERSION, repeatsClaims, verifyAttestation } from './attestation.ts'
import type { CheckpointTrust } from './checkpoint.ts'
import { type ProofVerdict, verifyReceiptInclusion } from './receipt-proofs.ts'
import {
  claimsMatchUse,
  claimsSoundSpend,
  claimsUnknownApproval,
  destinationBound,
  LEGACY_PROOF_CAPTURE_VERSION,
  PROOF_CAPTURE_VERSION,
  PROOF_EXPORT_VERSION,
  type UseProofExport,
  type UseSnapshot,
} from './use-proof.ts'

export interface ProofExportOptions extends CheckpointTrust {
  /** Refuses a receipt that is in no log. */
  requireChain?: boolean
}

export interface ProofExportVerdict extends ProofVerdict {
  /** The receipt was proven to be in its account's log. */
  chained: boolean
}

/** Says whether an export proves that its use was allowed. Needs only the server's public key, and never throws. */
export async function verifyProofExport(
  proof: UseProofExport,
  options: ProofExportOptions,
): Promise<ProofExportVerdict> {
  try {
    const { requireChain = false, ...trust } = options
    if (proof.version !== PROOF_EXPORT_VERSION) return refused('export_version_unsupported')
    if (!(await verifyAttestation(proof.receipt.attestation, trust.publicKey))) return refused('bad_attestation')
    const attestation = proof.receipt.attestation as Attestation
    const reason = findMismatch(proof, attestation.envelope)
    if (reason) return refused(reason)

    if (attestation.envelope.contractVersion === RECEIPT_CONTRACT_VERSION) return await verifyPlace(proof, trust)
    if (proof.chain != null || proof.checkpoint != null) return refused('chain_fields_on_unchained_receipt')
    if (!repeatsClaims(proof.receipt)) return refused('outer_mismatch')
    return requireChain ? refused('receipt_not_chained') : { ok: true, chained: false, reason: null }
  } catch {
    return refused('malformed')
  }
}

/** Returns the first thing in which the snapshot and the signed claims don't fit together, or null. */
function findMismatch({ captureVersion, snapshot, receipt }: UseProofExport, claims: Attestation['envelope']) {
  const { grant, principal, approval, capApproval } = snapshot
  if (!claimsSoundSpend(claims)) return 'invalid_receipt_spend'
  if (claimsUnknownApproval(claims, snapshot)) return 'receipt_binding_mismatch'

  const isLegacy = captureVersion === undefined || captureVersion === LEGACY_PROOF_CAPTURE_VERSION
  if (!isLegacy && captureVersion !== PROOF_CAPTURE_VERSION) return 'capture_version_unsupported'
  if (approval) {
    const isGiven = isConsumed(approval) || (isLegacy && approval.status === 'approved' && !('consumedAt' in approval))
    if (!isGiven || approval.id !== claims.approvalId || !isForUse(approval, snapshot)) {
      return 'shield_approval_binding_mismatch'
    }
  }
  if (capApproval) {
    const isGiven = !isLegacy && isConsumed(capApproval)
    if (!isGiven || capApproval.id !== claims.capApprovalId || !isForUse(capApproval, snapshot)) {
      return 'cap_approval_binding_mismatch'
    }
  }

  if (destinationBound(grant)) return 'destination_bound_unsupported'
  const isOfReceipt = grant.ownerUserId === principal.userId && claims.id === receipt.id
  return isOfReceipt && claimsMatchUse(claims, snapshot, principal.userId) ? null : 'receipt_binding_mismatch'
}

function isConsumed({ status, consumedAt }: Partial<VaultApproval>): boolean {
  return status === 'consumed' && consumedAt != null
}

/** The snapshot has all that the server knew of the use, except its input. */
function isForUse(approval: Partial<VaultApproval>, { grant, request }: UseSnapshot): boolean {
  const { runId, itemId: targetId } = request
  const asked = { operation: 'USE', targetType: 'item' } as const
  // The run and the item are those of the request, also where it names none.
  return approvalIsFor(approval, { ...useUnder(grant as AccessGrant, asked), runId, targetId })
}

/** Checks that the receipt has its place in the log which the checkpoint stands for. */
async function verifyPlace(
  { receipt, chain, checkpoint }: UseProofExport,
  trust: CheckpointTrust,
): Promise<ProofExportVerdict> {
  if (!chain || !checkpoint) return refused('chain_missing')
  const { envelope, integrity } = receipt.attestation as Attestation
  const isSamePlace =
    chain.sequence === envelope.sequence &&
    chain.previousDigest === envelope.previousDigest &&
    chain.digest === integrity.digest
  if (!isSamePlace) return refused('chain_fields_mismatch')
  if (chain.inclusion.checkpoint !== checkpoint) return refused('checkpoint_mismatch')
  const { ok, reason } = await verifyReceiptInclusion(receipt, chain.inclusion, trust)
  return { ok, chained: ok, reason }
}

function refused(reason: string): ProofExportVerdict {
  return { ok: false, chained: false, reason }
}
