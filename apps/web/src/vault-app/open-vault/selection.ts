/** Where the person is in the open vault. */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { ALL_ITEMS, isPanel, type ListFilter, type NewItemType, PANELS } from '../../lib/places.ts'
import { type App, updateOpen } from '../app.ts'
import { personalVault } from '../personal-vault.ts'
import { showToast } from '../toast.ts'

/** Opens a panel, or an item by its id. */
export function openPanel(app: App, panel: string, type: NewItemType = 'login'): void {
  updateOpen(app, { panel, editing: null, ...(panel === PANELS.newItem && { newItemType: type }) })
}

export function closePanel(app: App): void {
  updateOpen(app, { panel: null, editing: null })
}

/**
 * Goes on once something that was started here has ended, unless the person has gone elsewhere meanwhile. They may be
 * writing there.
 */
export function fromHere(app: App): (panel: string | null) => void {
  const here = app.state.get().open
  return (panel) => {
    const now = app.state.get().open
    if (now.panel === here.panel && now.editing === here.editing) updateOpen(app, { panel, editing: null })
  }
}

export function setListFilter(app: App, filter: ListFilter): void {
  updateOpen(app, { filter, panel: null, editing: null })
}

/** Whoever searches wants to see the list. Only a half-written item stays in front of it. */
export function search(app: App, query: string): void {
  const { panel } = app.state.get().open
  updateOpen(app, { query, panel: isPanel(panel) && panel !== PANELS.newItem ? null : panel })
}

export function editItem(app: App, item: DecryptedItem, { isRotating = false } = {}): void {
  updateOpen(app, { panel: item.record.id, editing: { item, isRotating } })
}

/** Opens a login in the editor, which begins with the one-time code where there is none. */
export function openTotpSetup(app: App, itemId: string): void {
  const item = app.state.get().open.items.find(({ record }) => record.id === itemId)
  setListFilter(app, ALL_ITEMS)
  if (item) editItem(app, item)
}

/** Opens the share dialog, for the person's own vault unless another is named. */
export function shareVault(app: App, vault = personalVault(app.state.get().remote)): void {
  // It comes some time after the unlock, and the dialog must not open by itself when the person is elsewhere.
  if (!app.state.get().open.sharingIdentity) showToast(app, "Sharing isn't ready yet. Try again in a moment.")
  else if (vault) updateOpen(app, { shareTarget: { type: 'vault', vault } })
}
