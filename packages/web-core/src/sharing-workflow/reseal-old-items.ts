import { ApiRequestError, type OrvaneTavraApi } from '../api/index.ts'
import { isRevisionConflict } from '../sync-conflicts/revision-conflict.ts'
import type { DecryptedItem, VaultSession } from '../vault/index.ts'
import { isActive } from './generations.ts'

interface Resealing {
  api: OrvaneTavraApi
  session: VaultSession
}

/**
 * Seals items again that another device of the owner saved under an old Vault Key, after a revocation had replaced that
 * key. Until then no member of the vault can read such an item, but the person who lost access still has the key to it.
 *
 * An item that is shared by itself stays as it is. Its recipients would need the new key, and only the server says who
 * they are: it could name somebody who was shut out. Such an item gets its new key when the owner edits it or shares it
 * again. A server that hides the recipients only takes the item from them.
 *
 * The caller runs this right after every refresh, on the decrypted items, and gets them back as they are stored now. An
 * item that can't be sealed again stays as it is until the next refresh, so that the person can still see it.
 */
export async function resealOldItems({
  items,
  ...resealing
}: Resealing & { items: readonly DecryptedItem[] }): Promise<DecryptedItem[]> {
  const { session } = resealing
  const stored = [...items]
  for (const [index, item] of items.entries()) {
    if (!session.isUnderOldKey(item.record)) continue
    try {
      stored[index] = await resealUnlessShared(resealing, item)
    } catch (error) {
      session.assertUnlocked()
      // Without a connection all other items would fail too.
      if (!isOvertaken(error)) break
    }
  }
  return stored
}

/** Whether another device was faster, so that only this item fails. */
function isOvertaken(error: unknown): boolean {
  return isRevisionConflict(error) || (error instanceof ApiRequestError && error.status === 403)
}

async function resealUnlessShared({ api, session }: Resealing, item: DecryptedItem): Promise<DecryptedItem> {
  const { record, payload } = item
  const shares = await api.listItemShares(record.id)
  if (shares.some(isActive)) return item
  const resealed = await session.updateItem(record, payload)
  // If another device has shared the item since, the server refuses a rotation without shares.
  await api.commitItemShareRotation(record.id, { item: resealed, shares: [] })
  return { record: resealed, payload }
}
