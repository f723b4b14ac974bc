import { readFromPage } from '../gate/ask-page.ts'
import { detectNeedsOwner } from '../owner/needs-owner.ts'
import type { PageSnapshot } from '../page/page-answers.ts'
import { looksLikeChangeResult } from '../risk/change-memory.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { handOver } from './hand-over.ts'

/**
 * Hands the window to the owner when the page wants something of her, and otherwise returns what stands there. That isn't
 * for the agent.
 *
 * `readAddress` is an address that was loaded as if it changed nothing. If the page tells of a change, it is remembered.
 */
export async function checkForOwner(
  session: BrowserSession,
  readAddress: string | null = null,
): Promise<PageSnapshot & { document: string }> {
  const page = await readFromPage(session, 'snapshotInternal', [])
  if (page.document === session.ownersDocument) return page
  if (readAddress && looksLikeChangeResult(page.text)) session.services.changeMemory.add(readAddress)

  const probe = await readFromPage(session, 'probe', [], page.document)
  const reason = detectNeedsOwner({ text: page.text, path: page.path, probe })
  if (reason) handOver(session, reason)
  return page
}
