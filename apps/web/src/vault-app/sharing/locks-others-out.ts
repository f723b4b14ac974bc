import type { LiveItemRecord } from '@orvane-tavra/web-core/records'
import type { App } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { distrustReplacedKey } from '../sync/item-keys.ts'

/**
 * Whether a save or a share of an item takes it from other people. An item whose key somebody who lost access may have
 * gets a new one then. Of the people who have the item by itself, only `newRecipientId` gets that key.
 */
export async function locksOthersOut(app: App, record: LiveItemRecord, newRecipientId = ''): Promise<boolean> {
  const session = heldSession(app)
  // Another tab may have taken the item back since this one has read it. A share reads the newest record itself.
  if (!newRecipientId) await distrustReplacedKey(session, record)
  if (!session.needsNewItemKey(record)) return false
  const shares = await app.api.listItemShares(record.id)
  return shares.some(({ status, recipientUserId }) => status === 'active' && recipientUserId !== newRecipientId)
}
