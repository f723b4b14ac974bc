/** Sharing a vault or an item: the key is sealed to the identity that the person confirmed, and stored in one go. */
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

export async function shareItemWithRecipient({
  api,
  session,
  ownerPrivateIdentity,
  itemRecord,
  recipientIdentity,
  expectedRecipientKeyId,
}: Share & { itemRecord: LiveItemRecord }): Promise<ItemShare> {
  assertConfirmed(recipientIdentity, expectedRecipientKeyId)
  const now = new Date().toISOString()
  // The session may have to ask for the password. It asks before anything is read, since the dialog can wait for hours.
  await session.withVaultKey(itemRecord.vaultId, () => undefined)
  const shares = await api.listItemShares(itemRecord.id)
  const existing = shares.find(({ recipientUserId }) => recipientUserId === recipientIdentity.userId)
  const generation = highestGeneration(shares)

  // Another device may have replaced the Item Key since, and the server can't tell which key is in an envelope.
  const newest = (await readNewestRecords(api, session)).items.get(itemRecord.id)
  if (!newest || newest.deleted) throw new Error('this item has been deleted')
  const envelope = await session.withItemKey(newest, (itemKey) =>
    createItemKeyEnvelope({
      ownerPrivateIdentity,
      recipientPublicIdentity: recipientIdentity,
      itemId: newest.id,
      vaultId: newest.vaultId,
      generation,
      itemKey,
    }),
  )
  const record: ItemShare = {
    kind: 'itemShare',
    itemId: newest.id,
    vaultId: newest.vaultId,
    ownerUserId: session.userId,
    recipientUserId: recipientIdentity.userId,
    revision: (existing?.revision ?? 0) + 1,
    generation,
    status: 'active',
    envelope,
    createdAt: existing?.createdAt ?? now,
    updatedAt: now,
  }
  session.assertUnlocked()
  await api.putItemShare(record.itemId, record.recipientUserId, record, existing?.revision ?? null)
  return record
}

function assertConfirmed({ keyId }: SharingIdentity, expectedKeyId: string): void {
  if (keyId !== expectedKeyId) throw new Error('recipient fingerprint changed before share')
}
