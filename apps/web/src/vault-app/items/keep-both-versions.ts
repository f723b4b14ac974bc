/*
 * Saves the copy under a title of its own and without its conflict link, then closes the
 * comparison. The other item of the pair isn't touched.
 */
import { detachConflictCopy, textOf } from '@orvane-tavra/web-core'
import { inQuotes } from '../../lib/plain-text.ts'
import { type App, updateOpen } from '../app.ts'
import type { ConflictPair } from '../state.ts'
import { showToast } from '../toast.ts'
import { saveVaultItem } from './save-vault-item.ts'

/** Turns a conflict copy into an ordinary item. */
export async function keepBothVersions(app: App, { copy }: Pick<ConflictPair, 'copy'>): Promise<void> {
  const payload = detachConflictCopy(copy.payload, 'other device')
  const result = await saveVaultItem(app, payload, copy, { toast: false })
  updateOpen(app, { comparing: null })
  // A failed save gives undefined and a new conflict gives true, and neither may be announced as
  // success.
  if (result?.conflict === false)
    showToast(app, `Kept both. The other version is saved as ${inQuotes(textOf(payload.title))}.`)
}
