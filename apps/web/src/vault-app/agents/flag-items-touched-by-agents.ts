/*
 * Picks the touched items out of the open vault by id, hands them to flagItemsForRotation with the
 * held session, and refreshes the vault afterwards whether that succeeded or threw.
 */
import { type FlagResult, flagItemsForRotation, type TouchedItem } from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { stepsOf } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'

/** Marks the items whose secret an agent had, so that the person replaces the secret. */
export async function flagItemsTouchedByAgents(app: App, touched: readonly TouchedItem[]): Promise<FlagResult> {
  const session = heldSession(app)
  const step = stepsOf(app)
  const touchedIds = new Set(touched.map(({ itemId }) => itemId))
  const items = app.state.get().open.items.filter(({ record }) => touchedIds.has(record.id))
  try {
    // Without this await, the finally block would start the refresh before the flagging has
    // settled.
    return await step(flagItemsForRotation({ api: app.api, session, items, touched }))
  } finally {
    await refreshAfterWrite(app, step)
  }
}
