/** Where the person is in the open vault. */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { ALL_ITEMS, isPanel, type ListFilter, type NewItemType, PANELS } from '../lib/places.ts'
import { type App, update, updateOpen } from './app.ts'
import { personalVault } from './personal-vault.ts'
import type { OpenVault } from './state.ts'
import { showToast } from './toast.ts'
import { isBeingSaved, STILL_SAVING } from './what-a-save-replaces.ts'

/** Every way to another place leads through here, so that nobody loses a half-written item without being asked. */
function goTo(app: App, place: Partial<OpenVault>): void {
  const { open } = app.state.get()
  const isElsewhere = Object.entries(place).some(([key, value]) => open[key as keyof OpenVault] !== value)
  updateOpen(app, open.isUnsaved && isElsewhere ? { leavingFor: place } : place)
}

/** Goes where the person wanted to go, and leaves behind what they have not saved. */
export function leaveUnsaved(app: App): void {
  updateOpen(app, { ...app.state.get().open.leavingFor, leavingFor: null, isUnsaved: false })
}

/** Once everything is saved or given up, there is nothing left to ask. */
export function setUnsaved(app: App, isUnsaved: boolean): void {
  updateOpen(app, { isUnsaved, leavingFor: null })
}

/** Opens a panel, or an item by its id. */
export function openPanel(app: App, panel: string, type: NewItemType = 'login'): void {
  const { open } = app.state.get()
  // Whoever is writing a new item of this type goes on with it.
  const isThere = open.panel === panel && open.newItem.type === type
  const newItem = panel === PANELS.newItem && !isThere ? { id: crypto.randomUUID(), type } : open.newItem
  goTo(app, { panel, editing: null, newItem })
}

/** For what is closed by its own button. */
export function closePanel(app: App): void {
  updateOpen(app, { panel: null, editing: null })
}

/**
 * Goes on once something that was started here has ended, unless the person has gone elsewhere meanwhile. They may be
 * writing there. Whoever was asked on their way gets there: nothing can be lost any more.
 */
export function fromHere(app: App): (panel: string | null) => void {
  const here = app.state.get().open
  return (panel) => {
    const now = app.state.get().open
    // Each opening of an editor makes its own `editing`: the same item, opened again, is another place.
    const isSameEditor = now.editing === here.editing && now.newItem.id === here.newItem.id
    const isHere = now.panel === here.panel && isSameEditor
    if (isHere) updateOpen(app, { panel, editing: null, ...now.leavingFor, leavingFor: null })
  }
}

export function setListFilter(app: App, filter: ListFilter): void {
  goTo(app, { filter, panel: null, editing: null })
}

/** Whoever searches wants to see the list. Only a half-written item stays in front of it. */
export function search(app: App, query: string): void {
  const { panel } = app.state.get().open
  updateOpen(app, { query, panel: isPanel(panel) && panel !== PANELS.newItem ? null : panel })
}

export function editItem(app: App, item: DecryptedItem, { isRotating = false, isForCode = false } = {}): void {
  if (isBeingSaved(app, item)) update(app, { error: STILL_SAVING })
  else goTo(app, { panel: item.record.id, editing: { item, isRotating, isForCode } })
}

/** Opens a login in the editor, at its one-time code where there is none yet. */
export function openTotpSetup(app: App, itemId: string): void {
  const item = app.state.get().open.items.find(({ record }) => record.id === itemId)
  setListFilter(app, ALL_ITEMS)
  if (item) editItem(app, item, { isForCode: true })
}

/** Opens the share dialog, for the person's own vault unless another is named. */
export function shareVault(app: App, vault = personalVault(app.state.get().remote)): void {
  // It comes some time after the unlock, and the dialog must not open by itself when the person is elsewhere.
  if (!app.state.get().open.sharingIdentity) showToast(app, "Sharing isn't ready yet. Try again in a moment.")
  else if (vault) updateOpen(app, { shareTarget: { type: 'vault', vault } })
}
