/*
 * This collects the open items that an agent has touched, flags them for rotation and then
 * refreshes the vault. Each item first passes through `recordToEdit`, so that flagging starts from
 * its current stored record.
 */
import { type DecryptedItem, type FlagResult, flagItemsForRotation, type TouchedItem } from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { refreshAfterWrite } from '../refresh/refresh-after-write.ts'
import { stepsOf } from '../steps.ts'
import { recordToEdit } from './store-item.ts'

/** Marks the items whose secret an agent had, so that the person replaces the secret. */
export async function flagItemsTouchedByAgents(app: App, touched: readonly TouchedItem[]): Promise<FlagResult> {
  const session = heldSession(app)
  const step = stepsOf(app)
  const touchedIds = new Set(touched.map(({ itemId }) => itemId))
  const items: DecryptedItem[] = []
  for (const item of app.state.get().open.items) {
    if (touchedIds.has(item.record.id)) items.push({ ...item, record: await recordToEdit(app, step, item) })
  }
  try {
    // The `await` matters: without it the refresh in `finally` would start before the flagging has
    // ended.
    return await step(flagItemsForRotation({ api: app.api, session, items, touched }))
  } finally {
    // This runs after a failure too.
    await refreshAfterWrite(app, step)
  }
}
