/**
 * The saves that are under way.
 *
 * While an edit is being saved, the same payload can't be edited or saved again: a second save would end as a conflict
 * copy. An edit has an id, made of the item's id and the revision that the person began with, so a caller may pass the
 * item itself or an equal copy. A lock drops all of this, since it belongs to the session.
 */
import type { DecryptedItem, VaultSession } from '@orvane-tavra/web-core'
import { type App, update } from '../app.ts'

/** Stands for a new item until it is saved. Every try to save the item passes the same draft. */
export interface Draft {
  /** The id of the item's record. All tries share it, so the server refuses an earlier request that arrives late. */
  readonly id: string
}

interface SavesUnderWay {
  /** By the ids of the edits. True for a save that began while an editor was open. */
  readonly edits: Map<string, boolean>
  /** The id of the edit that the error line calls still being saved. */
  told?: string
}

const savesUnderWay = new WeakMap<VaultSession, SavesUnderWay>()

const STILL_SAVING = 'The last change is still being saved. Try again in a moment.'

/** A draft has no record yet, so its revision is 0. */
export function idOfEdit(edited: DecryptedItem | Draft): string {
  return 'record' in edited ? `${edited.record.id} ${edited.record.revision}` : `${edited.id} 0`
}

export function isBeingSaved(app: App, edited: DecryptedItem | Draft): boolean {
  return savesOf(app).edits.has(idOfEdit(edited))
}

/** Says on the error line that an edit is still being saved, until that save has ended. */
export function tellStillSaving(app: App, edited: DecryptedItem | Draft): void {
  savesOf(app).told = idOfEdit(edited)
  update(app, { error: STILL_SAVING })
}

/** Runs a save, unless the same edit is being saved already. */
export async function saveOnce<T>(
  app: App,
  edited: DecryptedItem | Draft,
  save: () => Promise<T>,
): Promise<T | undefined> {
  const saves = savesOf(app)
  const editId = idOfEdit(edited)
  const isInEditor = app.state.get().open.editing !== null
  if (saves.edits.has(editId)) {
    // The same button was pressed twice, which needs no message.
    if (saves.edits.get(editId) !== isInEditor) tellStillSaving(app, edited)
    return undefined
  }
  saves.edits.set(editId, isInEditor)
  try {
    return await save()
  } finally {
    saves.edits.delete(editId)
    if (saves.told === editId && app.state.get().error === STILL_SAVING) update(app, { error: '' })
  }
}

/** While the vault is locked, returns an empty object that isn't kept. */
function savesOf({ unlocked }: App): SavesUnderWay {
  const saves = (unlocked && savesUnderWay.get(unlocked.session)) ?? { edits: new Map() }
  if (unlocked) savesUnderWay.set(unlocked.session, saves)
  return saves
}
