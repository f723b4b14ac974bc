import {
  conflictCopyPayload,
  type DecryptedItem,
  type ItemPayload,
  type ItemSave,
  isRevisionConflict,
  type SaveResult,
  saveItemKeepingBoth,
  textOf,
  withoutConflictMarks,
} from '@orvane-tavra/web-core'
import type { LiveItemRecord } from '@orvane-tavra/web-core/records'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { locksOthersOut } from '../sharing/locks-others-out.ts'
import type { Step } from '../steps.ts'
import { refreshVault, showWritten } from '../sync/refresh-vault.ts'
import { personalVaultId } from '../vaults/personal-vault.ts'
import {
  type Draft,
  findSaved,
  forgetSent,
  idOfEdit,
  rememberSent,
  storedRecord,
  wasSent,
  writerFor,
} from './what-a-save-replaces.ts'

const SHARE_AGAIN = "Saved. The people you share this item with can't open it any more: share it with them again."

/** Stores a new item or an edit, and shows it. If another device has changed the item since, both versions are kept. */
export async function storeItem(
  app: App,
  step: Step,
  item: DecryptedItem | null,
  payload: ItemPayload,
  draft: Draft = { id: crypto.randomUUID() },
): Promise<SaveResult> {
  const session = heldSession(app)
  const existing = item && storedRecord(app, item)
  const mustShareAgain = existing !== null && (await step(locksOthersOut(app, existing)))

  const editId = idOfEdit(item ?? draft)
  const earlier = await storedByEarlierTry(app, step, editId)
  // An earlier try of an edit may have ended as a conflict copy, a record with an id of its own. This try replaces it.
  const copyOf = item && earlier && earlier.id !== item.record.id ? item.record.id : null
  const save = {
    api: rememberingSent(app, editId, writerFor(app, item)),
    session,
    vaultId: personalVaultId(session),
    payload: copyOf ? conflictCopyPayload(payload, copyOf) : withoutEndedConflict(app, payload),
  }
  const saving = saveItemKeepingBoth({ ...save, existing: earlier ?? existing, newId: () => draft.id })
  const stored = await step(saving).catch(async (error) => {
    if (item || !isRevisionConflict(error)) throw error
    // An earlier request has reached the server only now, or another device has changed the item that it stored.
    const arrived = await storedByEarlierTry(app, step, editId)
    return step(saveItemKeepingBoth({ ...save, existing: arrived ?? null }))
  })
  forgetSent(app, editId)
  const result: SaveResult = copyOf ? { record: stored.record, conflict: true, originalId: copyOf } : stored
  updateOpen(app, { notice: mustShareAgain && !result.conflict ? SHARE_AGAIN : '' })
  if (!result.conflict) await step(showWritten(app, [result.record]))
  return result
}

/** Remembers every record that is sent for an edit. */
function rememberingSent(app: App, editId: string, writer: ItemSave['api']): ItemSave['api'] {
  return {
    putItem(record, ifRevision) {
      rememberSent(app, editId, record)
      return writer.putItem(record, ifRevision)
    },
  }
}

/** Returns what an earlier try has stored, if only its answer was lost. The next try must replace that record. */
async function storedByEarlierTry(app: App, step: Step, editId: string): Promise<LiveItemRecord | undefined> {
  if (!wasSent(app, editId)) return undefined
  await step(refreshVault(app))
  return step(findSaved(app, editId))
}

/** Once the item that a conflict copy belongs to is gone, there is nothing to compare the copy with. */
function withoutEndedConflict({ state }: App, payload: ItemPayload): ItemPayload {
  const original = state.get().remote.items.get(textOf(payload.conflictOf))
  return original && !original.deleted ? payload : withoutConflictMarks(payload)
}
