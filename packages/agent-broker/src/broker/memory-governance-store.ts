/*
 * Keeps the state of grants and approvals in maps, and the log and receipts in arrays that only
 * grow. A grant has to be put first; then a use is reserved under the revision that the caller has
 * read. Reserving checks revision, end and approval before it writes, and each counted use or
 * revocation stores a new grant with the next revision. An approval goes from pending to approved
 * or denied, and from approved to consumed. Grants and approvals are replaced, not changed in
 * place.
 */
import { approvalMatchesBinding } from '../approval-binding.ts'
import { operationRequiresApproval } from '../grant-attempts.ts'
import { assertGrant } from '../grants.ts'
import type { AccessGrant, ApprovalBinding, ExecutionReceipt, VaultApproval, VaultAuditEvent } from '../records.ts'
import { grantEnd } from '../use-rules.ts'
import type { GovernanceStore, UseReservation, UseReservationRequest } from './parts.ts'

type ReservationRequest = Pick<UseReservationRequest, 'grantId' | 'expectedRevision' | 'operation'> &
  Partial<Pick<UseReservationRequest, 'approvalId'>>

interface Reservation extends UseReservation {
  reservationId: string
  approvalConsumed: boolean
}

/**
 * Keeps grants, approvals, the log and receipts in memory, so that a whole use can run without a server.
 *
 * It doesn't know which vault an item is in. A broker on it relies on its secret resolver to refuse items outside a vault's
 * grant. Records go in and come out as copies.
 */
export class MemoryGovernanceStore implements GovernanceStore {
  readonly #clock: () => Date
  readonly #grants = new Map<string, AccessGrant>()
  readonly #approvals = new Map<string, VaultApproval>()
  readonly #audit: VaultAuditEvent[] = []
  readonly #receipts: ExecutionReceipt[] = []

  constructor({ clock = () => new Date() }: { clock?: () => Date } = {}) {
    this.#clock = clock
  }

  // Grants

  async putGrant(grant: AccessGrant): Promise<AccessGrant> {
    // assertGrant runs before the map is written, so a grant on which it throws is not stored. A
    // grant with the same id is replaced, whatever its revision.
    this.#grants.set(assertGrant(grant).id, structuredClone(grant))
    return structuredClone(grant)
  }

  async getGrant(grantId: string): Promise<AccessGrant | null> {
    return structuredClone(this.#grants.get(grantId) ?? null)
  }

  async revokeGrant(grantId: string): Promise<AccessGrant> {
    // The new revision also stops a caller that read the grant earlier: its reserveUse fails on
    // the revision before the status is looked at.
    return this.#nextRevision(this.#storedGrant(grantId), { status: 'revoked' })
  }

  /** Counts a use, or refuses it and changes nothing. */
  async reserveUse({ grantId, expectedRevision, operation, approvalId }: ReservationRequest): Promise<Reservation> {
    // No await stands between this read and the write below, so two calls can't interleave. When
    // both expect revision 1, the first makes it 2 and the second is refused.
    const grant = this.#storedGrant(grantId)
    if (grant.revision !== expectedRevision) throw new Error('grant changed before execution')
    const end = grantEnd(grant, this.#clock().getTime())
    if (end) throw new Error(`grant ${end} before execution`)

    const approvalConsumed = operationRequiresApproval(grant, operation)
    if (approvalConsumed) {
      const approval = this.#approvals.get(approvalId ?? '')
      // The code tells a caller to ask the owner. An approval that exists but isn't approved fails
      // in #consume instead, without this code.
      if (!approval) throw Object.assign(new Error('approval required'), { code: 'approval_required' })
      // This comes after the other checks, so a refused use doesn't spend the approval. If it
      // throws, the grant is still unchanged.
      this.#consume(approval)
    }

    const useOrdinal = grant.usedCount + 1
    return {
      grant: this.#nextRevision(grant, { usedCount: useOrdinal }),
      useOrdinal,
      reservationId: `use-${grantId}-${useOrdinal}`,
      approvalConsumed,
    }
  }

  // Approvals

  async findApproval(binding: ApprovalBinding): Promise<VaultApproval | null> {
    return structuredClone(this.#matchingApproval(binding) ?? null)
  }

  async requestApproval(binding: ApprovalBinding): Promise<VaultApproval> {
    const asked = this.#matchingApproval(binding)
    if (asked) return structuredClone(asked)
    // Approvals are replaced but not removed, so the size of the map gives a new number:
    // approval-1, then approval-2.
    return this.#saveApproval({
      kind: 'vaultApproval',
      id: `approval-${this.#approvals.size + 1}`,
      ...binding,
      status: 'pending',
      createdAt: this.#now(),
      decidedAt: null,
      consumedAt: null,
      decidedBy: null,
    })
  }

  /** The owner's answer. Whatever isn't "approve" denies. */
  async decideApproval(approvalId: string, decision: string, decidedBy = 'human-reviewer'): Promise<VaultApproval> {
    const approval = this.#approvals.get(approvalId)
    if (!approval) throw new Error('approval not found')
    // An answer is final: a denied or consumed approval can't become approved again.
    if (approval.status !== 'pending') throw new Error('approval already decided')
    const status = decision === 'approve' ? 'approved' : 'denied'
    return this.#saveApproval({ ...approval, status, decidedBy, decidedAt: this.#now() })
  }

  async consumeApproval(approvalId: string): Promise<VaultApproval> {
    return this.#consume(this.#approvals.get(approvalId))
  }

  // What was written

  async appendAudit(event: VaultAuditEvent): Promise<VaultAuditEvent> {
    this.#audit.push(structuredClone(event))
    return structuredClone(event)
  }

  async saveReceipt(receipt: ExecutionReceipt): Promise<ExecutionReceipt> {
    this.#receipts.push(structuredClone(receipt))
    return structuredClone(receipt)
  }

  async listAudit(): Promise<VaultAuditEvent[]> {
    return structuredClone(this.#audit)
  }

  async listReceipts(): Promise<ExecutionReceipt[]> {
    return structuredClone(this.#receipts)
  }

  #storedGrant(grantId: string): AccessGrant {
    const grant = this.#grants.get(grantId)
    if (!grant) throw new Error('grant not found')
    return grant
  }

  #nextRevision(grant: AccessGrant, change: Partial<AccessGrant>): AccessGrant {
    // The revision and the time come last, so that a change can't override them.
    const next = { ...grant, ...change, revision: grant.revision + 1, updatedAt: this.#now() }
    this.#grants.set(grant.id, next)
    return structuredClone(next)
  }

  #matchingApproval(binding: ApprovalBinding): VaultApproval | undefined {
    return [...this.#approvals.values()].find((approval) => approvalMatchesBinding(approval, binding))
  }

  #consume(approval: VaultApproval | undefined): VaultApproval {
    // This makes an approval good for one use, since the saved copy is consumed. An unknown id
    // arrives as undefined and fails here too.
    if (approval?.status !== 'approved') throw new Error('approval is not approved')
    return this.#saveApproval({ ...approval, status: 'consumed', consumedAt: this.#now() })
  }

  #saveApproval(approval: VaultApproval): VaultApproval {
    this.#approvals.set(approval.id, structuredClone(approval))
    return structuredClone(approval)
  }

  #now(): string {
    return this.#clock().toISOString()
  }
}
