import type {
  AccessGrant,
  ApprovalBinding,
  ApprovalStatus,
  VaultApproval,
  VaultAuditEvent,
} from '@orvane-tavra/agent-broker'
import type { Database } from '../database/open-database.ts'
import { createGrantStore, type GrantStore } from './access/grants/grant-store.ts'
import { type AuditLog, createAuditLog } from './evidence/audit/audit-log.ts'
import {
  type ChainedReceipt,
  type ChainPlace,
  type CountedUse,
  createReceiptStore,
  type LinkRange,
  type ReceiptRecord,
  type ReceiptStore,
} from './evidence/receipts/receipt-store.ts'
import { type ApprovalFilter, type ApprovalStore, createApprovalStore } from './uses/approvals/approval-store.ts'
import { AccountGrantCaps } from './uses/caps/account-grant-caps.ts'
import type { ReservationContext, ReservationRequest } from './uses/reservation/reservation-types.ts'
import { createReservation } from './uses/reservation/reserve-use.ts'

/**
 * The agents' half of the store: what several of their rooms record and read.
 *
 * Each method only calls the module where its rule lives. The owner is always the account's id. What writes takes part
 * in the transaction that its caller has open. `CiphertextStore` adds the vault's records to these methods.
 */
export class AgentStore {
  readonly db: Database
  readonly accountGrantCaps: AccountGrantCaps
  readonly #grants: GrantStore
  readonly #approvals: ApprovalStore
  readonly #audit: AuditLog
  readonly #receipts: ReceiptStore
  readonly #reserve

  constructor(db: Database, now: () => number = Date.now) {
    this.db = db
    this.#grants = createGrantStore(db, now)
    this.#approvals = createApprovalStore(db, this.#grants, now)
    this.#audit = createAuditLog(db)
    this.#receipts = createReceiptStore(db)
    this.accountGrantCaps = new AccountGrantCaps(this)
    this.#reserve = createReservation({ db, grants: this.#grants, caps: this.accountGrantCaps, now })
  }

  // Grants

  /** The last changed first. */
  listAgentGrants(ownerUserId: string) {
    return this.#grants.list(ownerUserId)
  }

  /** The last changed first, for a reader who then takes the grants of one agent in parts. */
  listAgentGrantIds(ownerUserId: string, agentId: string, options: { withRevoked: boolean }) {
    return this.#grants.idsOf(ownerUserId, agentId, options)
  }

  getAgentGrant(ownerUserId: string, grantId: string) {
    return this.#grants.get(ownerUserId, grantId)
  }

  /** `ifRevision` is the revision that the write replaces; null for a new grant. */
  putAgentGrant(ownerUserId: string, record: AccessGrant, ifRevision: number | null = null) {
    return this.#grants.put(ownerUserId, record, ifRevision)
  }

  /** Only for a delegation, and only inside its transaction. */
  putChildAgentGrant(ownerUserId: string, record: AccessGrant) {
    return this.#grants.putChild(ownerUserId, record)
  }

  /** Also revokes what was handed on from the grant. `at` is an ISO time, by default the current one. */
  revokeAgentGrant(ownerUserId: string, grantId: string, at?: string) {
    return this.#grants.revoke(ownerUserId, grantId, at)
  }

  /** Revokes every grant that was handed on from this one, however far. `at` is an ISO time. */
  revokeGrantDescendants(ownerUserId: string, grantId: string, at: string) {
    this.#grants.revokeDescendants(ownerUserId, grantId, at)
  }

  /** Counts what was handed on since an ISO time, however far, except what was used and is revoked or used up. */
  countGrantsBelow(ownerUserId: string, grantId: string, since: string) {
    return this.#grants.countBelow(ownerUserId, grantId, since)
  }

  /** Spends one use of a grant. What a refusal by the owner's limits has recorded is kept. */
  reserveAgentGrantUse(
    ownerUserId: string,
    grantId: string,
    request: ReservationRequest,
    context?: ReservationContext,
  ) {
    return this.#reserve(ownerUserId, grantId, request, context)
  }

  /** Revokes every active grant and denies every pending approval. */
  stopAgentAccess(ownerUserId: string, decidedBy: string, at: string) {
    return {
      revoked: this.#grants.revokeAll(ownerUserId, at),
      denied: this.#approvals.denyPending(ownerUserId, decidedBy, at),
    }
  }

  // Approvals

  /** Finds the newest approval with this binding, whatever its status. */
  findAgentApproval(ownerUserId: string, binding: SoughtBinding) {
    return this.#approvals.find(ownerUserId, binding)
  }

  getAgentApproval(ownerUserId: string, approvalId: string) {
    return this.#approvals.get(ownerUserId, approvalId)
  }

  /** With `fresh` an earlier approval with the same binding isn't returned in place of a new one. */
  requestAgentApproval(ownerUserId: string, record: VaultApproval, options?: { fresh?: boolean }) {
    return this.#approvals.request(ownerUserId, record, options)
  }

  listAgentApprovals(ownerUserId: string, status: ApprovalStatus | null = null) {
    return this.#approvals.list(ownerUserId, status)
  }

  /** Returns the approvals in pages, the newest first, since there can be very many. */
  approvalPages(ownerUserId: string, filter?: ApprovalFilter) {
    return this.#approvals.pages(ownerUserId, filter)
  }

  /** Returns how many requests of an agent wait for the owner. */
  countWaitingApprovals(ownerUserId: string, agentId: string) {
    return this.#approvals.countWaiting(ownerUserId, agentId)
  }

  decideAgentApproval(ownerUserId: string, approvalId: string, decision: 'approve' | 'deny', decidedBy: string) {
    return this.#approvals.decide(ownerUserId, approvalId, decision, decidedBy)
  }

  consumeAgentApproval(ownerUserId: string, approvalId: string) {
    return this.#approvals.consume(ownerUserId, approvalId)
  }

  /** Returns, by the ids of approvals, the installs that asked for them. Where that isn't known, the id is missing. */
  approvalRequesterInstalls(ownerUserId: string, approvalIds: readonly string[]) {
    return this.#approvals.requesterInstalls(ownerUserId, approvalIds)
  }

  // The audit log

  appendAgentAudit(ownerUserId: string, record: VaultAuditEvent) {
    return this.#audit.append(ownerUserId, record)
  }

  /** Newest first. A number is the limit. */
  listAgentAudit(ownerUserId: string, filter?: number | AuditFilter) {
    return this.#audit.list(ownerUserId, filter)
  }

  // Receipts

  /** Stores a receipt outside the chain. */
  saveAgentReceipt<Saved extends ReceiptRecord>(ownerUserId: string, record: Saved) {
    return this.#receipts.save(ownerUserId, record)
  }

  /** Stores the receipt that `build` has signed for the next place of the account's chain. */
  saveChainedAgentReceipt<Saved extends ChainedReceipt>(ownerUserId: string, build: (place: ChainPlace) => Saved) {
    return this.#receipts.saveChained(ownerUserId, build)
  }

  /** Returns the JSON text of a receipt as it is stored, or null. */
  getAgentReceiptText(ownerUserId: string, receiptId: string) {
    return this.#receipts.getText(ownerUserId, receiptId)
  }

  /** Returns the receipt of this very use, or null while it has no result. */
  getUseReceipt(ownerUserId: string, use: CountedUse) {
    return this.#receipts.getOfUse(ownerUserId, use)
  }

  /** Newest first, of all agents or of those with one name. */
  listAgentReceipts(ownerUserId: string, limit?: unknown, agentId?: string) {
    return this.#receipts.list(ownerUserId, limit, agentId)
  }

  readReceiptLog(ownerUserId: string) {
    return this.#receipts.readLog(ownerUserId)
  }

  /** Returns where the chain of receipts ends, for a reader who then takes it in parts with `listReceiptLinks`. */
  readReceiptLogEnd(ownerUserId: string) {
    return this.#receipts.readLogEnd(ownerUserId)
  }

  listReceiptLinks(ownerUserId: string, range: LinkRange) {
    return this.#receipts.listLinks(ownerUserId, range)
  }

  listReceiptChain(ownerUserId: string, upTo?: number) {
    return this.#receipts.listChain(ownerUserId, upTo)
  }

  listChainedReceipts(ownerUserId: string, upTo?: number) {
    return this.#receipts.listChained(ownerUserId, upTo)
  }
}

export type SoughtBinding = Omit<ApprovalBinding, 'ownerUserId' | 'agentId' | 'inputSummary'>

export interface AuditFilter {
  agent?: string | null
  agentUid?: string | null
  channel?: string | null
  result?: string | null
  /** ISO times; events at these very times are included. */
  from?: string | null
  to?: string | null
  limit?: number
}
