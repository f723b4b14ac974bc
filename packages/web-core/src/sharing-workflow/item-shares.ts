import type { OrvaneTavraApi } from '../api/index.ts'
import type { Bytes } from '../encoding.ts'
import type { ItemShare, LiveItemRecord, SharingIdentity } from '../records/index.ts'
import {
  assertItemEnvelope,
  createItemKeyEnvelope,
  type PrivateSharingIdentity,
  publicSharingIdentityFromPrivate,
} from '../sharing/index.ts'
import { itemMetadata } from '../sharing/metadata.ts'
import { verifyEnvelope } from '../sharing/signature.ts'
import type { VaultSession } from '../vault/index.ts'
import { highestGeneration, isActive } from './generations.ts'
import { RotationRefusal } from './recipients.ts'

export interface NewItemKey {
  ownerPrivateIdentity: PrivateSharingIdentity
  /** Of everybody who keeps the item. */
  identities: ReadonlyMap<string, SharingIdentity>
  /** Who loses it, if anybody does. */
  leavingUserIds?: readonly string[]
  now: string
}

/**
 * Who an item is shared with, as the owner signed it. Whoever runs the server could name anybody else whose key is
 * confirmed, and they would be given the item's next key.
 */
export async function listActiveShares(
  api: Pick<OrvaneTavraApi, 'listItemShares'>,
  owner: PrivateSharingIdentity,
  itemId: string,
): Promise<ItemShare[]> {
  const shares = (await api.listItemShares(itemId)).filter(isActive)
  for (const share of shares) {
    const { recipientUserId } = share
    if (share.itemId === itemId && (await isSigned(share, owner))) continue
    const reason = `you never shared this item with ${recipientUserId}, whom the server names`
    throw new RotationRefusal('RECIPIENT_KEY_UNVERIFIED', null, reason)
  }
  return shares
}

async function isSigned({ itemId, recipientUserId, envelope }: ItemShare, owner: PrivateSharingIdentity) {
  try {
    assertItemEnvelope(envelope!)
    await verifyEnvelope(publicSharingIdentityFromPrivate(owner), itemMetadata(envelope!), envelope!)
    return envelope!.itemId === itemId && envelope!.recipientUserId === recipientUserId
  } catch {
    return false
  }
}

/** Moves a share to a new Item Key, which is sealed to the recipient unless they are the one who leaves. */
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

/** Stores an item that has a new Item Key, together with all of its active shares. */
export async function commitNewItemKey(
  { api, session }: { api: Pick<OrvaneTavraApi, 'commitItemShareRotation'>; session: VaultSession },
  item: LiveItemRecord,
  activeShares: readonly ItemShare[],
  newKey: NewItemKey,
) {
  const generation = highestGeneration(activeShares) + 1
  const shares: ItemShare[] = []
  // The session may have to ask for the password to lend the key, so it is borrowed only for somebody.
  if (activeShares.length > 0) {
    await session.withItemKey(item, async (itemKey) => {
      for (const share of activeShares) shares.push(await renewItemShare(share, generation, itemKey, newKey))
    })
  }
  session.assertUnlocked()
  return api.commitItemShareRotation(item.id, { item, shares })
}
