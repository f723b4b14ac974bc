import {
  applySecretChange,
  type DecryptedItem,
  type ItemPayload,
  type SaveResult,
  stampPayload,
  textOf,
} from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { fromHere } from '../open-vault/selection.ts'
import { runFlow, type Step } from '../steps.ts'
import { showToast } from '../toast.ts'
import { refreshAfterWrite } from './refresh-after-write.ts'
import { storeItem } from './store-item.ts'

/** Saves what the editor hands over: an edit of `existing`, or a new item. Nothing after a failure. */
export function saveVaultItem(
  app: App,
  payload: ItemPayload,
  existing: DecryptedItem | null,
  { toast = true } = {},
): Promise<SaveResult | undefined> {
  const previous = existing?.payload ?? null
  const toSave = stampPayload(applySecretChange(previous, payload), previous)
  const done = existing ? 'Saved' : `${textOf(payload.title) || 'Item'} saved and encrypted`
  return saveAndShow(app, toSave, existing, toast ? done : '')
}

/** Saves an item without its previous secret, once the person has confirmed that the new one works. */
export function confirmPreviousSecret(
  app: App,
  payload: ItemPayload,
  item: DecryptedItem,
): Promise<SaveResult | undefined> {
  return saveAndShow(app, stampPayload(payload, item.payload), item, 'Previous value cleared.')
}

export function togglePin(app: App, item: DecryptedItem): Promise<SaveResult | undefined> {
  const { pinned, ...rest } = item.payload
  return saveVaultItem(app, pinned === true ? rest : { ...rest, pinned: true }, item)
}

/** A second press must not meet the first as if it came from another device. */
const underWay = new WeakSet<ItemPayload>()

async function saveAndShow(app: App, payload: ItemPayload, existing: DecryptedItem | null, toast: string) {
  const edited = existing?.payload ?? payload
  if (underWay.has(edited)) return undefined
  underWay.add(edited)
  try {
    return await runFlow(app, (step) => save(app, step, payload, existing, toast))
  } finally {
    underWay.delete(edited)
  }
}

async function save(app: App, step: Step, payload: ItemPayload, existing: DecryptedItem | null, toast: string) {
  const goTo = fromHere(app)
  const result = await storeItem(app, step, existing, payload)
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
