import type {
  AccessGrant,
  ApprovalBinding,
  ApprovalStatus,
  VaultApproval,
  VaultAuditEvent,
} from '@orvane-tavra/agent-broker'
import type {
  IncomingVaultShare,
  ItemRecord,
  ItemRotationPlan,
  ItemShare,
  KeyBundle,
  SharingIdentity,
  VaultKeyEnvelope,
  VaultMembership,
  VaultRecord,
  VaultRotationPlan,
} from '@orvane-tavra/web-core/records'
import { createGrantStore, type GrantFilter } from '../agents/access/grants/grant-store.ts'
import { type AuditFilter, createAuditLog } from '../agents/evidence/audit/audit-log.ts'
import {
  type ChainedReceipt,
  type ChainPlace,
  type CountedUse,
  createReceiptStore,
  type LinkRange,
  type ReceiptRecord,
} from '../agents/evidence/receipts/receipt-store.ts'
import type { AgentStore } from '../agents/uses/agent-store.ts'
import { type ApprovalFilter, createApprovalStore, type Requester } from '../agents/uses/approvals/approval-store.ts'
import { AccountGrantCaps } from '../agents/uses/caps/account-grant-caps.ts'
import type { ReservationContext, ReservationRequest } from '../agents/uses/reservation/reservation-types.ts'
import { createReservation } from '../agents/uses/reservation/reserve-use.ts'
import { stopAgentAccess } from '../agents/uses/stop-all/stop-steps.ts'
import { isAccountDeleted } from '../data-deletion/deleted-accounts.ts'
import { createDeletionIntentUses } from '../data-deletion/deletion-intents.ts'
import { deleteTavraData, type TavraDeletion } from '../data-deletion/tavra-deletion.ts'
import { limitGrowth } from '../database/daily-growth.ts'
import { type Database, openDatabase } from '../database/open-database.ts'
import { upgradeSchema } from '../database/schema/schema-steps.ts'
import { immediate, joinOrBegin } from '../database/transaction.ts'
import { hostedCredentials } from '../hosted-mcp/authorisation/tokens/hosted-credentials.ts'
import { approvalOrigins, denyOverdueApprovals, isAskedByOther } from '../hosted-mcp/uses/hosted-approvals.ts'
import type { AgentPrincipal } from '../http/callers.ts'
import { finish } from '../lib/steps.ts'
import {
  type AppId,
  changeMembership,
  createAppMemberships,
  type MembershipChange,
} from '../memberships/app-memberships.ts'
import { enrolVaultOwners } from '../memberships/vault-enrolment.ts'
import { createAccountStorage, MAX_ACCOUNT_MEGABYTES } from '../records/account-storage.ts'
import { createChangeFeed, type FeedOptions } from '../records/change-feed.ts'
import { createItemStore } from '../records/item-store.ts'
import { createKeyBundleStore } from '../records/key-bundle-store.ts'
import { recordsOf } from '../records/sharing/record-list.ts'
import { createSharingStore } from '../records/sharing/sharing-store.ts'
import { holdsVault } from '../records/vault-owners.ts'
import { createVaultStore } from '../records/vault-store.ts'
import { createDailyCounts } from '../token-issuer/daily-counts.ts'

/**
 * The server's one store: revisioned records that it never opens, and what agents may use and have used, in one SQLite
 * database.
 *
 * Each method only calls the module where its rule lives. Other services use `db` for their own tables. While one of
 * them has a transaction open, the methods called here take part in it; those that always begin a transaction of their
 * own throw instead and write nothing.
 */
export class CiphertextStore implements AgentStore {
  readonly db: Database
  readonly accountGrantCaps: AccountGrantCaps
  readonly #keyBundles
  readonly #vaults
  readonly #items
  readonly #feed
  readonly #sharing
  readonly #grants
  readonly #approvals
  readonly #audit
  readonly #receipts
  readonly #reserve
  readonly #dailyCounts
  readonly #appMemberships
  readonly #deletionIntentUses

  /**
   * Opens the database file at `path` and upgrades its schema; without a path, opens a private database in memory.
   * `maxMegabytes` is how much each account may store in its vaults. Beside them, half of that may be added in a day.
   */
  constructor(path?: string, now: () => number = Date.now, { maxMegabytes = MAX_ACCOUNT_MEGABYTES } = {}) {
    const db = openUpgraded(path)
    this.db = db
    limitGrowth(db, maxMegabytes / 2)
    const storage = createAccountStorage(db, maxMegabytes)
    this.#feed = createChangeFeed(db, storage)
    this.#keyBundles = createKeyBundleStore(db, this.#feed)
    this.#vaults = createVaultStore(db, this.#feed, storage)
    this.#items = createItemStore(db, this.#feed, storage)
    this.#sharing = createSharingStore(db, { storage, vaults: this.#vaults, items: this.#items })
    this.#grants = createGrantStore(db, now)
    this.#approvals = createApprovalStore(db, this.#grants, now)
    this.#audit = createAuditLog(db)
    this.#receipts = createReceiptStore(db)
    this.accountGrantCaps = new AccountGrantCaps(this)
    this.#reserve = createReservation({ db, grants: this.#grants, caps: this.accountGrantCaps, now })
    this.#dailyCounts = createDailyCounts(db)
    this.#appMemberships = createAppMemberships(db)
    this.#deletionIntentUses = createDeletionIntentUses(db)
  }

  close() {
    this.db.close()
  }

  // Records and their feed

  getKeyBundle(userId: string) {
    return this.#keyBundles.get(userId)
  }

  /** With `inTransaction` the write takes part in the transaction that the caller has open. */
  putKeyBundle(userId: string, record: KeyBundle, ifRevision: number | null = null, { inTransaction = false } = {}) {
    const run = inTransaction ? joinOrBegin : immediate
    return run(this.db, () => this.#keyBundles.put(userId, record, ifRevision))
  }

  putVault(userId: string, id: string, record: VaultRecord, ifRevision: number | null = null) {
    return immediate(this.db, () => this.#vaults.save(userId, id, record, ifRevision))
  }

  putItem(userId: string, id: string, record: ItemRecord, ifRevision: number | null = null) {
    return immediate(this.db, () => this.#items.save(userId, id, record, ifRevision))
  }

  sync(userId: string, after = 0) {
    return this.#feed.read(userId, after)
  }

  /** Returns the same as `sync`, but as JSON text in pieces: a feed can be too long to send in one go. */
  syncText(userId: string, after = 0, options?: FeedOptions) {
    return this.#feed.readText(userId, after, options)
  }

  // Sharing between people

  getSharingIdentity(userId: string) {
    return this.#sharing.identities.get(userId)
  }

  putSharingIdentity(userId: string, record: SharingIdentity, ifRevision: number | null = null) {
    return joinOrBegin(this.db, () => this.#sharing.identities.put(userId, record, ifRevision))
  }

  // Each list comes as an array, or as the JSON text of its answer in pieces: it can be too long to send in one go.

  listVaultMemberships(ownerUserId: string, vaultId: string) {
    return recordsOf<VaultMembership>(this.vaultMembershipsText(ownerUserId, vaultId))
  }

  vaultMembershipsText(ownerUserId: string, vaultId: string) {
    return this.#sharing.vaultShares.listText(ownerUserId, vaultId)
  }

  putVaultMembership(
    ownerUserId: string,
    vaultId: string,
    memberUserId: string,
    record: VaultMembership,
    ifRevision: number | null = null,
  ) {
    const put = () => this.#sharing.vaultShares.putMembership(ownerUserId, vaultId, memberUserId, record, ifRevision)
    return joinOrBegin(this.db, put)
  }

  putVaultKeyEnvelope(ownerUserId: string, vaultId: string, recipientUserId: string, record: VaultKeyEnvelope) {
    const put = () => this.#sharing.vaultShares.putEnvelope(ownerUserId, vaultId, recipientUserId, record)
    return joinOrBegin(this.db, put)
  }

  commitVaultShare(
    ownerUserId: string,
    vaultId: string,
    membership: VaultMembership,
    envelope: VaultKeyEnvelope,
    ifRevision: number | null = null,
  ) {
    const commit = () => this.#sharing.vaultShares.commit(ownerUserId, vaultId, membership, envelope, ifRevision)
    return immediate(this.db, commit)
  }

  commitVaultRotation(ownerUserId: string, vaultId: string, plan: VaultRotationPlan) {
    return finish(this.rotateVaultInSteps(ownerUserId, vaultId, plan))
  }

  /** The same for a vault that can be large. */
  rotateVaultInSteps(ownerUserId: string, vaultId: string, plan: VaultRotationPlan) {
    return this.#sharing.vaultRotation.commitInSteps(ownerUserId, vaultId, plan)
  }

  listItemShares(ownerUserId: string, itemId: string) {
    return recordsOf<ItemShare>(this.itemSharesText(ownerUserId, itemId))
  }

  itemSharesText(ownerUserId: string, itemId: string) {
    return this.#sharing.itemShares.listText(ownerUserId, itemId)
  }

  putItemShare(
    ownerUserId: string,
    itemId: string,
    recipientUserId: string,
    record: ItemShare,
    ifRevision: number | null = null,
  ) {
    const put = () => this.#sharing.itemShares.put(ownerUserId, itemId, recipientUserId, record, ifRevision)
    return joinOrBegin(this.db, put)
  }

  commitItemShareRotation(ownerUserId: string, itemId: string, plan: ItemRotationPlan) {
    return immediate(this.db, () => this.#sharing.itemRotation.commit(ownerUserId, itemId, plan))
  }

  listIncomingVaultShares(recipientUserId: string) {
    return recordsOf<IncomingVaultShare>(this.incomingVaultSharesText(recipientUserId))
  }

  incomingVaultSharesText(recipientUserId: string) {
    return this.#sharing.incoming.vaultListText(recipientUserId)
  }

  getVaultShare(recipientUserId: string, vaultId: string) {
    return this.#sharing.incoming.getVault(recipientUserId, vaultId)
  }

  getSharedVaultSnapshot(recipientUserId: string, vaultId: string) {
    return this.#sharing.incoming.getVaultSnapshot(recipientUserId, vaultId)
  }

  /** Returns the same as `getSharedVaultSnapshot`, but as JSON text in pieces. */
  sharedVaultText(recipientUserId: string, vaultId: string) {
    return this.#sharing.incoming.readVaultText(recipientUserId, vaultId)
  }

  listIncomingItemShares(recipientUserId: string) {
    return recordsOf<ItemShare>(this.incomingItemSharesText(recipientUserId))
  }

  incomingItemSharesText(recipientUserId: string) {
    return this.#sharing.incoming.itemListText(recipientUserId)
  }

  getSharedItem(recipientUserId: string, itemId: string) {
    return this.#sharing.incoming.getItem(recipientUserId, itemId)
  }

  // What agents may use

  /** The last changed first. */
  listAgentGrants(ownerUserId: string) {
    return this.#grants.list(ownerUserId)
  }

  /** Returns the same, or only some of them. */
  readAgentGrants(ownerUserId: string, filter?: GrantFilter) {
    return this.#grants.read(ownerUserId, filter)
  }

  getAgentGrant(ownerUserId: string, grantId: string) {
    return this.#grants.get(ownerUserId, grantId)
  }

  /** `ifRevision` is the revision that the write replaces; null for a new grant. */
  putAgentGrant(ownerUserId: string, record: AccessGrant, ifRevision: number | null = null) {
    return this.#grants.put(ownerUserId, record, ifRevision)
  }

  makeRoomForAgentGrants(ownerUserId: string, count: number) {
    return this.#grants.makeRoom(ownerUserId, count)
  }

  /** Stores many new grants for one agent at once. */
  putStagedAgentGrants(ownerUserId: string, agentId: string, staged: { table: string; count: number }) {
    this.#grants.putStaged(ownerUserId, agentId, staged)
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

  hostedCredentials(accountId: string, credentialIds: readonly string[], now: number) {
    return hostedCredentials(this.db, accountId, credentialIds, now)
  }

  /** Revokes every active grant and denies every pending approval. */
  stopAgentAccess(ownerUserId: string, decidedBy: string, at: string) {
    return stopAgentAccess(this.db, ownerUserId, decidedBy, at)
  }

  // What agents ask the owner

  /** Finds the newest approval with this binding, whatever its status. */
  findAgentApproval(ownerUserId: string, binding: ApprovalBinding) {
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

  /** To be called between storing an agent's request and logging it. Fails when the agent asks too much. */
  makeRoomForApproval(requester: Requester) {
    this.#approvals.makeRoom(requester)
  }

  decideAgentApproval(ownerUserId: string, approvalId: string, decision: 'approve' | 'deny', decidedBy: string) {
    return this.#approvals.decide(ownerUserId, approvalId, decision, decidedBy)
  }

  /** Denies, all at once, those of these requests that still wait for the owner. */
  withdrawAgentApprovals(ownerUserId: string, approvalIds: readonly string[], decidedBy: string) {
    this.#approvals.withdraw(ownerUserId, approvalIds, decidedBy)
  }

  consumeAgentApproval(ownerUserId: string, approvalId: string) {
    return this.#approvals.consume(ownerUserId, approvalId)
  }

  /** Returns, by the ids of approvals, the installs that asked for them. Where that isn't known, the id is missing. */
  approvalRequesterInstalls(ownerUserId: string, approvalIds: readonly string[]) {
    return this.#approvals.requesterInstalls(ownerUserId, approvalIds)
  }

  /** Returns, by the ids of approvals that were asked for through the hosted endpoint, the installs that did. */
  approvalOrigins(accountId: string, approvalIds: readonly string[]) {
    return approvalOrigins(this.db, accountId, approvalIds)
  }

  isAskedByOther(agent: Pick<AgentPrincipal, 'userId' | 'agentUid'>, approvalId: string) {
    return isAskedByOther(this.db, agent, approvalId)
  }

  denyOverdueApprovals(accountId: string, now: number) {
    denyOverdueApprovals(this, accountId, now)
  }

  // What agents did

  appendAgentAudit(ownerUserId: string, record: VaultAuditEvent, storedBy?: string) {
    return this.#audit.append(ownerUserId, record, storedBy)
  }

  /** Newest first. A number is the limit. */
  listAgentAudit(ownerUserId: string, filter?: number | AuditFilter) {
    return this.#audit.list(ownerUserId, filter)
  }

  readAgentAudit(ownerUserId: string, filter?: AuditFilter) {
    return this.#audit.read(ownerUserId, filter)
  }

  /** Stores a receipt outside the chain. */
  saveAgentReceipt<Saved extends ReceiptRecord>(ownerUserId: string, record: Saved, storedBy?: string) {
    return this.#receipts.save(ownerUserId, record, storedBy)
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

  // Accounts: their applications, their token counts and their end

  appMembership(accountId: string, app: AppId) {
    return this.#appMemberships.find(accountId, app)
  }

  enrolApp(accountId: string, app: AppId, now: number) {
    return this.#appMemberships.enrol(accountId, app, now)
  }

  changeMembership(accountId: string, change: MembershipChange) {
    changeMembership(this.db, accountId, change)
  }

  enrolVaultOwners(now: number) {
    enrolVaultOwners(this.db, now)
  }

  consumePrivacyPassDailyCount(accountId: string, day: string, cap: number) {
    return this.#dailyCounts.consume(accountId, day, cap)
  }

  useDeletionIntent(jti: string, operationId: string, now: number) {
    this.#deletionIntentUses.use(jti, operationId, now)
  }

  /** Deletes what the account has stored in this product, and keeps the account. */
  deleteTavraData(accountId: string, deletion: TavraDeletion, assertAllowed?: () => void) {
    return deleteTavraData(this.db, accountId, deletion, assertAllowed)
  }

  isAccountDeleted(accountId: string) {
    return isAccountDeleted(this.db, accountId)
  }

  holdsVault(accountId: string) {
    return holdsVault(this.db, accountId)
  }
}

function openUpgraded(path?: string): Database {
  const db = openDatabase(path)
  try {
    upgradeSchema(db)
  } catch (error) {
    db.close()
    throw error
  }
  return db
}
