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
  findTaken,
  forgetSent,
  rememberSent,
  storedRecord,
  wasSent,
} from '../what-a-save-replaces.ts'

const SHARE_AGAIN = "Saved. The people you share this item with can't open it any more: share it with them again."

/** Stores a new item, or an edit of one, and shows it. What another device has changed since stays beside it. */
export async function storeItem(
  app: App,
  step: Step,
  item: DecryptedItem | null,
  payload: ItemPayload,
  draft: Draft = { id: crypto.randomUUID() },
): Promise<SaveResult> {
  const session = heldSession(app)
  const existing = item && (await recordToEdit(app, step, item))
  const cutsOff = existing && session.isUnderOldKey(existing) && (await step(isShared(app, existing)))

  const edit = editId(item ?? draft)
  const earlier = await storedByEarlierTry(app, step, edit)
  // Under another id than the item's lies the conflict copy that an earlier try became. This one replaces it.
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
    // An earlier try has arrived only now, or another device has changed what it stored.
    const arrived = await storedByEarlierTry(app, step, edit)
    return step(saveItemKeepingBoth({ ...save, existing: arrived ?? null }))
  })
  forgetSent(app, edit)
  const result: SaveResult = copyOf ? { record: stored.record, conflict: true, originalId: copyOf } : stored
  updateOpen(app, { notice: cutsOff && !result.conflict ? SHARE_AGAIN : '' })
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

/** What an earlier try has stored, when only its answer was lost. The next one must replace it. */
async function storedByEarlierTry(app: App, step: Step, edit: string): Promise<LiveItemRecord | undefined> {
  if (!wasSent(app, edit)) return undefined
  await step(refreshVault(app))
  return step(findTaken(app, edit))
}

/**
 * The record that an edit replaces. One under an old key is sealed again first, if that can be done: the edit gives it
 * another key, which the people that it is shared with would not get.
 */
export async function recordToEdit(app: App, step: Step, item: DecryptedItem): Promise<LiveItemRecord> {
  if (heldSession(app).isUnderOldKey(storedRecord(app, item))) await step(refreshVault(app))
  return storedRecord(app, item)
}

async function isShared({ api }: App, { id }: LiveItemRecord): Promise<boolean> {
  const shares = await api.listItemShares(id)
  return shares.some(({ status }) => status === 'active')
}
