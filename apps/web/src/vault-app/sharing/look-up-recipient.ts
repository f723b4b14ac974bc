import { type DecryptedItem, looksLikeSharingCode, parseSharingCode, previousSecrets } from '@orvane-tavra/web-core'
import type { FoundRecipient } from '../../lib/sharing-views.ts'
import type { App } from '../app.ts'
import { stepsOf } from '../steps.ts'
import { sharingWorkflow } from './sharing-workflow.ts'

/** Finds somebody to share with by their user id or their sharing code, and what else stands before that share. */
export async function lookUpRecipient(app: App, text: string): Promise<FoundRecipient> {
  if (text.includes('@')) throw new Error("That's an email address. Look them up by their sharing code instead.")
  const step = stepsOf(app)
  const code = looksLikeSharingCode(text) ? parseSharingCode(text) : null
  const { inspectRecipientIdentity } = await step(sharingWorkflow())
  const found = await step(inspectRecipientIdentity(app.api, code?.userId ?? text.trim()))
  return { ...found, code, itemsToConfirm: () => itemsToConfirm(app) }
}

/** The items in the open share dialog's vault, or its one item, that still keep previous secrets. */
function itemsToConfirm({ state }: App): DecryptedItem[] {
  const { items, shareTarget } = state.get().open
  const isShared = ({ record }: DecryptedItem) =>
    shareTarget?.type === 'vault' ? record.vaultId === shareTarget.vault.id : record.id === shareTarget?.item.record.id
  return items.filter((item) => isShared(item) && previousSecrets(item.payload).length > 0)
}
