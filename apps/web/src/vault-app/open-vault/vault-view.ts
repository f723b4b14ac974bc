/** Works out what is on screen from the state of the open vault. Fast enough to run after every key press. */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { isPanel } from '../../lib/places.ts'
import { deriveItemList, type ItemListView } from '../../screens/items/list/derive-item-list.ts'
import type { ConflictPair, OpenVault } from '../state.ts'
import { conflictPairs } from './conflict-pairs.ts'

export interface VaultView extends ItemListView {
  /** The item beside the list. */
  activeItem: DecryptedItem | null
  /** The person has opened it. Otherwise it is only the first of the list, which a narrow screen doesn't show. */
  isOpened: boolean
  /** The editor of an item is open. The item may be gone from the list by now. */
  isEdited: boolean
  conflict: ConflictPair | null
}

export function vaultView({ items, filter, query, panel, editing }: OpenVault): VaultView {
  const list = deriveItemList(items, filter, query)
  const isEdited = editing !== null && editing.item.record.id === panel
  const opened = list.userItems.find(({ record }) => record.id === panel)
  const first = isPanel(panel) || query ? undefined : list.visible[0]
  const activeItem = opened ?? first ?? null
  const conflict = activeItem && conflictPairs(list.userItems).get(activeItem.record.id)
  return { ...list, activeItem, isOpened: isEdited || opened !== undefined, isEdited, conflict: conflict ?? null }
}

/** Returns how many items each row of the dock stands for, by the row's label. */
export function dockCounts({ listedItems, typeCounts, totpItems }: ItemListView) {
  return {
    'All items': listedItems.length,
    Logins: typeCounts.login,
    'Secure notes': typeCounts.secure_note,
    'Credit cards': typeCounts.card,
    Identities: typeCounts.identity,
    'API secrets': typeCounts.api_secret,
    'One-time codes': totpItems.length,
    // Items are deleted for good.
    Trash: 0,
  }
}
