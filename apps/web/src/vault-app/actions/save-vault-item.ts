import {
  applySecretChange,
  type DecryptedItem,
  type ItemPayload,
  type SaveResult,
  stampPayload,
  textOf,
} from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { refreshAfterWrite } from '../refresh/refresh-after-write.ts'
import { fromHere } from '../selection.ts'
import { runFlow, type Step } from '../steps.ts'
import { showToast } from '../toast.ts'
import { type Draft, editId, saveOnce } from '../what-a-save-replaces.ts'
import { storeItem } from './store-item.ts'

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
  return saveAndShow(app, store, editId(existing ?? draft), toast ? done : '')
}

/** Saves an item without its previous secret, once the person has confirmed that the new one works. */
export function confirmPreviousSecret(
  app: App,
  payload: ItemPayload,
  item: DecryptedItem,
): Promise<SaveResult | undefined> {
  const store = (step: Step) => storeItem(app, step, item, stampPayload(payload, item.payload))
  return saveAndShow(app, store, editId(item), 'Previous value cleared.')
}

export function togglePin(app: App, item: DecryptedItem): Promise<SaveResult | undefined> {
  const { pinned, ...rest } = item.payload
  return saveVaultItem(app, pinned === true ? rest : { ...rest, pinned: true }, item)
}

type Store = (step: Step) => Promise<SaveResult>

function saveAndShow(app: App, store: Store, edit: string, toast: string) {
  return saveOnce(app, edit, () => runFlow(app, (step) => save(app, step, store, toast)))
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
