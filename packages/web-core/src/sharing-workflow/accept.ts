/** Opening what somebody else has shared. Nothing is written to the server. */
import type { OrvaneTavraApi } from '../api/index.ts'
import { withBytes } from '../crypto.ts'
import type { SharingIdentity } from '../records/index.ts'
import { openItemKeyEnvelope, openVaultKeyEnvelope, type PrivateSharingIdentity } from '../sharing/index.ts'
import { decryptSharedItem, type VaultSession } from '../vault/index.ts'
import { assertShareableVault } from './shareable-vault.ts'

/**
 * Reads a shared vault and puts its key into the session, which then decrypts its items. After the owner has replaced
 * the key, accepting again brings the new one.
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
  // An item of any other vault that the session can open would show as part of this one.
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
    // Somebody else's key in its place would seal whatever the person saves there from now on.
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
