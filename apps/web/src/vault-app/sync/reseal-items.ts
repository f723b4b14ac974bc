import type { DecryptedItem, VaultSession } from '@orvane-tavra/web-core'
import type { App } from '../app.ts'

/**
 * Seals items again that a device of this person saved under a key that somebody else may still have. Without a
 * connection such items stay as they are, and so do items that are shared: see `resealOldItems`.
 */
export async function resealItems(
  { api }: App,
  session: VaultSession,
  items: DecryptedItem[],
): Promise<DecryptedItem[]> {
  if (!items.some(({ record }) => session.isUnderOldKey(record))) return items
  const workflow = await import('@orvane-tavra/web-core/sharing-workflow').catch(() => null)
  const stored = await workflow?.resealOldItems({ api, session, items })
  return stored?.some((item, index) => item !== items[index]) ? stored : items
}
