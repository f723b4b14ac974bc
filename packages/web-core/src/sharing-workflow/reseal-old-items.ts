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
 * Seals again what another device of the owner saved under a Vault Key that a revocation had replaced by then. Until
 * that is done, no member of the vault can read it, and whoever was shut out still has the key to it.
 *
 * Run right after every refresh, on the items that it decrypted. Answers them as they are stored now. What can't be sealed
 * again stays as it is until the next refresh: nobody may lose sight of their items for that. Try it again before such an
 * item is edited, since an edit gives it a new key that the people it is shared with don't get.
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
      // Without a connection, or the password that the person didn't want to give, the others would fail alike.
      if (!concernsOneItem(error)) break
    }
  }
  return stored
}

/** Another device was faster, or a recipient's key has to be confirmed first. */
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
