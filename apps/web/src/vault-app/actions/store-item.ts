import {
  type DecryptedItem,
  type ItemPayload,
  isRevisionConflict,
  type SaveResult,
  saveItemKeepingBoth,
} from '@orvane-tavra/web-core'
import type { LiveItemRecord } from '@orvane-tavra/web-core/records'
import { type App, updateOpen } from '../app.ts'
import { heldSession } from '../held-session.ts'
import { personalVaultId } from '../personal-vault.ts'
import { refreshVault, showWritten } from '../refresh/refresh-vault.ts'
import type { Step } from '../steps.ts'

const SHARE_AGAIN = "Saved. The people you share this item with can't open it any more: share it with them again."

/** Stands for a new item: the same with every try to save it. */
export interface Draft {
  /** For its record. With one id for all tries, the server refuses an earlier one that arrives late. */
  readonly id: string
}

/** Every text that was sent for an item or a draft, until the server answers. */
const unanswered = new WeakMap<object, readonly string[]>()

/** Stores a new item, or an edit of one, and shows it. What another device has changed since stays beside it. */
export async function storeItem(
  app: App,
  step: Step,
  item: DecryptedItem | null,
  payload: ItemPayload,
  draft: Draft = { id: crypto.randomUUID() },
): Promise<SaveResult> {
  const { api } = app
  const session = heldSession(app)
  const existing = item && (await recordToEdit(app, step, item))
  const cutsOff = existing && session.isUnderOldKey(existing) && (await step(isShared(app, existing)))

  const tried = item?.payload ?? draft
  const replaced = (await storedByEarlierTry(app, step, tried)) ?? existing
  unanswered.set(tried, [...(unanswered.get(tried) ?? []), JSON.stringify(payload)])
  const save = { api, session, vaultId: personalVaultId(session), payload }
  const saving = saveItemKeepingBoth({ ...save, existing: replaced, newId: () => draft.id })
  const result = await step(saving).catch(async (error) => {
    if (item || !isRevisionConflict(error)) throw error
    // An earlier try has arrived only now, or another device has changed what it stored.
    const arrived = await storedByEarlierTry(app, step, tried)
    return step(saveItemKeepingBoth({ ...save, existing: arrived ?? null }))
  })
  unanswered.delete(tried)
  updateOpen(app, { notice: cutsOff && !result.conflict ? SHARE_AGAIN : '' })
  if (!result.conflict) await step(showWritten(app, [result.record]))
  return result
}

/**
 * What an earlier try has stored, when only its answer was lost. The next one must replace it, or there would be a second
 * item, or a conflict with what seems to be another device.
 */
async function storedByEarlierTry(app: App, step: Step, tried: object): Promise<LiveItemRecord | undefined> {
  const sent = unanswered.get(tried)
  if (!sent) return undefined
  await step(refreshVault(app))
  // With the time of the save in it, no other write has the same text.
  return app.state.get().open.items.find(({ payload }) => sent.includes(JSON.stringify(payload)))?.record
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
