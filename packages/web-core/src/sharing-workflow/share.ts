/**
 * Sharing a vault or an item: its key is sealed to the identity that the person confirmed, and only once no stored record
 * holds a previous secret any more.
 */
import type { OrvaneTavraApi, SyncState } from '../api/index.ts'
import type {
  ItemRecord,
  ItemShare,
  LiveItemRecord,
  SharingIdentity,
  VaultKeyEnvelope,
  VaultMembership,
} from '../records/index.ts'
import { createItemKeyEnvelope, createVaultKeyEnvelope, type PrivateSharingIdentity } from '../sharing/index.ts'
import { followItemKey, type SeenItemKeys } from '../sync-conflicts/item-keys.ts'
import type { DecryptedItem, VaultSession } from '../vault/index.ts'
import { sealedItemKey } from '../vault/item-key-numbers.ts'
import { highestGeneration } from './generations.ts'
import { hasRecipients } from './item-shares.ts'
import { readNewestRecords } from './newest-records.ts'
import { assertSameSecret, type ConfirmedSecrets, readWithoutPreviousSecrets } from './previous-secrets.ts'
import { inspectRecipientIdentity } from './recipients.ts'
import { assertShareableVault } from './shareable-vault.ts'

/** The generation of an item's key that nobody else has had, and also of a new one after everybody has lost access. */
const FIRST_GENERATION = 1

const OLDER_VERSION =
  "The sync server returned an older version of this item than this device has already seen. Don't share it until this is resolved."

interface Share extends ConfirmedSecrets {
  api: OrvaneTavraApi
  session: VaultSession
  ownerPrivateIdentity: PrivateSharingIdentity
  /** The identity that the key directory returned when the person confirmed it. */
  recipientIdentity: SharingIdentity
  /** The key id that the person confirmed or has pinned. */
  expectedRecipientKeyId: string
}

/** Shares a vault. A member who already has the vault gets its key once more, one generation ahead of the others. */
export async function shareVaultWithRecipient({ vaultId, ...share }: Share & { vaultId: string }): Promise<{
  membership: VaultMembership
  envelope: VaultKeyEnvelope
  generation: number
}> {
  const { api, session, ownerPrivateIdentity, recipientIdentity, expectedRecipientKeyId } = share
  assertConfirmed(recipientIdentity, expectedRecipientKeyId)
  assertShareableVault(vaultId)
  const now = new Date().toISOString()
  const memberships = await api.listVaultMemberships(vaultId)
  const existing = memberships.find(({ memberUserId }) => memberUserId === recipientIdentity.userId)
  const generation = highestGeneration(memberships) + (existing?.status === 'active' ? 1 : 0)

  // The key is read after the generation: if another device replaces the key now, the server refuses the generation.
  const isInVault = (record: ItemRecord) => record.vaultId === vaultId
  await readWithoutPreviousSecrets(share, isInVault, async () => {
    // The session may have to ask for the password, which the person can refuse.
    await session.withVaultKey(vaultId, () => undefined)
    await assertKeyUnchanged(share)
  })
  const envelope = await session.withVaultKey(vaultId, (vaultKey) =>
    createVaultKeyEnvelope({
      ownerPrivateIdentity,
      recipientPublicIdentity: recipientIdentity,
      vaultId,
      generation,
      vaultKey,
    }),
  )
  const membership: VaultMembership = {
    kind: 'vaultMembership',
    vaultId,
    ownerUserId: session.userId,
    memberUserId: recipientIdentity.userId,
    revision: (existing?.revision ?? 0) + 1,
    generation,
    role: 'viewer',
    status: 'active',
    createdAt: existing?.createdAt ?? now,
    updatedAt: now,
  }
  session.assertUnlocked()
  await api.commitVaultShare(vaultId, membership, envelope, existing?.revision ?? null)
  return { membership, envelope, generation }
}

interface ItemToShare extends Share {
  /** The item as the person sees it. */
  itemRecord: LiveItemRecord
  /** The keys that this device has seen of the item: see `followItemKey`. */
  seenItemKeys?: SeenItemKeys
}

/**
 * Shares an item. With its key, a recipient who works together with the server could also open its earlier versions, and so
 * read previous passwords. So an item that nobody else has gets a new key, in one step with the share.
 */
export async function shareItemWithRecipient(share: ItemToShare): Promise<ItemShare> {
  const { api, session, ownerPrivateIdentity, itemRecord, recipientIdentity, expectedRecipientKeyId } = share
  assertConfirmed(recipientIdentity, expectedRecipientKeyId)
  // The session may have to ask for the password. It asks before anything is read, since the dialog can wait for hours.
  await session.withVaultKey(itemRecord.vaultId, () => undefined)

  const isMeant = ({ id }: ItemRecord) => id === itemRecord.id
  const newestRecords = await readWithoutPreviousSecrets(share, isMeant, () => assertKeyUnchanged(share))
  const item = await findItemToShare(share, newestRecords)
  const confirmed = share.confirmedItems?.find(({ record }) => isMeant(record))
  assertSameSecret(item.payload, confirmed?.payload ?? (await session.decryptItem(itemRecord)))
  const shares = await api.listItemShares(itemRecord.id)
  // With a new key, its recipients would lose the item, and so would machines that use an API secret.
  const keepsKey =
    item.payload.type === 'api_secret' || (await hasRecipients(shares, ownerPrivateIdentity, itemRecord.id))
  if (keepsKey) return shareUnderPresentKey(share, item, shares)

  const rekeyed = await session.rotateItemKey(item.record)
  const first = await sealItemShare(share, rekeyed, shares, FIRST_GENERATION)
  await api.commitItemShareRotation(rekeyed.id, { item: rekeyed, shares: [first] })
  return first
}

/**
 * While the key is being sealed, another device may give the item a new one, and the server can't tell which key is in an
 * envelope. So this looks at the item once more after storing the share, and shares the new key too.
 */
async function shareUnderPresentKey(
  share: ItemToShare,
  { record, payload }: DecryptedItem,
  shares: readonly ItemShare[],
): Promise<ItemShare> {
  const { api, session } = share
  let item = record
  if (session.needsNewItemKey(record)) {
    // The item's other recipients can't open it then until the owner shares it with them again.
    item = await session.updateItem(record, payload)
    await api.putItem(item, record.revision)
  }
  const stored = await sealItemShare(share, item, shares, highestGeneration(shares))
  const { recipientUserId, revision } = stored
  await api.putItemShare(item.id, recipientUserId, stored, revision - 1 || null)

  // If the secret has changed since, its previous value is the one that was shared.
  const newest = await findItemToShare(share, await readNewestRecords(api, session))
  if (newest.record.revision <= item.revision) return stored
  const sharesNow = await api.listItemShares(item.id)
  // Otherwise the other device has renewed this share with the new key, or has ended it.
  const isUnchanged = sharesNow.some((now) => now.recipientUserId === recipientUserId && now.revision === revision)
  return isUnchanged ? shareUnderPresentKey(share, newest, sharesNow) : stored
}

/** Returns the item's newest version, and refuses an older one that has a replaced key. */
async function findItemToShare(
  { session, itemRecord, seenItemKeys = [sealedItemKey(itemRecord)] }: ItemToShare,
  { items }: SyncState,
): Promise<DecryptedItem> {
  const record = items.get(itemRecord.id)
  // The session also opens vaults that others share. One of them could work with the server, and have the owner sign theirs.
  const isOwn = record && session.vaultIds().includes(record.vaultId)
  if (!isOwn || record.deleted) throw new Error('this item has been deleted')
  const payload = await session.decryptItem(record)
  const { state } = await followItemKey(session, seenItemKeys, record)
  if (state === 'older') throw new Error(OLDER_VERSION)
  if (state === 'doubtful') session.distrustItemKey(record)
  return { record, payload }
}

async function sealItemShare(
  { session, ownerPrivateIdentity, recipientIdentity }: Share,
  item: LiveItemRecord,
  shares: readonly ItemShare[],
  generation: number,
): Promise<ItemShare> {
  const { id: itemId, vaultId } = item
  const existing = shares.find(({ recipientUserId }) => recipientUserId === recipientIdentity.userId)
  const now = new Date().toISOString()
  const envelope = await session.withItemKey(item, (itemKey) =>
    createItemKeyEnvelope({
      ownerPrivateIdentity,
      recipientPublicIdentity: recipientIdentity,
      itemId,
      vaultId,
      generation,
      itemKey,
    }),
  )
  session.assertUnlocked()
  return {
    kind: 'itemShare',
    itemId,
    vaultId,
    ownerUserId: session.userId,
    recipientUserId: recipientIdentity.userId,
    revision: (existing?.revision ?? 0) + 1,
    generation,
    status: 'active',
    envelope,
    createdAt: existing?.createdAt ?? now,
    updatedAt: now,
  }
}

/** Asks the directory once more, since the person may have confirmed the key some time ago. */
async function assertKeyUnchanged({ api, recipientIdentity, expectedRecipientKeyId }: Share): Promise<void> {
  const { identity } = await inspectRecipientIdentity(api, recipientIdentity.userId)
  assertConfirmed(identity, expectedRecipientKeyId)
}

function assertConfirmed({ keyId }: SharingIdentity, expectedKeyId: string): void {
  if (keyId !== expectedKeyId) throw new Error('recipient fingerprint changed before share')
}
