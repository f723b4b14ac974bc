import {
  conflictCopyPayload,
  type DecryptedItem,
  type ItemPayload,
  type ItemSave,
  isRevisionConflict,
  type SaveResult,
  saveItemKeepingBoth,
} from '@orvane-tavra/web-core'
import type { LiveItemRecord } from '@orvane-tavra/web-core/records'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { personalVaultId } from '../personal-vault.ts'
import { refreshVault, showWritten } from '../refresh/refresh-vault.ts'
import type { Step } from '../steps.ts'
import {
  type Draft,
  editId,
  findSaved,
  forgetSent,
  rememberSent,
  storedRecord,
  wasSent,
} from '../what-a-save-replaces.ts'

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
  const existing = item && (await recordToEdit(app, step, item))
  const locksOthersOut = existing && session.isUnderOldKey(existing) && (await step(isShared(app, existing)))

  const edit = editId(item ?? draft)
  const earlier = await storedByEarlierTry(app, step, edit)
  // A record with another id is the conflict copy that an earlier try has become. This try replaces that copy.
  const copyOf = item && earlier && earlier.id !== item.record.id ? item.record.id : null
  const save = {
    api: apiFor(app, edit),
    session,
    vaultId: personalVaultId(session),
    payload: copyOf ? conflictCopyPayload(payload, copyOf) : payload,
  }
  const saving = saveItemKeepingBoth({ ...save, existing: earlier ?? existing, newId: () => draft.id })
  const stored = await step(saving).catch(async (error) => {
    if (item || !isRevisionConflict(error)) throw error
    // An earlier request has reached the server only now, or another device has changed the item that it stored.
    const arrived = await storedByEarlierTry(app, step, edit)
    return step(saveItemKeepingBoth({ ...save, existing: arrived ?? null }))
  })
  forgetSent(app, edit)
  const result: SaveResult = copyOf ? { record: stored.record, conflict: true, originalId: copyOf } : stored
  updateOpen(app, { notice: locksOthersOut && !result.conflict ? SHARE_AGAIN : '' })
  if (!result.conflict) await step(showWritten(app, [result.record]))
  return result
}

/** Remembers every record that it sends for an edit. */
function apiFor(app: App, edit: string): ItemSave['api'] {
  return {
    putItem(record, ifRevision) {
      rememberSent(app, edit, record)
      return app.api.putItem(record, ifRevision)
    },
  }
}

/** Returns what an earlier try has stored, if only its answer was lost. The next try must replace that record. */
async function storedByEarlierTry(app: App, step: Step, edit: string): Promise<LiveItemRecord | undefined> {
  if (!wasSent(app, edit)) return undefined
  await step(refreshVault(app))
  return step(findSaved(app, edit))
}

/**
 * Returns the record that an edit replaces. If the item is still under an old key, a refresh first tries to seal it
 * again and to hand the new key to the people that the item is shared with. Otherwise the edit would give it a key that
 * these people don't get.
 */
export async function recordToEdit(app: App, step: Step, item: DecryptedItem): Promise<LiveItemRecord> {
  if (heldSession(app).isUnderOldKey(storedRecord(app, item))) await step(refreshVault(app))
  return storedRecord(app, item)
}

async function isShared({ api }: App, { id }: LiveItemRecord): Promise<boolean> {
  const shares = await api.listItemShares(id)
  return shares.some(({ status }) => status === 'active')
}
