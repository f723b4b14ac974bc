import type { OrvaneTavraApi } from '../api/index.ts'
import type { Bytes } from '../encoding.ts'
import type { ItemShare, LiveItemRecord, SharingIdentity } from '../records/index.ts'
import { createItemKeyEnvelope, type PrivateSharingIdentity } from '../sharing/index.ts'
import type { VaultSession } from '../vault/index.ts'
import { highestGeneration } from './generations.ts'

export interface NewItemKey {
  ownerPrivateIdentity: PrivateSharingIdentity
  /** Of everybody who keeps the item. */
  identities: ReadonlyMap<string, SharingIdentity>
  /** Who loses it, if anybody does. */
  leavingUserIds?: readonly string[]
  now: string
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
