import type { OrvaneTavraApi } from '../api/index.ts'
import type { Bytes } from '../encoding.ts'
import type { ItemShare, SharingIdentity } from '../records/index.ts'
import {
  assertItemEnvelope,
  createItemKeyEnvelope,
  type PrivateSharingIdentity,
  publicSharingIdentityFromPrivate,
} from '../sharing/index.ts'
import { itemMetadata } from '../sharing/metadata.ts'
import { verifyEnvelope } from '../sharing/signature.ts'
import { isActive } from './generations.ts'
import { RotationRefusal } from './recipients.ts'

export interface NewItemKey {
  ownerPrivateIdentity: PrivateSharingIdentity
  /** The sharing identity of everybody who keeps access, by user id. */
  identities: ReadonlyMap<string, SharingIdentity>
  /** The users who lose access with the new key. */
  leavingUserIds?: readonly string[]
  now: string
}

/**
 * Returns an item's active shares, and throws when the owner hasn't signed one of them. Otherwise a dishonest server
 * could name another person whose key the owner has confirmed, and that person would get the item's next key.
 */
export async function listActiveShares(
  api: Pick<OrvaneTavraApi, 'listItemShares'>,
  owner: PrivateSharingIdentity,
  itemId: string,
): Promise<ItemShare[]> {
  const shares = (await api.listItemShares(itemId)).filter(isActive)
  for (const share of shares) {
    if (await isSigned(share, owner, itemId)) continue
    const reason = `you never shared this item with ${share.recipientUserId}, whom the server names`
    throw new RotationRefusal('RECIPIENT_KEY_UNVERIFIED', null, reason)
  }
  return shares
}

/** Whether the owner has shared an item with anybody. People whom only the server names don't count. */
export async function hasRecipients(
  shares: readonly ItemShare[],
  owner: PrivateSharingIdentity,
  itemId: string,
): Promise<boolean> {
  const signed = shares.map((share) => isActive(share) && isSigned(share, owner, itemId))
  return (await Promise.all(signed)).includes(true)
}

async function isSigned({ recipientUserId, envelope }: ItemShare, owner: PrivateSharingIdentity, itemId: string) {
  try {
    assertItemEnvelope(envelope!)
    await verifyEnvelope(publicSharingIdentityFromPrivate(owner), itemMetadata(envelope!), envelope!)
    return envelope!.itemId === itemId && envelope!.recipientUserId === recipientUserId
  } catch {
    return false
  }
}

/** Returns a share's next revision: with the new Item Key sealed to the recipient, or ended if they lose access. */
export async function renewItemShare(
  share: ItemShare,
  generation: number,
  itemKey: Bytes,
  { ownerPrivateIdentity, identities, leavingUserIds, now }: NewItemKey,
): Promise<ItemShare> {
  const { itemId, vaultId, recipientUserId } = share
  if (leavingUserIds?.includes(recipientUserId)) return endItemShare(share, generation, now)
  const envelope = await createItemKeyEnvelope({
    ownerPrivateIdentity,
    recipientPublicIdentity: identities.get(recipientUserId)!,
    itemId,
    vaultId,
    generation,
    itemKey,
  })
  return { ...share, revision: share.revision + 1, generation, envelope, updatedAt: now }
}

export function endItemShare(share: ItemShare, generation: number, now: string): ItemShare {
  return { ...share, revision: share.revision + 1, generation, status: 'revoked', envelope: null, updatedAt: now }
}
