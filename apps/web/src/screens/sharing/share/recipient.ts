import {
  looksLikeSharingCode,
  type OrvaneTavraApi,
  type ParsedSharingCode,
  parseSharingCode,
} from '@orvane-tavra/web-core'
import type { SharingIdentity } from '@orvane-tavra/web-core/records'
import { sharingWorkflow } from '../sharing-workflow.ts'

/** Somebody to share with, as the key directory answered for them. */
export interface Recipient {
  identity: SharingIdentity
  fingerprint: string
  /** Names the right key, when it was a sharing code that was looked up. */
  code: ParsedSharingCode | null
}

export async function lookUpRecipient(
  api: Pick<OrvaneTavraApi, 'userId' | 'getSharingIdentity'>,
  text: string,
): Promise<Recipient> {
  const code = looksLikeSharingCode(text) ? parseSharingCode(text) : null
  const { inspectRecipientIdentity } = await sharingWorkflow()
  return { ...(await inspectRecipientIdentity(api, code?.userId ?? text.trim())), code }
}
