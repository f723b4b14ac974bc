/**
 * Saving an item, from the button to the list.
 *
 * - **Another device has written the item.** A save replaces the version that the person began with, and no other. If
 *   another device has saved the item since, the server refuses the save, and the edit becomes a conflict copy beside
 *   the item. That also holds when the server's operator has restored a backup, and revisions are given out again.
 * - **The item was only sealed again.** A refresh or a share may seal an item under a new key, which makes a new
 *   revision with the same payload. An edit that was begun before then still replaces the new record: there is no text in
 *   it that the person hasn't seen. The same goes for an item whose secret was confirmed meanwhile, as a share asks for.
 * - **The server's answer was lost.** This device can't know whether the server has stored the save. It keeps the
 *   records that it sent until a try succeeds, and refreshes the vault before the next try. If one of the payloads that
 *   it sent is there, the next try replaces that record. Otherwise the vault would get a second item, or the edit would
 *   conflict with this device's own write. If an earlier request for an edit reaches the server only after that
 *   refresh, the two tries do conflict, and both texts are kept.
 */
import {
  applySecretChange,
  conflictCopyPayload,
  type DecryptedItem,
  drawnName,
  type ItemPayload,
  type ItemSave,
  isRevisionConflict,
  previousSecrets,
  rememberingSecretsOf,
  type SaveResult,
  saveItemKeepingBoth,
  stampPayload,
  textOf,
  type VaultSession,
  withoutConfirmedSecrets,
  withoutConflictMarks,
  withoutKeys,
} from '@orvane-tavra/web-core'
import type { ItemRecord, LiveItemRecord } from '@orvane-tavra/web-core/records'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { fromHere, shownItem } from '../open-vault/selection.ts'
import { locksOthersOut } from '../sharing/locks-others-out.ts'
import { explainFailure, runFlow, type Step } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'
import { refreshVault, showWritten } from '../sync/refresh-vault.ts'
import { showToast } from '../toast.ts'
import { personalVaultId } from '../vaults/personal-vault.ts'
import { type Draft, idOfEdit, saveOnce } from './saves-under-way.ts'

const SHARE_AGAIN = "Saved. The people you share this item with can't open it any more: share it with them again."

interface SaveOptions {
  toast?: boolean
  draft?: Draft
}

/** Saves what the editor hands over: an edit of `existing`, or a new item. Returns undefined after a failure. */
export function saveVaultItem(
  app: App,
  payload: ItemPayload,
  existing: DecryptedItem | null,
  { toast = true, draft = newDraft() }: SaveOptions = {},
): Promise<SaveResult | undefined> {
  const previous = existing && newestKnown(app, existing).payload
  const toSave = stampPayload(applySecretChange(previous, payload), previous)
  const done = existing ? 'Saved' : `${drawnName(textOf(payload.title)) || 'Item'} saved and encrypted`
  const store = (step: Step) =>
    explainFailure(storeItem(app, step, existing, toSave, draft), (error) => whyNotSaved(error, toSave))
  return saveAndShow(app, existing ?? draft, store, toast ? done : '')
}

/** The previous values of a secret can fill an item, since they stay until the person confirms the present one. */
function whyNotSaved(error: unknown, payload: ItemPayload): string {
  const previous = previousSecrets(payload)
  const isMostOfIt = 2 * JSON.stringify(previous).length > JSON.stringify(payload).length
  if (Object(error).message !== 'request body too large' || !isMostOfIt) return sentenceOf(error)
  return `This item is full: it keeps ${previous.length} previous values. To make room, confirm that the present one works.`
}

/** Runs a save that the person has started, and shows the item once `store` has stored it. */
export function saveAndShow(
  app: App,
  edited: DecryptedItem | Draft,
  store: (step: Step) => Promise<SaveResult>,
  toast: string,
): Promise<SaveResult | undefined> {
  async function save(step: Step) {
    const goTo = fromHere(app)
    const result = await store(step)
    if (result.conflict) {
      // The other device's version must be there before the person can compare the two.
      await refreshAfterWrite(app, step)
      goTo((shownItem(app, result.originalId) ?? result).record.id)
    } else {
      goTo(result.record.id)
      if (toast) showToast(app, toast)
      await refreshAfterWrite(app, step)
    }
    return result
  }
  return saveOnce(app, edited, () => runFlow(app, save))
}

/** Stores a new item or an edit, and shows it. If another device has changed the item since, both versions are kept. */
export async function storeItem(
  app: App,
  step: Step,
  item: DecryptedItem | null,
  payload: ItemPayload,
  draft = newDraft(),
): Promise<SaveResult> {
  const session = heldSession(app)
  const previous = item?.payload ?? null
  const existing = item && storedRecord(app, item)
  let mustShareAgain = existing !== null && (await step(locksOthersOut(app, existing)))

  const sent = recordsSentFor(session, idOfEdit(item ?? draft))
  const earlier = await storedByEarlierTry(app, step, sent)
  // An earlier try of an edit may have ended as a conflict copy, a record with an id of its own. This try replaces it.
  const copyOf = item && earlier && earlier.record.id !== item.record.id ? item.record.id : null
  const edit = rememberingTry(earlier)
  const save = {
    api: remembering(sent, writerFor(app, item)),
    session,
    vaultId: personalVaultId(session),
    payload: copyOf ? conflictCopyPayload(edit, copyOf, undefined, previous) : withoutEndedConflict(app, edit),
    previous,
  }
  /** The password of an earlier try may be in use by now: another device has shown it. */
  function rememberingTry(stored: DecryptedItem | undefined): ItemPayload {
    const isKnown = !stored || isSamePayload(stored.payload, previous)
    return isKnown ? payload : rememberingSecretsOf(stored.payload, payload)
  }
  /** Another device may have shared the item since, which seals it under a new key and drops its previous secrets. */
  async function findResealed() {
    if (!item || earlier) return null
    await step(refreshVault(app))
    const newest = newestKnown(app, item)
    if (newest.record.revision <= existing!.revision) return null
    mustShareAgain = await step(locksOthersOut(app, newest.record))
    return { record: newest.record, payload: withoutConfirmedSecrets(save.payload, item.payload, newest.payload) }
  }
  const saving = saveItemKeepingBoth({
    ...save,
    existing: earlier?.record ?? existing,
    findResealed,
    newId: () => draft.id,
  })
  const stored = await step(saving).catch(async (error) => {
    if (item || !isRevisionConflict(error)) throw error
    // An earlier request has reached the server only now, or another device has changed the item that it stored.
    const arrived = await storedByEarlierTry(app, step, sent)
    return step(saveItemKeepingBoth({ ...save, payload: rememberingTry(arrived), existing: arrived?.record ?? null }))
  })
  sent.length = 0
  const result: SaveResult = copyOf ? { record: stored.record, conflict: true, originalId: copyOf } : stored
  updateOpen(app, { notice: mustShareAgain && !result.conflict ? SHARE_AGAIN : '' })
  if (!result.conflict) await step(showWritten(app, [result.record]))
  return result
}

const newDraft = (): Draft => ({ id: crypto.randomUUID() })

/** Once the item that a conflict copy belongs to is gone, there is nothing to compare the copy with. */
function withoutEndedConflict({ state }: App, payload: ItemPayload): ItemPayload {
  const original = state.get().remote.items.get(textOf(payload.conflictOf))
  return original && !original.deleted ? payload : withoutConflictMarks(payload)
}

// What a save, a deletion or a share replaces

/** Returns the newest version of an item that holds nothing but what the person knows. */
export function newestKnown(app: App, item: DecryptedItem): DecryptedItem {
  const shown = shownItem(app, item.record.id)
  const isNewer = shown && shown.record.revision > item.record.revision
  const textsOf = ({ payload }: DecryptedItem) =>
    withoutKeys(payload, ['secretHistory', 'secretConfirmedAt', 'updatedAt'])
  if (!isNewer || !isSamePayload(textsOf(shown), textsOf(item))) return item
  // An agent may have changed the password and changed it back. The item still keeps the one between.
  const known = new Set(previousSecrets(item.payload).map(({ value }) => value))
  return previousSecrets(shown.payload).every(({ value }) => known.has(value)) ? shown : item
}

export const storedRecord = (app: App, item: DecryptedItem): LiveItemRecord => newestKnown(app, item).record

/**
 * Returns what writes a save or a deletion of an item.
 *
 * After a restored backup, another device's text can have the very revision that the person began with. Then the write
 * names a revision that no record has, so the server refuses it as it refuses every outdated one.
 */
export function writerFor(app: App, item: DecryptedItem | null): ItemSave['api'] {
  const isReplaced = item !== null && isOtherVersion(item, shownItem(app, item.record.id))
  return {
    putItem: (record, ifRevision) => app.api.putItem(record, isReplaced ? 0 : ifRevision),
  }
}

/** Whether `shown` has the revision of `item`, but another payload. */
function isOtherVersion(item: DecryptedItem, shown: DecryptedItem | undefined): boolean {
  return shown?.record.revision === item.record.revision && !isSamePayload(shown.payload, item.payload)
}

/** Each payload holds the time of its own save, so two saves of the same text differ. */
function isSamePayload(a: ItemPayload, b: ItemPayload | null): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

// What is remembered of a save until a try succeeds

/** The records that were sent, by the ids of the edits. They are kept sealed, and a lock drops them with the session. */
const sentRecords = new WeakMap<VaultSession, Map<string, ItemRecord[]>>()

/** Returns the list of one edit, to be filled and emptied. */
function recordsSentFor(session: VaultSession, editId: string): ItemRecord[] {
  const edits = sentRecords.get(session) ?? new Map<string, ItemRecord[]>()
  const sent = edits.get(editId) ?? []
  sentRecords.set(session, edits.set(editId, sent))
  return sent
}

function remembering(sent: ItemRecord[], writer: ItemSave['api']): ItemSave['api'] {
  return {
    putItem(record, ifRevision) {
      sent.push(record)
      return writer.putItem(record, ifRevision)
    },
  }
}

/** Returns what an earlier try has stored, if only its answer was lost. The next try must replace that record. */
async function storedByEarlierTry(
  app: App,
  step: Step,
  sent: readonly ItemRecord[],
): Promise<DecryptedItem | undefined> {
  if (sent.length === 0) return undefined
  await step(refreshVault(app))
  for (const record of sent) {
    const item = shownItem(app, record.id)
    // The payloads are compared, since the record may have been sealed again.
    if (item && isSamePayload(item.payload, await step(heldSession(app).decryptItem(record)))) return item
  }
  return undefined
}
