/** Opening what somebody else has shared. Nothing is written to the server. */
import type { OrvaneTavraApi } from '../api/index.ts'
import { withBytes } from '../crypto.ts'
import type { SharingIdentity } from '../records/index.ts'
import { openItemKeyEnvelope, openVaultKeyEnvelope, type PrivateSharingIdentity } from '../sharing/index.ts'
import { decryptSharedItem, type VaultSession } from '../vault/index.ts'
import { assertShareableVault } from './shareable-vault.ts'

/**
 * Reads a shared vault and adds its key to the session, which can then decrypt the vault's items. When the owner has
 * replaced the key, the caller accepts the vault again to get the new one.
 */
export async function acceptSharedVault({
  api,
  session,
  vaultId,
  recipientPrivateIdentity,
}: {
  api: OrvaneTavraApi
  session: VaultSession
  vaultId: string
  recipientPrivateIdentity: PrivateSharingIdentity
}) {
  assertShareableVault(vaultId)
  const snapshot = await api.getSharedVaultSnapshot(vaultId)
  const { membership, envelope, items = [] } = snapshot
  const isOfVault = (record: { vaultId: string }) => record.vaultId === vaultId
  // The session can open items of other vaults too, and such an item would show as part of this vault.
  if (![membership, envelope, ...items].every(isOfVault) || membership.ownerUserId !== envelope.ownerUserId) {
    throw new Error('server answered with another shared vault')
  }
  const vaultKey = await openVaultKeyEnvelope({
    envelope,
    ownerPublicIdentity: await ownerIdentity(api, membership.ownerUserId),
    recipientPrivateIdentity,
    expectedGeneration: membership.generation,
  })
  await withBytes(vaultKey, (key) => {
    // With a shared key in place of the vault's own, somebody else could read whatever the person saves there next.
    if (session.vaultIds().includes(vaultId)) throw new Error('this vault is your own')
    return session.addVaultKey(vaultId, key, { shared: true })
  })
  return snapshot
}

/** Reads a shared item. Its payload is null when the owner has deleted it. */
export async function acceptSharedItem({
  api,
  itemId,
  recipientPrivateIdentity,
}: {
  api: OrvaneTavraApi
  itemId: string
  recipientPrivateIdentity: PrivateSharingIdentity
}) {
  const { share, item } = await api.getSharedItem(itemId)
  const { envelope } = share
  if (item.id !== itemId || envelope?.itemId !== itemId || envelope.ownerUserId !== share.ownerUserId) {
    throw new Error('server answered with another shared item')
  }
  const itemKey = await openItemKeyEnvelope({
    envelope,
    ownerPublicIdentity: await ownerIdentity(api, share.ownerUserId),
    recipientPrivateIdentity,
    expectedGeneration: share.generation,
  })
  return { share, item, payload: await withBytes(itemKey, (key) => decryptSharedItem(item, key)) }
}

async function ownerIdentity(api: OrvaneTavraApi, ownerUserId: string): Promise<SharingIdentity> {
  const identity = await api.getSharingIdentity(ownerUserId)
  if (!identity) throw new Error('owner sharing identity unavailable')
  return identity
}
