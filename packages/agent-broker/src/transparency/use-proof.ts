/**
 * The proof of why one use by an agent was allowed.
 *
 * When the use was reserved, the server took a snapshot of what allowed it: the grant, the request, the rules about
 * approvals and the approvals themselves. The signed receipt of the use has to say the same. The proof only covers the
 * use of one item under an owner's own grant, without a rule of a passport and without a list of destinations.
 */
import type { AccessGrant, VaultApproval } from '../records.ts'
import type { Attestation } from './attestation.ts'
import type { InclusionProof } from './receipt-proofs.ts'

export const PROOF_CAPTURE_VERSION = 'orvane.tavra.reservation-capture.v2'
/** Took the snapshot of an approval before it was consumed, and knew none that ends an agent's pause. */
export const LEGACY_PROOF_CAPTURE_VERSION = 'orvane.tavra.reservation-capture.v1'
export const PROOF_EXPORT_VERSION = 'orvane.tavra.agent-use-proof-export.v2'

/** The members of a grant that say where its secret may go. */
export const DESTINATION_FIELDS = Object.freeze(['allowedOrigins', 'allowedHosts'] as const)

const MAX_SPEND_CENTS = 1_000_000_000

export interface UseSnapshot {
  grant: Partial<AccessGrant>
  request: {
    ownerUserId: string
    agentId: string
    itemId: string
    purpose: string
    runId: string
    operation: 'USE'
  }
  principal: { userId: string; agentId: string; hosted: boolean }
  /** Whether the server demanded approvals by itself. */
  policy: { strictMode: boolean; categoriesMode: boolean }
  /** `reservedAt` is in milliseconds, and `grantRevision` the revision after the use. */
  reservation: { reservedAt: number; useOrdinal: number; grantRevision: number }
  /** The owner's approval of this use. */
  approval: Partial<VaultApproval> | null
  /** The owner's approval that let a paused agent go on with this use. Some older snapshots lack the member. */
  capApproval?: Partial<VaultApproval> | null
}

export interface UseProofExport {
  version: string
  /** Missing in the oldest exports. */
  captureVersion?: string
  snapshot: UseSnapshot
  /** As the server stores it. */
  receipt: { id: string; attestation?: unknown; [more: string]: unknown }
  /** The receipt's place in its account's log. Null for a receipt that stands alone. */
  chain: { sequence: number; previousDigest: string | null; digest: string; inclusion: InclusionProof } | null
  /** The signed note that the place was proven against. */
  checkpoint: string | null
}

type Claims = Attestation['envelope']

/** Whether the grant says where its secret may go, if only with an empty list. */
export function destinationBound(grant: Partial<AccessGrant>): boolean {
  return DESTINATION_FIELDS.some((field) => grant[field] !== undefined)
}

/** Whether the receipt of this account's use says what the snapshot says. */
export function claimsMatchUse(claims: Claims, snapshot: UseSnapshot, ownerUserId: string): boolean {
  const { grant, request, principal, reservation, approval, capApproval } = snapshot
  const expected = {
    ownerUserId,
    agentId: principal.agentId,
    grantId: grant.id,
    grantRevision: reservation.grantRevision,
    useOrdinal: reservation.useOrdinal,
    runId: request.runId,
    operation: 'USE',
    targetType: 'item',
    targetId: request.itemId,
    purpose: grant.purpose,
    approvalId: approval?.id ?? null,
    ...(capApproval !== undefined && { capApprovalId: capApproval?.id ?? null }),
    plaintextDisclosed: false,
  }
  return Object.entries(expected).every(([name, value]) => claims[name] === value)
}

/** Whether the receipt names an approval of which the snapshot knows nothing. */
export function claimsUnknownApproval({ capApprovalId }: Claims, { capApproval }: UseSnapshot): boolean {
  return capApproval === undefined && capApprovalId != null
}

/** Older receipts don't say what the use cost. */
export function claimsSoundSpend({ spendCents, currency }: Claims): boolean {
  if (spendCents === undefined && currency === undefined) return true
  const cents = spendCents as number
  return Number.isInteger(cents) && cents >= 0 && cents <= MAX_SPEND_CENTS && currency === 'AUD'
}
