/** Where the person is in the open vault. */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { PIECE_MISSING } from '../../lib/missing-piece.ts'
import { ALL_ITEMS, isPanel, type ListFilter, type NewItemType, PANELS } from '../../lib/places.ts'
import { type App, update, updateOpen } from '../app.ts'
import { isBeingSaved, tellStillSaving } from '../items/saves-under-way.ts'
import type { AppState, OpenVault } from '../state.ts'
import { showToast } from '../toast.ts'
import { personalVault } from '../vaults/personal-vault.ts'

/** Every way to another place leads through here, so that nobody loses anything unsaved without being asked. */
export function goTo(app: App, place: Partial<OpenVault>): void {
  const { open } = app.state.get()
  const isElsewhere = Object.entries(place).some(([key, value]) => open[key as keyof OpenVault] !== value)
  updateOpen(app, open.isUnsaved && isElsewhere ? { leavingFor: place } : place)
}

/**
 * Discards what the person has not saved, and goes where they wanted to go. Why it couldn't be saved goes too: beside the
 * next thing that they do, it would read as if that had failed.
 */
export function leaveUnsaved(app: App): void {
  update(app, { error: '' })
  updateOpen(app, { ...app.state.get().open.leavingFor, leavingFor: null, isUnsaved: false })
}

/** Also drops the question whether to leave: once everything is saved or discarded, there is nothing to ask. */
export function setUnsaved(app: App, isUnsaved: boolean): void {
  updateOpen(app, { isUnsaved, leavingFor: null })
}

/** Opens a panel, or an item by its id. */
export function openPanel(app: App, panel: string, type: NewItemType = 'login'): void {
  const { open } = app.state.get()
  // A person who is already writing a new item of this type goes on with it.
  const isThere = open.panel === panel && open.newItem.type === type
  const newItem = panel === PANELS.newItem && !isThere ? { id: crypto.randomUUID(), type } : open.newItem
  goTo(app, { panel, editing: null, newItem })
}

/** Closes the open panel, or the open item with its editor. */
export function closePanel(app: App): void {
  goTo(app, { panel: null, editing: null })
}

/** Closes the editor of an item, and shows the item. */
export function closeEditor(app: App): void {
  goTo(app, { editing: null })
}

/** Returns an item as it is on screen, if it is still there. */
export function shownItem({ state }: App, itemId: string): DecryptedItem | undefined {
  return state.get().open.items.find(({ record }) => record.id === itemId)
}

/** Returns how many places lie over the list: none, a panel or an item, or an item and its editor. */
export function placesOverList({ place, open }: AppState): 0 | 1 | 2 {
  if (place.view !== 'unlocked') return 0
  if (open.editing) return 2
  // Another device may have deleted the item that was open. Then only the list is there.
  return isPanel(open.panel) || open.items.some(({ record }) => record.id === open.panel) ? 1 : 0
}

/**
 * Remembers where the person is when a save, a merge or a deletion begins, and returns the function that opens a panel
 * once that has ended. The function does nothing if the person has gone elsewhere meanwhile: they may be writing there.
 * If they are being asked whether to leave, it takes them where they wanted to go, since nothing can be lost any more.
 */
export function fromHere(app: App): (panel: string | null) => void {
  const here = app.state.get().open
  return (panel) => {
    const now = app.state.get().open
    // Each opening of an editor makes a new `editing`, so the same item, opened again, counts as another place.
    const isSameEditor = now.editing === here.editing && now.newItem.id === here.newItem.id
    const isHere = now.panel === here.panel && isSameEditor
    if (isHere) updateOpen(app, { panel, editing: null, ...now.leavingFor, leavingFor: null })
  }
}

export function setListFilter(app: App, filter: ListFilter): void {
  goTo(app, { filter, panel: null, editing: null })
}

/** A search closes an open panel, so that the person sees the list. Only a new item and what is unsaved stay open. */
export function search(app: App, query: string): void {
  const { panel, isUnsaved } = app.state.get().open
  const staysOpen = !isPanel(panel) || panel === PANELS.newItem || isUnsaved
  updateOpen(app, { query, panel: staysOpen ? panel : null })
}

export function editItem(app: App, item: DecryptedItem, { isRotating = false, isForCode = false } = {}): void {
  if (isBeingSaved(app, item)) tellStillSaving(app, item)
  else goTo(app, { panel: item.record.id, editing: { id: crypto.randomUUID(), item, isRotating, isForCode } })
}

/** Opens a login in the editor, at the setup of its one-time code. */
export function openTotpSetup(app: App, itemId: string): void {
  const item = shownItem(app, itemId)
  setListFilter(app, ALL_ITEMS)
  if (item) editItem(app, item, { isForCode: true })
}

/** Opens the share dialog, for the person's own vault unless another is named. */
export function shareVault(app: App, vault = personalVault(app)): void {
  // The identity comes some time after the unlock. The dialog doesn't wait for it: it would open unexpectedly.
  const { open, error } = app.state.get()
  const isMissing = error === PIECE_MISSING
  if (!open.sharingIdentity) showToast(app, isMissing ? error : "Sharing isn't ready yet. Try again in a moment.")
  else if (vault) updateOpen(app, { shareTarget: { type: 'vault', vault } })
}
