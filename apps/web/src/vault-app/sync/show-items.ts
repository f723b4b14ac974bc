import type { DecryptedItem, SyncState } from '@orvane-tavra/web-core'
import { isPanel } from '../../lib/places.ts'
import { type App, update } from '../app.ts'
import type { OpenedItems } from './open-items.ts'

/** What this device has written, by the items' ids; null for a deleted item. */
export type Writes = Map<string, DecryptedItem | null>

/** Shows what a refresh has read, with what this device has written since. Returns the items that are now on screen. */
export function showItems(app: App, remote: SyncState, opened: OpenedItems, written: Writes): DecryptedItem[] {
  const { items, deletedItemIds, unreadableCount } = opened
  const shown = written.size > 0 ? withWrites(items, written) : items
  const records = new Map(remote.items)
  for (const id of written.keys()) records.delete(id)
  for (const { record } of shown) records.set(record.id, record)

  const { open } = app.state.get()
  const { panel, editing } = open
  const isThere = isPanel(panel) || shown.some(({ record }) => record.id === panel)
  // An editor stays, whatever became of its item: what was typed into it isn't saved yet.
  const isEdited = editing?.item.record.id === panel
  update(app, {
    remote: { ...remote, items: records },
    open: { ...open, items: shown, deletedItemIds, unreadableCount, panel: isThere || isEdited ? panel : null },
  })
  return shown
}

function withWrites(items: DecryptedItem[], written: Writes): DecryptedItem[] {
  const byId = new Map(items.map((item) => [item.record.id, item]))
  for (const [id, item] of written) {
    if (item) byId.set(id, item)
    else byId.delete(id)
  }
  return [...byId.values()]
}
