/**
 * Small changes to an item, such as a pin. They are made to its newest version: the one on screen may be old, and if it
 * were saved as a whole, it would bring back what another device has replaced.
 */
import {
  confirmSecretChange,
  type DecryptedItem,
  hasSameSecrets,
  type ItemPayload,
  previousSecrets,
  type SaveResult,
  stampPayload,
} from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { shownItem } from '../open-vault/selection.ts'
import type { Step } from '../steps.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { saveAndShow, storeItem } from './save-vault-item.ts'

const PREVIOUS_KEPT =
  'This item changed on another device, so its previous value was kept. Review the latest version first.'

export function togglePin(app: App, item: DecryptedItem): Promise<SaveResult | undefined> {
  const wasPinned = item.payload.pinned === true
  function toggle({ pinned, ...rest }: ItemPayload) {
    if ((pinned === true) !== wasPinned) return null
    return wasPinned ? rest : { ...rest, pinned: true }
  }
  return changeNewest(app, item, toggle, 'Saved')
}

/** Drops the previous secrets of an item, once the person has confirmed that the present one works. */
export function confirmPreviousSecret(app: App, item: DecryptedItem): Promise<SaveResult | undefined> {
  function confirm(newest: ItemPayload) {
    if (!newest.secretHistory) return null
    if (!hasSameSecrets(newest, item.payload)) throw new Error(PREVIOUS_KEPT)
    return confirmSecretChange(newest)
  }
  const done = previousSecrets(item.payload).length > 1 ? 'Previous values cleared.' : 'Previous value cleared.'
  return changeNewest(app, item, confirm, done)
}

/** `change` returns null if nothing is left to change. */
function changeNewest(
  app: App,
  item: DecryptedItem,
  change: (newest: ItemPayload) => ItemPayload | null,
  toast: string,
): Promise<SaveResult | undefined> {
  async function store(step: Step): Promise<SaveResult> {
    await step(refreshVault(app))
    const newest = shownItem(app, item.record.id)
    if (!newest) throw new Error('This item was deleted on another device.')
    const changed = change(newest.payload)
    if (!changed) return { record: newest.record, conflict: false }
    return storeItem(app, step, newest, stampPayload(changed, newest.payload))
  }
  return saveAndShow(app, item, store, toast)
}
