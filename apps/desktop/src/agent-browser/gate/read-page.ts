/** The agent reads the page in the window. */
import { decideAction } from '../rules/action-rules.ts'
import { isAllowedUrl, siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { checkForOwner } from '../sign-in/check-for-owner.ts'
import { closeOwnersPage, handOverIfStopped } from '../sign-in/hand-over.ts'
import { signInIfAsked } from '../sign-in/sign-in.ts'
import { lookAtPage, readFromPage } from './ask-page.ts'
import { BrowserRefusal } from './browser-refusal.ts'
import { noteOffers } from './offered-addresses.ts'
import { assertApproved } from './owner-approval.ts'
import { type ReadView, viewWhole } from './page-views.ts'
import { placeOf } from './place-of.ts'
import { record, recordOrRefuse } from './record-decision.ts'

/**
 * Fails unless the site and the rule for reading allow it, then looks at the page and returns the
 * redacted view. A page that is signing in yields only its phase and address, with empty title and
 * text.
 */
export async function readPage(session: BrowserSession): Promise<ReadView> {
  await closeOwnersPage(session)
  handOverIfStopped(session)
  const { grant, services, driver } = session
  const address = driver.url()
  if (!isAllowedUrl(grant.allowedHosts, address, services)) {
    record(session, 'read', 'blocked')
    throw new BrowserRefusal('SITE_NOT_ALLOWED', { site: siteOf(address) })
  }
  const rule = decideAction(grant.actionRules, 'read')
  if (rule === 'deny') {
    record(session, 'read', 'blocked')
    throw new BrowserRefusal('ACTION_DENIED', { class: 'read' })
  }
  // Asked before the allowed row is written, so a read that waits for her yes isn't recorded as
  // allowed.
  if (rule === 'ask') await assertReadable(session)
  recordOrRefuse(session, 'read', 'allowed')

  return lookAtPage(session, async () => {
    await signInIfAsked(session)
    // The view is taken of this very document, so what was checked for the owner is also what the
    // agent gets.
    const { document } = await checkForOwner(session)
    // Tavra's sign-in has led to another page.
    if (rule === 'ask') await assertReadable(session)
    const view = await viewWhole(session, document)
    // A view with a phase belongs to a sign-in, so its links aren't noted as offers.
    if (!('phase' in view)) await noteOffers(session)
    return view
  })
}

/** The owner is asked once for each page, and not at all where her yes has led there. */
async function assertReadable(session: BrowserSession) {
  const { url, document } = await readFromPage(session, 'snapshotInternal', [])
  // Lets the second check in readPage pass without a question if the sign-in hasn't led to another
  // document.
  if (document === session.readableDocument) return
  const site = siteOf(url)
  assertApproved(session, {
    subject: 'read',
    capture: { version: 1, kind: 'read', site, url, class: 'read' },
    deeds: [],
    actionClass: 'read',
    site,
    detail: { page: placeOf(url) },
  })
  // Reached only with her yes, which assertApproved has deleted by now. Without this line the next
  // check of the same page would ask her again, even within the same call.
  session.readableDocument = document
}
