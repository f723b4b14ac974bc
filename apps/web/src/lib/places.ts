/** Where a person can be in the open vault: a panel, an item, or the list under a filter. */
import type { ItemType } from '@orvane-tavra/web-core'

/** The panels by name. Any other id that is open is an item's. */
export const PANELS = {
  health: '__security__',
  /** Display settings alone. */
  settings: '__settings__',
  /** All settings. */
  account: '__account__',
  shared: '__shared__',
  agents: '__agents__',
  vaults: '__vaults__',
  import: '__import__',
  newItem: '__new__',
} as const

export type PanelId = (typeof PANELS)[keyof typeof PANELS]

const panelIds: readonly string[] = Object.values(PANELS)

export const isPanel = (id: string | null): id is PanelId => id !== null && panelIds.includes(id)

/** What the item list is narrowed to; at most one of these is set. */
export interface ListFilter {
  type: ItemType | null
  collection: string | null
  codes?: boolean
  trash?: boolean
}

export const ALL_ITEMS: ListFilter = { type: null, collection: null }

/** A one-time code is no type of its own: it is a login that begins with its code. */
export type NewItemType = ItemType | 'one_time_code'
