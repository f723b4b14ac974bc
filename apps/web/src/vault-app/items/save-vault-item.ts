import {
  applySecretChange,
  confirmSecretChange,
  type DecryptedItem,
  type ItemPayload,
  type SaveResult,
  stampPayload,
  textOf,
} from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { fromHere } from '../open-vault/selection.ts'
import { runFlow, type Step } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { showToast } from '../toast.ts'
import { storeItem } from './store-item.ts'
import { type Draft, idOfEdit, saveOnce } from './what-a-save-replaces.ts'

const PREVIOUS_KEPT =
  'This item changed on another device, so its previous value was kept. Review the latest version first.'

interface SaveOptions {
  toast?: boolean
  draft?: Draft
}

/** Saves what the editor hands over: an edit of `existing`, or a new item. Returns undefined after a failure. */
export function saveVaultItem(
  app: App,
  payload: ItemPayload,
  existing: DecryptedItem | null,
  { toast = true, draft = { id: crypto.randomUUID() } }: SaveOptions = {},
): Promise<SaveResult | undefined> {
  const previous = existing?.payload ?? null
  const toSave = stampPayload(applySecretChange(previous, payload), previous)
  const done = existing ? 'Saved' : `${textOf(payload.title) || 'Item'} saved and encrypted`
  const store = (step: Step) => storeItem(app, step, existing, toSave, draft)
  return saveAndShow(app, store, idOfEdit(existing ?? draft), toast ? done : '')
}

/** Drops the previous secret of an item, once the person has confirmed that the new one works. */
export function confirmPreviousSecret(app: App, item: DecryptedItem): Promise<SaveResult | undefined> {
  function confirm(newest: ItemPayload) {
    if (!newest.secretHistory) return null
    if (!hasSameSecrets(newest, item.payload)) throw new Error(PREVIOUS_KEPT)
    return confirmSecretChange(newest)
  }
  return changeNewest(app, item, confirm, 'Previous value cleared.')
}

export function togglePin(app: App, item: DecryptedItem): Promise<SaveResult | undefined> {
  const wasPinned = item.payload.pinned === true
  function toggle({ pinned, ...rest }: ItemPayload) {
    if ((pinned === true) !== wasPinned) return null
    return wasPinned ? rest : { ...rest, pinned: true }
  }
  return changeNewest(app, item, toggle, 'Saved')
}

/**
 * Makes a small change to the newest version of an item. The version on screen may be old, and if it were saved as a
 * whole, it would bring back what another device has replaced. `change` returns null if nothing is left to change.
 */
function changeNewest(
  app: App,
  item: DecryptedItem,
  change: (newest: ItemPayload) => ItemPayload | null,
  toast: string,
): Promise<SaveResult | undefined> {
  async function store(step: Step): Promise<SaveResult> {
    await step(refreshVault(app))
    const newest = app.state.get().open.items.find(({ record }) => record.id === item.record.id)
    if (!newest) throw new Error('This item was deleted on another device.')
    const changed = change(newest.payload)
    if (!changed) return { record: newest.record, conflict: false }
    return storeItem(app, step, newest, stampPayload(changed, newest.payload))
  }
  return saveAndShow(app, store, idOfEdit(item), toast)
}

function hasSameSecrets(a: ItemPayload, b: ItemPayload): boolean {
  return ['password', 'secret', 'secretHistory'].every((key) => JSON.stringify(a[key]) === JSON.stringify(b[key]))
}

type Store = (step: Step) => Promise<SaveResult>

function saveAndShow(app: App, store: Store, editId: string, toast: string) {
  return saveOnce(app, editId, () => runFlow(app, (step) => save(app, step, store, toast)))
}

async function save(app: App, step: Step, store: Store, toast: string) {
  const goTo = fromHere(app)
  const result = await store(step)
  if (result.conflict) {
    // The other device's version must be there before the person can compare the two.
    await refreshAfterWrite(app, step)
    const original = app.state.get().open.items.find(({ record }) => record.id === result.originalId)
    goTo((original ?? result).record.id)
  } else {
    goTo(result.record.id)
    if (toast) showToast(app, toast)
    await refreshAfterWrite(app, step)
  }
  return result
}
