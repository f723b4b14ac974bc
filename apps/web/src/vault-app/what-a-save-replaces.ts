/**
 * What a save replaces, and what this device remembers of a save until it has succeeded.
 *
 * An edit has an id, made of the item's id and the revision of the payload that the person began with. A new item gets
 * it from its draft. So a caller may pass the item itself or an equal copy.
 *
 * - **Another device has written the item.** A save replaces the version that the person began with, and no other. If
 *   another device has saved the item since, the server refuses the save, and the edit becomes a conflict copy beside
 *   the item.
 * - **This device has sealed the item again.** A refresh may seal an item under a new key, which makes a new revision
 *   with the same payload. `sealedAgain` notes on the item which revision the payload is from. An edit that was begun
 *   before then still replaces the new record. Only this device's refreshes leave that note: every other new revision
 *   counts as the write of another device.
 * - **The server's answer was lost.** This device can't know whether the server has stored the save. It keeps the
 *   records that it sent until a try succeeds, and refreshes the vault before the next try. If one of the payloads that
 *   it sent is there, the next try replaces that record. Otherwise the vault would get a second item, or the edit would
 *   conflict with this device's own write. If an earlier request for an edit reaches the server only after that
 *   refresh, the two tries do conflict, and both texts are kept.
 * - **The person saves twice.** While an edit is being saved, the same payload can't be edited or saved again: a second
 *   save would end as a conflict copy.
 *
 * A lock drops all of this: the notes lie on the items on screen, and the rest belongs to the session. The records that
 * were sent are kept sealed.
 */
import type { DecryptedItem, VaultSession } from '@orvane-tavra/web-core'
import type { ItemRecord, LiveItemRecord } from '@orvane-tavra/web-core/records'
import { type App, update } from './app.ts'
import { heldSession } from './held-session.ts'

/** Stands for a new item until it is saved. Every try to save the item passes the same draft. */
export interface Draft {
  /** The id of the item's record. All tries share it, so the server refuses an earlier request that arrives late. */
  readonly id: string
}

interface ShownItem extends DecryptedItem {
  /** The revision that the payload is from. Set only if this device has sealed the item again since. */
  payloadRevision?: number
}

interface UnfinishedSaves {
  /** The ids of the edits that are being saved, and whether an editor was open when each save began. */
  readonly underWay: Map<string, boolean>
  /** The records that were sent for an edit, by the edit's id, until a try succeeds. */
  readonly sent: Map<string, readonly ItemRecord[]>
}

const unfinishedSaves = new WeakMap<VaultSession, UnfinishedSaves>()

export const STILL_SAVING = 'The last change is still being saved. Try again in a moment.'

/** Returns the id of an edit, called `edit` below. A draft has no record yet, so its revision is 0. */
export function editId(edited: DecryptedItem | Draft): string {
  return 'record' in edited ? `${edited.record.id} ${payloadRevisionOf(edited)}` : `${edited.id} 0`
}

/** Returns the item with its newest record. A newer record is this device's own, with the same payload sealed again. */
export function sealedAgain(item: DecryptedItem, record: LiveItemRecord): DecryptedItem {
  if (record.revision === item.record.revision) return item
  const resealed: ShownItem = { ...item, record, payloadRevision: payloadRevisionOf(item) }
  return resealed
}

/** Returns what a save or a deletion replaces: the newest record with the payload that the person knows. */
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

/** Runs a save, unless the same edit is being saved already. */
export async function saveOnce<T>(app: App, edit: string, save: () => Promise<T>): Promise<T | undefined> {
  const { underWay } = unfinishedSavesOf(app)
  const isInEditor = app.state.get().open.editing !== null
  if (underWay.has(edit)) {
    // The same button was pressed twice, which needs no message.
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

/** Called when a try has succeeded. */
export function forgetSent(app: App, edit: string): void {
  unfinishedSavesOf(app).sent.delete(edit)
}

export function wasSent(app: App, edit: string): boolean {
  return unfinishedSavesOf(app).sent.has(edit)
}

/** Returns the record that an earlier try of this edit has stored, if any. The caller has just refreshed the vault. */
export async function findSaved(app: App, edit: string): Promise<LiveItemRecord | undefined> {
  const session = heldSession(app)
  const shown = new Map(app.state.get().open.items.map((item) => [item.record.id, item]))
  for (const record of unfinishedSavesOf(app).sent.get(edit) ?? []) {
    const item = shown.get(record.id)
    // The payloads are compared, since the record may have been sealed again. Each holds the time of its own save.
    if (item && JSON.stringify(item.payload) === JSON.stringify(await session.decryptItem(record))) return item.record
  }
  return undefined
}

/** While the vault is locked, returns empty maps that aren't kept. */
function unfinishedSavesOf({ unlocked }: App): UnfinishedSaves {
  const saves = (unlocked && unfinishedSaves.get(unlocked.session)) ?? { underWay: new Map(), sent: new Map() }
  if (unlocked) unfinishedSaves.set(unlocked.session, saves)
  return saves
}
