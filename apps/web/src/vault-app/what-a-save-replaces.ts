/**
 * What a save replaces, and what is known of a save until it has succeeded.
 *
 * An edit is known by the item's id and the revision of the payload that the person began with, and a new item by its
 * draft's id. It makes no difference whether a caller has the item itself or an equal copy.
 *
 * - **Another device.** A save replaces what the person began with, and nothing else. When another device has written
 *   since, the server refuses the save, and the edit becomes a conflict copy beside the item.
 * - **Sealed again.** A refresh of this device may seal an item again: a new revision with the same payload. `sealedAgain`
 *   notes on the item which revision the payload is from, so an edit that was begun before replaces the new record. Only
 *   this device's refreshes leave that note. Every other new revision counts as another device's write.
 * - **No answer.** Then nobody knows whether the server has taken the save. So what was sent is kept until a try succeeds,
 *   and the next try first reads the vault anew. If it finds a payload that was sent, it replaces that one: there would be
 *   a second item otherwise, or a conflict with this device's own write. An earlier try of an edit may still be on its way
 *   then. If it arrives just before the next one, they do conflict, and both texts are kept.
 * - **Twice.** While an edit is being saved, the same payload can't be edited or saved again: the second save would end as
 *   a conflict copy.
 *
 * A lock drops all of this: the note lies on the items on screen, and the rest belongs to the session. What was sent is
 * kept sealed, as it was sent.
 */
import type { DecryptedItem, VaultSession } from '@orvane-tavra/web-core'
import type { ItemRecord, LiveItemRecord } from '@orvane-tavra/web-core/records'
import { type App, update } from './app.ts'
import { heldSession } from './held-session.ts'

/** Stands for a new item: the same with every try to save it. */
export interface Draft {
  /** For its record. With one id for all tries, the server refuses an earlier one that arrives late. */
  readonly id: string
}

interface ShownItem extends DecryptedItem {
  /** The revision that the payload is from, where this device has sealed the item again since. */
  payloadRevision?: number
}

interface UnfinishedSaves {
  /** What is being saved, and whether an editor was open when that began. */
  readonly underWay: Map<string, boolean>
  /** The records that were sent for an edit or a new item, until a try succeeds. */
  readonly sent: Map<string, readonly ItemRecord[]>
}

const unfinishedSaves = new WeakMap<VaultSession, UnfinishedSaves>()

export const STILL_SAVING = 'The last change is still being saved. Try again in a moment.'

/** What an edit is known by, or the new item of a draft. Nothing of that one is stored yet: it begins at revision 0. */
export function editId(edited: DecryptedItem | Draft): string {
  return 'record' in edited ? `${edited.record.id} ${payloadRevisionOf(edited)}` : `${edited.id} 0`
}

/** The item with the record that it has now. A newer one is from this device, which has sealed the same payload again. */
export function sealedAgain(item: DecryptedItem, record: LiveItemRecord): DecryptedItem {
  if (record.revision === item.record.revision) return item
  const resealed: ShownItem = { ...item, record, payloadRevision: payloadRevisionOf(item) }
  return resealed
}

/** What a save or a deletion replaces: the newest record with the payload that the person knows. */
export function storedRecord({ state }: App, item: DecryptedItem): LiveItemRecord {
  const shown = state.get().open.items.find(({ record }) => record.id === item.record.id)
  const isSealedAgain = shown && editId(shown) === editId(item) && shown.record.revision > item.record.revision
  return isSealedAgain ? shown.record : item.record
}

function payloadRevisionOf({ record, payloadRevision }: ShownItem): number {
  return payloadRevision ?? record.revision
}

export function isBeingSaved(app: App, item: DecryptedItem): boolean {
  return unfinishedSavesOf(app).underWay.has(editId(item))
}

/** Runs a save, unless the same is being saved already. */
export async function saveOnce<T>(app: App, edit: string, save: () => Promise<T>): Promise<T | undefined> {
  const { underWay } = unfinishedSavesOf(app)
  const isInEditor = app.state.get().open.editing !== null
  if (underWay.has(edit)) {
    // A button that is pressed twice asks for nothing more.
    if (underWay.get(edit) !== isInEditor) update(app, { error: STILL_SAVING })
    return undefined
  }
  underWay.set(edit, isInEditor)
  try {
    return await save()
  } finally {
    underWay.delete(edit)
    if (app.state.get().error === STILL_SAVING) update(app, { error: '' })
  }
}

export function rememberSent(app: App, edit: string, record: ItemRecord): void {
  const { sent } = unfinishedSavesOf(app)
  sent.set(edit, [...(sent.get(edit) ?? []), record])
}

/** For when a try has succeeded. */
export function forgetSent(app: App, edit: string): void {
  unfinishedSavesOf(app).sent.delete(edit)
}

export function wasSent(app: App, edit: string): boolean {
  return unfinishedSavesOf(app).sent.has(edit)
}

/** What the server has taken of all that was sent for an edit. The caller has just read the vault anew. */
export async function findTaken(app: App, edit: string): Promise<LiveItemRecord | undefined> {
  const session = heldSession(app)
  const shown = new Map(app.state.get().open.items.map((item) => [item.record.id, item]))
  for (const record of unfinishedSavesOf(app).sent.get(edit) ?? []) {
    const item = shown.get(record.id)
    // Payloads are compared, since the record may have been sealed again. The time of the save in them tells them apart.
    if (item && JSON.stringify(item.payload) === JSON.stringify(await session.decryptItem(record))) return item.record
  }
  return undefined
}

/** Nothing is kept for a locked vault. */
function unfinishedSavesOf({ unlocked }: App): UnfinishedSaves {
  const saves = (unlocked && unfinishedSaves.get(unlocked.session)) ?? { underWay: new Map(), sent: new Map() }
  if (unlocked) unfinishedSaves.set(unlocked.session, saves)
  return saves
}
