import { type ItemPayload, stampPayload } from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { stepsOf } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'
import { storeItem } from './save-vault-item.ts'

/** Saves a provider's key as a new item. Returns the item's id. */
export async function saveApiSecretItem(app: App, payload: ItemPayload): Promise<string> {
  if (!app.unlocked) throw new Error('Unlock Tavra first.')
  const step = stepsOf(app)
  const { record } = await storeItem(app, step, null, stampPayload(payload))
  await refreshAfterWrite(app, step)
  return record.id
}
