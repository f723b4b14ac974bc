import { conflictFields, type DecryptedItem, deleteItemUnlessChanged, type ItemPayload } from '@orvane-tavra/web-core'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { fromHere, shownItem } from '../open-vault/selection.ts'
import { runFlow, type Step } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'
import { showWritten } from '../sync/refresh-vault.ts'
import { showToast } from '../toast.ts'
import { storedRecord, writerFor } from './save-vault-item.ts'

const CHANGED_MEANWHILE = 'This item changed on another device, so it was not deleted. Review the latest version first.'

/** The version that a person was told to review, by the version in their editor. Their next "Delete" there means it. */
const toReview = new WeakMap<DecryptedItem, DecryptedItem>()

/** Deletes an item for good, unless another device has changed what the person sees of it. Returns whether it is gone. */
export async function deleteVaultItem(app: App, item: DecryptedItem): Promise<boolean> {
  const isGone = await runFlow(app, async (step) => {
    const known = toReview.get(item) ?? item
    const goTo = fromHere(app)
    if (await deleteRecord(app, step, known, goTo)) return true
    if (!(await refreshAfterWrite(app, step, CHANGED_MEANWHILE))) return false

    const newest = shownItem(app, item.record.id)
    // The item may be gone, even by this device's own deletion: the answer to an earlier try may have been lost.
    if (!newest) {
      goTo(null)
      sayDeleted(app)
      return true
    }
    if (!differs(known.payload, newest.payload) && (await deleteRecord(app, step, newest, goTo))) return true
    toReview.set(item, newest)
    updateOpen(app, { notice: CHANGED_MEANWHILE })
    return false
  })
  return isGone ?? false
}

/** Returns false when the server holds a newer revision. */
async function deleteRecord(app: App, step: Step, item: DecryptedItem, goTo: (panel: null) => void): Promise<boolean> {
  const session = heldSession(app)
  const existing = storedRecord(app, item)
  const { deleted } = await step(deleteItemUnlessChanged({ api: writerFor(app, item), session, existing }))
  if (!deleted) return false
  goTo(null)
  await step(showWritten(app, [session.deleteItem(existing)]))
  sayDeleted(app)
  await refreshAfterWrite(app, step, 'Item deleted.')
  return true
}

function sayDeleted(app: App) {
  // An earlier try may have left the notice that the item was not deleted.
  updateOpen(app, { notice: '' })
  showToast(app, 'Item deleted.')
}

/** A pin says nothing about what the item holds. */
function differs(known: ItemPayload, newest: ItemPayload): boolean {
  return conflictFields(known, newest).some(({ key, same }) => !same && key !== 'pinned')
}
