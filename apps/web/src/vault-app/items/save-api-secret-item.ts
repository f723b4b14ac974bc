import { type ItemPayload, stampPayload, type VaultSession } from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { stepsOf } from '../steps.ts'
import { refreshAfterWrite } from '../sync/refresh-after-write.ts'
import { storeItem } from './save-vault-item.ts'
import type { Draft } from './saves-under-way.ts'

interface SentKey {
  readonly payload: ItemPayload
  readonly draft: Draft
  /** The try that is under way. */
  saving?: Promise<string>
}

/** What each session has sent. All tries to save a key pass the same draft. */
const sentKeys = new WeakMap<VaultSession, SentKey[]>()

/**
 * Saves a provider's key as a new item. Returns the item's id. The vault gets one item, however often somebody presses the
 * button, or tries again because something else has failed.
 */
export async function saveApiSecretItem(app: App, payload: ItemPayload): Promise<string> {
  if (!app.unlocked) throw new Error('Unlock Tavra first.')
  const isSame = ({ payload: other }: { payload: ItemPayload }) =>
    other.type === payload.type && other.endpoint === payload.endpoint && other.secret === payload.secret
  const saved = app.state.get().open.items.find(isSame)
  if (saved) return saved.record.id

  const { session } = app.unlocked
  const sent = sentKeys.get(session) ?? []
  const key: SentKey = sent.find(isSame) ?? { payload, draft: { id: crypto.randomUUID() } }
  if (!sent.includes(key)) sentKeys.set(session, [...sent, key])
  key.saving ??= saveKey(app, key).finally(() => {
    key.saving = undefined
  })
  return key.saving
}

async function saveKey(app: App, { payload, draft }: SentKey): Promise<string> {
  const step = stepsOf(app)
  const { record } = await storeItem(app, step, null, stampPayload(payload), draft)
  await refreshAfterWrite(app, step)
  return record.id
}
