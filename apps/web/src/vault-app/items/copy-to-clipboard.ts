import { type DecryptedItem, textOf } from '@orvane-tavra/web-core'
import { copyWithAutoClear } from '../../lib/copy-with-auto-clear.ts'
import { type App, update } from '../app.ts'
import { showToast } from '../toast.ts'

/** Returns whether the browser allowed the copy. */
export async function copyToClipboard(app: App, text: string): Promise<boolean> {
  try {
    await copyWithAutoClear(text)
    return true
  } catch {
    update(app, { error: 'Copy failed. The browser blocked clipboard access.' })
    return false
  }
}

/** Copies what a person most likely wants from an item. A toast says so, since the list shows no sign of it. */
export async function copyItem(app: App, { payload }: DecryptedItem): Promise<void> {
  const value = [payload.password, payload.secret, payload.notes].map(textOf).find(Boolean)
  if (!value) return showToast(app, 'There is nothing to copy in this item.')
  if (await copyToClipboard(app, value)) showToast(app, 'Copied')
}
