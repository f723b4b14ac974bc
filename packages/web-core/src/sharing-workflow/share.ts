/** Sharing a vault or an item: its key is sealed to the identity that the person confirmed. */
import type { OrvaneTavraApi } from '../api/index.ts'
import type { ItemShare, LiveItemRecord, SharingIdentity, VaultKeyEnvelope, VaultMembership } from '../records/index.ts'
import { createItemKeyEnvelope, createVaultKeyEnvelope, type PrivateSharingIdentity } from '../sharing/index.ts'
import type { VaultSession } from '../vault/index.ts'
import { highestGeneration } from './generations.ts'
import { readNewestRecords } from './newest-records.ts'
import { assertShareableVault } from './shareable-vault.ts'

interface Share {
  api: OrvaneTavraApi
  session: VaultSession
  ownerPrivateIdentity: PrivateSharingIdentity
  /** The identity that the key directory returned when the person confirmed it. */
  recipientIdentity: SharingIdentity
  /** The key id that the person confirmed or has pinned. */
  expectedRecipientKeyId: string
}

/** Shares a vault. A member who already has the vault gets its key once more, one generation ahead of the others. */
export async function shareVaultWithRecipient({
  api,
  session,
  ownerPrivateIdentity,
  vaultId,
  recipientIdentity,
  expectedRecipientKeyId,
}: Share & { vaultId: string }): Promise<{
  membership: VaultMembership
  envelope: VaultKeyEnvelope
  generation: number
}> {
  assertConfirmed(recipientIdentity, expectedRecipientKeyId)
  assertShareableVault(vaultId)
  const now = new Date().toISOString()
  const memberships = await api.listVaultMemberships(vaultId)
  const existing = memberships.find(({ memberUserId }) => memberUserId === recipientIdentity.userId)
  const generation = highestGeneration(memberships) + (existing?.status === 'active' ? 1 : 0)

  // The key is read after the generation: if another device replaces the key now, the server refuses the generation.
  await readNewestRecords(api, session)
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

/**
 * Shares an item. While its key is being sealed, another device may give the item a new one, and the server can't tell
 * which key is in an envelope. So this looks at the item once more after storing the share, and shares the new key too.
 */
export async function shareItemWithRecipient({
  itemRecord,
  ...share
}: Share & { itemRecord: LiveItemRecord }): Promise<ItemShare> {
  const { api, session, recipientIdentity, expectedRecipientKeyId } = share
  assertConfirmed(recipientIdentity, expectedRecipientKeyId)
  // The session may have to ask for the password. It asks before anything is read, since the dialog can wait for hours.
  await session.withVaultKey(itemRecord.vaultId, () => undefined)

  let item = await readItemToShare(share, itemRecord.id)
  let stored: ItemShare | null = null
  for (;;) {
    const shares = await api.listItemShares(item.id)
    const existing = shares.find(({ recipientUserId }) => recipientUserId === recipientIdentity.userId)
    // The other device has renewed this share with the new key, or has ended it.
    if (stored && existing?.revision !== stored.revision) return stored

    stored = await sealItemShare(share, item, highestGeneration(shares), existing)
    session.assertUnlocked()
    await api.putItemShare(item.id, stored.recipientUserId, stored, existing?.revision ?? null)
    const newest = await readItemToShare(share, item.id)
    if (newest.revision <= item.revision) return stored
    item = newest
  }
}

/**
 * Returns the item as it is stored now. If somebody who lost access may have its key, it first gets a new one. Other
 * recipients of the item can't open it then until the owner shares it with them again.
 */
async function readItemToShare({ api, session }: Pick<Share, 'api' | 'session'>, itemId: string) {
  const newest = (await readNewestRecords(api, session)).items.get(itemId)
  // The session also opens vaults that others share. One of them could work with the server, and have the owner sign theirs.
  const isOwn = newest && session.vaultIds().includes(newest.vaultId)
  if (!isOwn || newest.deleted) throw new Error('this item has been deleted')
  const payload = await session.decryptItem(newest)
  if (!session.needsNewItemKey(newest)) return newest
  const resealed = await session.updateItem(newest, payload)
  await api.putItem(resealed, newest.revision)
  return resealed
}

async function sealItemShare(
  { session, ownerPrivateIdentity, recipientIdentity }: Share,
  item: LiveItemRecord,
  generation: number,
  existing: ItemShare | undefined,
): Promise<ItemShare> {
  const { id: itemId, vaultId } = item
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

function assertConfirmed({ keyId }: SharingIdentity, expectedKeyId: string): void {
  if (keyId !== expectedKeyId) throw new Error('recipient fingerprint changed before share')
}
