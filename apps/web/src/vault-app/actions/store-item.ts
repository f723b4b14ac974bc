import { type DecryptedItem, type ItemPayload, type SaveResult, saveItemKeepingBoth } from '@orvane-tavra/web-core'
import type { LiveItemRecord } from '@orvane-tavra/web-core/records'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { personalVaultId } from '../personal-vault.ts'
import { refreshVault, showWritten } from '../refresh/refresh-vault.ts'
import type { Step } from '../steps.ts'

const SHARE_AGAIN = "Saved. The people you share this item with can't open it any more: share it with them again."

/** Stores a new item, or an edit of one, and shows it. What another device has changed since stays beside it. */
export async function storeItem(
  app: App,
  step: Step,
  item: DecryptedItem | null,
  payload: ItemPayload,
): Promise<SaveResult> {
  const { api } = app
  const session = heldSession(app)
  const existing = item && (await recordToEdit(app, step, item))
  const cutsOff = existing && session.isUnderOldKey(existing) && (await step(isShared(app, existing)))

  const save = { api, session, vaultId: personalVaultId(session), existing, payload }
  const result = await step(saveItemKeepingBoth(save))
  updateOpen(app, { notice: cutsOff && !result.conflict ? SHARE_AGAIN : '' })
  if (!result.conflict) await step(showWritten(app, [result.record]))
  return result
}

/**
 * The record that an edit replaces. One under an old key is sealed again first, if that can be done: the edit gives it
 * another key, which the people that it is shared with would not get.
 */
export async function recordToEdit(app: App, step: Step, item: DecryptedItem): Promise<LiveItemRecord> {
  if (heldSession(app).isUnderOldKey(storedRecord(app, item))) await step(refreshVault(app))
  return storedRecord(app, item)
}

/**
 * The newest record of an item that nobody has changed since the caller got it. A refresh may have sealed it again, which
 * keeps the payload as it is. Any other new record is another device's, and a write has to meet it as a conflict.
 */
export function storedRecord(app: App, { record, payload }: DecryptedItem): LiveItemRecord {
  const same = app.state.get().open.items.find((item) => item.payload === payload)
  return same?.record ?? record
}

async function isShared({ api }: App, { id }: LiveItemRecord): Promise<boolean> {
  const shares = await api.listItemShares(id)
  return shares.some(({ status }) => status === 'active')
}
