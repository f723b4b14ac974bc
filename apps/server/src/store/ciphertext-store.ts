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
import { AgentStore } from '../agents/agent-store.ts'
import { type Database, openDatabase } from '../database/open-database.ts'
import { upgradeSchema } from '../database/schema/schema-steps.ts'
import { immediate, joinOrBegin } from '../database/transaction.ts'
import { createChangeFeed } from '../records/change-feed.ts'
import { createItemStore } from '../records/item-store.ts'
import { createKeyBundleStore } from '../records/key-bundle-store.ts'
import { recordsOf } from '../records/sharing/record-list.ts'
import { createSharingStore } from '../records/sharing/sharing-store.ts'
import { createVaultStore } from '../records/vault-store.ts'
import { type AppId, changeMembership, createAppMemberships, type MembershipChange } from './app-memberships.ts'
import { createDailyCounts } from './daily-counts.ts'
import { createDeletionIntentUses } from './deletion-intents.ts'
import { deleteTavraData, holdsVault, isAccountDeleted, type TavraDeletion } from './tavra-deletion.ts'
import { enrolVaultOwners } from './vault-enrolment.ts'

/**
 * The server's one store: revisioned records that it never opens, in one SQLite database.
 *
 * Each method only calls the module where its rule lives. Other services use `db` for their own tables. While one of
 * them has a transaction open, the methods called here take part in it; those that always begin a transaction of their
 * own throw instead and write nothing.
 */
export class CiphertextStore extends AgentStore {
  readonly #feed
  readonly #keyBundles
  readonly #vaults
  readonly #items
  readonly #sharing
  readonly #dailyCounts
  readonly #appMemberships
  readonly #deletionIntentUses

  /** Opens the database file at `path` and upgrades its schema; without a path, opens a private database in memory. */
  constructor(path?: string, now?: () => number) {
    super(openUpgraded(path), now)
    this.#feed = createChangeFeed(this.db)
    this.#keyBundles = createKeyBundleStore(this.db, this.#feed)
    this.#vaults = createVaultStore(this.db, this.#feed)
    this.#items = createItemStore(this.db, this.#feed)
    this.#sharing = createSharingStore(this.db, { vaults: this.#vaults, items: this.#items })
    this.#dailyCounts = createDailyCounts(this.db)
    this.#appMemberships = createAppMemberships(this.db)
    this.#deletionIntentUses = createDeletionIntentUses(this.db)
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
    return immediate(this.db, () => this.#vaults.put(userId, id, record, ifRevision))
  }

  putItem(userId: string, id: string, record: ItemRecord, ifRevision: number | null = null) {
    return immediate(this.db, () => this.#items.put(userId, id, record, ifRevision))
  }

  sync(userId: string, after = 0) {
    return this.#feed.read(userId, after)
  }

  /** Returns the same as `sync`, but as JSON text in pieces: a feed can be too long to send in one go. */
  syncText(userId: string, after = 0) {
    return this.#feed.readText(userId, after)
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
    return immediate(this.db, () => this.#sharing.vaultRotation.commit(ownerUserId, vaultId, plan))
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
