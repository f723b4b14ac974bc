import { looksLikeSharingCode, parseSharingCode } from '@orvane-tavra/web-core'
import type { Recipient } from '../../lib/sharing-views.ts'
import type { App } from '../app.ts'
import { stepsOf } from '../steps.ts'
import { sharingWorkflow } from './sharing-workflow.ts'

/** Finds somebody to share with by their user id or their sharing code. */
export async function lookUpRecipient(app: App, text: string): Promise<Recipient> {
  if (text.includes('@')) throw new Error("That's an email address. Look them up by their sharing code instead.")
  const step = stepsOf(app)
  const code = looksLikeSharingCode(text) ? parseSharingCode(text) : null
  const { inspectRecipientIdentity } = await step(sharingWorkflow())
  return { ...(await step(inspectRecipientIdentity(app.api, code?.userId ?? text.trim()))), code }
}
