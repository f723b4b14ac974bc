/**
 * What a save replaces, and what this device remembers of a save until it has succeeded.
 *
 * An edit has an id, made of the item's id and the revision that the person began with. A new item gets it from its
 * draft. So a caller may pass the item itself or an equal copy.
 *
 * - **Another device has written the item.** A save replaces the version that the person began with, and no other. If
 *   another device has saved the item since, the server refuses the save, and the edit becomes a conflict copy beside
 *   the item. That also holds when the server's operator has restored a backup, and revisions are given out again.
 * - **The item was only sealed again.** A refresh or a share may seal an item under a new key, which makes a new
 *   revision with the same payload. An edit that was begun before then still replaces the new record: there is no text in
 *   it that the person hasn't seen.
 * - **The server's answer was lost.** This device can't know whether the server has stored the save. It keeps the
 *   records that it sent until a try succeeds, and refreshes the vault before the next try. If one of the payloads that
 *   it sent is there, the next try replaces that record. Otherwise the vault would get a second item, or the edit would
 *   conflict with this device's own write. If an earlier request for an edit reaches the server only after that
 *   refresh, the two tries do conflict, and both texts are kept.
 * - **The person saves twice.** While an edit is being saved, the same payload can't be edited or saved again: a second
 *   save would end as a conflict copy.
 *
 * A lock drops all of this, since it belongs to the session. The records that were sent are kept sealed.
 */
import type { DecryptedItem, ItemPayload, OrvaneTavraApi, VaultSession } from '@orvane-tavra/web-core'
import type { ItemRecord, LiveItemRecord } from '@orvane-tavra/web-core/records'
import { type App, update } from '../app.ts'
import { heldSession } from '../held-session.ts'

/** Stands for a new item until it is saved. Every try to save the item passes the same draft. */
export interface Draft {
  /** The id of the item's record. All tries share it, so the server refuses an earlier request that arrives late. */
  readonly id: string
}

interface UnfinishedSaves {
  /** The edits that are being saved, by their ids. True for a save that began while an editor was open. */
  readonly underWay: Map<string, boolean>
  /** The records that were sent for an edit, by the edit's id, until a try succeeds. */
  readonly sent: Map<string, readonly ItemRecord[]>
  /** The id of the edit that the error line calls still being saved. */
  told?: string
}

const unfinishedSaves = new WeakMap<VaultSession, UnfinishedSaves>()

const STILL_SAVING = 'The last change is still being saved. Try again in a moment.'

/** Returns the id of an edit. A draft has no record yet, so its revision is 0. */
export function idOfEdit(edited: DecryptedItem | Draft): string {
  return 'record' in edited ? `${edited.record.id} ${edited.record.revision}` : `${edited.id} 0`
}

/** Returns what a save or a deletion replaces: the newest record with the payload that the person knows. */
export function storedRecord(app: App, item: DecryptedItem): LiveItemRecord {
  const shown = shownVersion(app, item)
  const isNewer = shown && shown.record.revision > item.record.revision
  return isNewer && isSamePayload(shown.payload, item.payload) ? shown.record : item.record
}

/**
 * Returns what writes a save or a deletion of an item.
 *
 * After a restored backup, another device's text can have the very revision that the person began with. Then the write
 * names a revision that no record has, so the server refuses it as it refuses every outdated one.
 */
export function writerFor(app: App, item: DecryptedItem | null): Pick<OrvaneTavraApi, 'putItem'> {
  const isReplaced = item !== null && isOtherVersion(item, shownVersion(app, item))
  return {
    putItem: (record, ifRevision) => app.api.putItem(record, isReplaced && ifRevision ? 0 : ifRevision),
  }
}

/** Whether `shown` has the revision of `item`, but another payload. */
function isOtherVersion(item: DecryptedItem, shown: DecryptedItem | undefined): boolean {
  return shown?.record.revision === item.record.revision && !isSamePayload(shown.payload, item.payload)
}

function shownVersion({ state }: App, { record }: DecryptedItem): DecryptedItem | undefined {
  return state.get().open.items.find((item) => item.record.id === record.id)
}

/** Each payload holds the time of its own save, so two saves of the same text differ. */
function isSamePayload(a: ItemPayload, b: ItemPayload | null): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

export function isBeingSaved(app: App, item: DecryptedItem): boolean {
  return unfinishedSavesOf(app).underWay.has(idOfEdit(item))
}

/** Says on the error line that an edit is still being saved, until that save has ended. */
export function tellStillSaving(app: App, editId: string): void {
  unfinishedSavesOf(app).told = editId
  update(app, { error: STILL_SAVING })
}

/** Runs a save, unless the same edit is being saved already. */
export async function saveOnce<T>(app: App, editId: string, save: () => Promise<T>): Promise<T | undefined> {
  const saves = unfinishedSavesOf(app)
  const { underWay } = saves
  const isInEditor = app.state.get().open.editing !== null
  if (underWay.has(editId)) {
    // The same button was pressed twice, which needs no message.
    if (underWay.get(editId) !== isInEditor) tellStillSaving(app, editId)
    return undefined
  }
  underWay.set(editId, isInEditor)
  try {
    return await save()
  } finally {
    underWay.delete(editId)
    if (saves.told === editId && app.state.get().error === STILL_SAVING) update(app, { error: '' })
  }
}

export function rememberSent(app: App, editId: string, record: ItemRecord): void {
  const { sent } = unfinishedSavesOf(app)
  sent.set(editId, [...(sent.get(editId) ?? []), record])
}

/** Called when a try has succeeded. */
export function forgetSent(app: App, editId: string): void {
  unfinishedSavesOf(app).sent.delete(editId)
}

export function wasSent(app: App, editId: string): boolean {
  return unfinishedSavesOf(app).sent.has(editId)
}

/** Returns the record that an earlier try of this edit has stored, if any. The caller has just refreshed the vault. */
export async function findSaved(app: App, editId: string): Promise<LiveItemRecord | undefined> {
  const session = heldSession(app)
  const shown = new Map(app.state.get().open.items.map((item) => [item.record.id, item]))
  for (const record of unfinishedSavesOf(app).sent.get(editId) ?? []) {
    const item = shown.get(record.id)
    // The payloads are compared, since the record may have been sealed again.
    if (item && isSamePayload(item.payload, await session.decryptItem(record))) return item.record
  }
  return undefined
}

/** While the vault is locked, returns empty maps that aren't kept. */
function unfinishedSavesOf({ unlocked }: App): UnfinishedSaves {
  const saves = (unlocked && unfinishedSaves.get(unlocked.session)) ?? { underWay: new Map(), sent: new Map() }
  if (unlocked) unfinishedSaves.set(unlocked.session, saves)
  return saves
}
