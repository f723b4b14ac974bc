import type { DecryptedItem, VaultSession } from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { sealedAgain } from '../what-a-save-replaces.ts'
import { recipientPinsIn } from './find-recipient-pins.ts'

/**
 * Seals items again that a device of this person saved under a key that somebody else may still have. The sharing
 * identity comes some time after the unlock; until then, and without a connection, such items stay as they are.
 */
export async function resealItems(
  { api, state }: App,
  session: VaultSession,
  items: DecryptedItem[],
): Promise<DecryptedItem[]> {
  const { sharingIdentity } = state.get().open
  if (!sharingIdentity || !items.some(({ record }) => session.isUnderOldKey(record))) return items

  const workflow = await import('@orvane-tavra/web-core/sharing-workflow').catch(() => null)
  if (!workflow) return items
  const recipientPins = recipientPinsIn(items).payload
  const resealing = { api, session, ownerPrivateIdentity: sharingIdentity, recipientPins, items }
  const stored = await workflow.resealOldItems(resealing)
  return items.map((item, index) => sealedAgain(item, stored[index]!.record))
}
