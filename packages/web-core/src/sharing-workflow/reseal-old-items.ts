import { ApiRequestError, type OrvaneTavraApi } from '../api/index.ts'
import type { RecipientPins } from '../recipient-pins.ts'
import type { PrivateSharingIdentity } from '../sharing/index.ts'
import { isRevisionConflict } from '../sync-conflicts/revision-conflict.ts'
import type { DecryptedItem, VaultSession } from '../vault/index.ts'
import { commitNewItemKey, listActiveShares } from './item-shares.ts'
import { RotationRefusal, verifiedRotationIdentities } from './recipients.ts'

interface Resealing {
  api: OrvaneTavraApi
  session: VaultSession
  ownerPrivateIdentity: PrivateSharingIdentity
  recipientPins: RecipientPins | null
}

/**
 * Seals items again that another device of the owner saved under an old Vault Key, after a revocation had replaced that
 * key. Until then no member of the vault can read such an item, but the person who lost access still has the key to it.
 *
 * The caller runs this right after every refresh, on the decrypted items, and gets them back as they are stored now. An
 * item that can't be sealed again stays as it is until the next refresh, so that the person can still see it. The
 * caller tries again before such an item is edited: an edit gives it a new key, which the people it is shared with
 * don't get.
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
      stored[index] = await reseal(resealing, item)
    } catch (error) {
      session.assertUnlocked()
      // Without a connection, or a password that the person didn't want to give, all other items would fail too.
      if (!concernsOneItem(error)) break
    }
  }
  return stored
}

/** Whether only this item fails: another device was faster, or a recipient's key must be confirmed first. */
function concernsOneItem(error: unknown): boolean {
  const isOvertaken = isRevisionConflict(error) || (error instanceof ApiRequestError && error.status === 403)
  return isOvertaken || error instanceof RotationRefusal
}

async function reseal(
  { api, session, ownerPrivateIdentity, recipientPins }: Resealing,
  { record, payload }: DecryptedItem,
): Promise<DecryptedItem> {
  const now = new Date().toISOString()
  const shares = await listActiveShares(api, ownerPrivateIdentity, record.id)
  const userIds = shares.map(({ recipientUserId }) => recipientUserId)
  const identities =
    userIds.length > 0
      ? await verifiedRotationIdentities({ api, session, ownerPrivateIdentity, recipientPins, userIds })
      : new Map()
  const item = await session.updateItem(record, payload)
  await commitNewItemKey({ api, session }, item, shares, { ownerPrivateIdentity, identities, now })
  return { record: item, payload }
}
