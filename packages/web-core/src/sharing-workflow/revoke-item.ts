import type { OrvaneTavraApi } from '../api/index.ts'
import type { ItemShare, LiveItemRecord } from '../records/index.ts'
import type { PrivateSharingIdentity } from '../sharing/index.ts'
import type { RecipientPins } from '../sharing/recipient-pins.ts'
import type { VaultSession } from '../vault/index.ts'
import { highestGeneration } from './generations.ts'
import { listActiveShares, renewItemShare } from './item-shares.ts'
import { assertAllSeen, verifiedRotationIdentities } from './recipients.ts'

/** Takes an item back from one recipient. The item gets a new key, which the other recipients receive. */
export async function revokeItemRecipient({
  api,
  session,
  ownerPrivateIdentity,
  itemRecord,
  recipientUserId,
  alsoRevokeUserIds = [],
  seenUserIds,
  recipientPins,
}: {
  api: OrvaneTavraApi
  session: VaultSession
  ownerPrivateIdentity: PrivateSharingIdentity
  itemRecord: LiveItemRecord
  recipientUserId: string
  /** Others who lose access in the same step, for the reason given in `VaultRevocation`. */
  alsoRevokeUserIds?: readonly string[]
  /** The recipients whom the owner was shown. When the server names anybody else, nothing is revoked. */
  seenUserIds?: readonly string[]
  recipientPins: RecipientPins | null
}) {
  const now = new Date().toISOString()
  const shares = await listActiveShares(api, ownerPrivateIdentity, itemRecord.id)
  const recipients = shares.map((share) => share.recipientUserId)
  if (!recipients.includes(recipientUserId)) throw new Error('recipient is not an active item share')

  assertAllSeen(recipients, seenUserIds)

  const leavingUserIds = [recipientUserId, ...alsoRevokeUserIds]
  const userIds = recipients.filter((userId) => !leavingUserIds.includes(userId))
  const identities = await verifiedRotationIdentities({ api, session, ownerPrivateIdentity, recipientPins, userIds })
  const item = await session.rotateItemKey(itemRecord)
  const newKey = { ownerPrivateIdentity, identities, leavingUserIds, now }
  const generation = highestGeneration(shares) + 1
  const renewed: ItemShare[] = []
  await session.withItemKey(item, async (itemKey) => {
    for (const share of shares) renewed.push(await renewItemShare(share, generation, itemKey, newKey))
  })
  session.assertUnlocked()
  return api.commitItemShareRotation(item.id, { item, shares: renewed })
}
