import {
  type DecryptedItem,
  deleteItemUnlessChanged,
  type MergePicks,
  mergeConflictPayload,
  stampPayload,
} from '@orvane-tavra/web-core'
import { sentenceOf } from '../../lib/sentence-of.ts'
import { type App, updateOpen } from '../app.ts'
import { whatHappened } from '../connection.ts'
import { heldSession } from '../held-session.ts'
import { fromHere } from '../open-vault/selection.ts'
import type { ConflictPair } from '../state.ts'
import { explainFailure, LockedMeanwhile, type Step, stepsOf } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'
import { showWritten } from '../sync/refresh-vault.ts'
import { showToast } from '../toast.ts'
import { newestKnown, storedRecord, storeItem } from './save-vault-item.ts'

const CHANGED_AGAIN = 'The item changed again on another device, so the merge was kept as another copy. Compare again.'
const COPY_CHANGED = 'Merged. The other version has changed meanwhile, so it was not deleted. Compare again.'

/** Saves what the person picked from two versions as the one item, and deletes the copy. */
export async function mergeConflictCopies(app: App, { current, copy }: ConflictPair, picks: MergePicks): Promise<void> {
  const step = stepsOf(app)
  const goTo = fromHere(app)
  const merged = mergeConflictPayload(newestKnown(app, current).payload, copy.payload, picks)
  const saving = storeItem(app, step, current, stampPayload(merged, current.payload))
  // The dialog shows this failure itself, because it covers the error line.
  const { conflict } = await explainFailure(saving, sentenceOf)
  goTo(current.record.id)
  const problem = conflict ? CHANGED_AGAIN : await deleteCopy(app, step, copy)
  updateOpen(app, { comparing: null })
  if (problem) updateOpen(app, { notice: problem })
  else showToast(app, 'Merged. Both devices now have the same version.')
  await refreshAfterWrite(app, step, problem || 'Merged.')
}

/** Returns why the copy is still there, or an empty text once it is deleted. The merge itself is saved by then. */
async function deleteCopy(app: App, step: Step, copy: DecryptedItem): Promise<string> {
  const session = heldSession(app)
  const existing = storedRecord(app, copy)
  try {
    const { deleted } = await step(deleteItemUnlessChanged({ api: app.api, session, existing }))
    if (!deleted) return COPY_CHANGED
    await step(showWritten(app, [session.deleteItem(existing)]))
    return ''
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
    return `Merged. The other version could not be deleted: ${whatHappened(error)}`
  }
}
