/**
 * Links into the vault: `?import`, `?new=card` and `?item=` with an item's id.
 *
 * The address keeps its link through sign-in and unlock. The link is followed when the vault first opens and taken out
 * of the address, so that neither a reload nor another unlock follows it again.
 */
import { type DecryptedItem, isItemType } from '@orvane-tavra/web-core'
import { type NewItemType, PANELS } from './places.ts'

type DeepLink = { kind: 'import' } | { kind: 'new'; type: NewItemType } | { kind: 'item'; id: string }

const PARAMETERS = ['import', 'new', 'item']

/** The first parameter that is there decides, even when its value leads nowhere. */
export function readDeepLink(query: string): DeepLink | null {
  const parameters = new URLSearchParams(query)
  const type = parameters.get('new')
  const id = parameters.get('item')
  if (parameters.has('import')) return { kind: 'import' }
  if (type !== null) return isItemType(type) || type === 'one_time_code' ? { kind: 'new', type } : null
  return id?.trim() ? { kind: 'item', id } : null
}

interface OpenedPage {
  /** The vault is open. */
  ready: boolean
  items: readonly DecryptedItem[]
  location: Pick<Location, 'href'>
  history: Pick<History, 'state' | 'replaceState'>
  openItem: (panelOrItemId: string, type?: NewItemType) => void
}

/** Called once for the life of the page. Returns what to call whenever the view or the items have changed. */
export function deepLinkQuery(): (page: OpenedPage) => void {
  let isDone = false

  return ({ ready, items, location, history, openItem }) => {
    if (!ready || isDone) return
    isDone = true

    const address = new URL(location.href)
    const link = readDeepLink(address.search)
    if (PARAMETERS.some((name) => address.searchParams.has(name))) {
      for (const name of PARAMETERS) address.searchParams.delete(name)
      history.replaceState(history.state, '', address)
    }

    if (link?.kind === 'import') openItem(PANELS.import)
    if (link?.kind === 'new') openItem(PANELS.newItem, link.type)
    if (link?.kind === 'item' && items.some(({ record }) => record.id === link.id)) openItem(link.id)
  }
}
