import type { OrvaneTavraApi } from '../api/index.ts'
import type { RecipientPins } from '../recipient-pins.ts'
import type { LiveItemRecord } from '../records/index.ts'
import type { PrivateSharingIdentity } from '../sharing/index.ts'
import type { VaultSession } from '../vault/index.ts'
import { isActive } from './generations.ts'
import { commitNewItemKey } from './item-shares.ts'
import { verifiedRotationIdentities } from './recipients.ts'

/** Takes an item back from one recipient. It gets a new key, which the others receive. */
export async function revokeItemRecipient({
  api,
  session,
  ownerPrivateIdentity,
  itemRecord,
  recipientUserId,
  recipientPins,
}: {
  api: OrvaneTavraApi
  session: VaultSession
  ownerPrivateIdentity: PrivateSharingIdentity
  itemRecord: LiveItemRecord
  recipientUserId: string
  recipientPins: RecipientPins | null
}) {
  const now = new Date().toISOString()
  const shares = (await api.listItemShares(itemRecord.id)).filter(isActive)
  const recipients = shares.map((share) => share.recipientUserId)
  if (!recipients.includes(recipientUserId)) throw new Error('recipient is not an active item share')

  const userIds = recipients.filter((userId) => userId !== recipientUserId)
  const identities = await verifiedRotationIdentities({ api, session, ownerPrivateIdentity, recipientPins, userIds })
  const item = await session.rotateItemKey(itemRecord)
  const newKey = { ownerPrivateIdentity, identities, leavingUserIds: [recipientUserId], now }
  return commitNewItemKey({ api, session }, item, shares, newKey)
}
