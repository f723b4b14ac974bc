import { type DecryptedItem, deleteItemUnlessChanged } from '@orvane-tavra/web-core'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { refreshAfterWrite } from '../refresh/refresh-after-write.ts'
import { showWritten } from '../refresh/refresh-vault.ts'
import { fromHere } from '../selection.ts'
import { runFlow } from '../steps.ts'
import { showToast } from '../toast.ts'
import { storedRecord } from '../what-a-save-replaces.ts'

const CHANGED_MEANWHILE = 'This item changed on another device, so it was not deleted. Review the latest version first.'

/** Deletes an item for good, unless another device has changed it since. */
export async function deleteVaultItem(app: App, item: DecryptedItem): Promise<void> {
  await runFlow(app, async (step) => {
    const session = heldSession(app)
    const existing = storedRecord(app, item)
    const goTo = fromHere(app)
    const { deleted } = await step(deleteItemUnlessChanged({ api: app.api, session, existing }))
    if (deleted) {
      goTo(null)
      await step(showWritten(app, [session.deleteItem(existing)]))
      showToast(app, 'Item deleted.')
      await refreshAfterWrite(app, step, 'Item deleted.')
    } else if (await refreshAfterWrite(app, step, CHANGED_MEANWHILE)) {
      // The item may be gone, even by this device's own deletion: the answer to an earlier try may have been lost.
      const isThere = app.state.get().open.items.some(({ record }) => record.id === existing.id)
      if (isThere) return updateOpen(app, { notice: CHANGED_MEANWHILE })
      goTo(null)
      showToast(app, 'Item deleted.')
    }
  })
}
