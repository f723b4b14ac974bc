/** The agent opens an address. */

import { addressesIn, isSearch, mayAct } from '../classifier/acting-address.ts'
import { classOfAddresses } from '../classifier/classify-action.ts'
import { openChangeWindow, withoutFragment } from '../network/change-window.ts'
import { callPage } from '../page/page-controller.ts'
import { plainPath } from '../risk/risky-address.ts'
import { decideAction } from '../rules/action-rules.ts'
import { isAllowedUrl, parseNavigable, siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { checkForOwner } from '../sign-in/check-for-owner.ts'
import { isSignInAddress } from '../sign-in/login-purpose.ts'
import { signInIfAsked } from '../sign-in/sign-in.ts'
import { lookAtPage, waitForPage } from './ask-page.ts'
import { BrowserRefusal } from './browser-refusal.ts'
import type { Deed } from './declined-deeds.ts'
import { isOffered, isOfferedDeed, noteOffers } from './offered-addresses.ts'
import { assertApproved, assertNotDeclined } from './owner-approval.ts'
import { type OpenView, viewOpened } from './page-views.ts'
import { originAndPath, placeOf } from './place-of.ts'
import { record, recordOrRefuse } from './record-decision.ts'

const MAX_ADDRESS = 2048

export async function openPage(session: BrowserSession, args: { url?: unknown }): Promise<OpenView> {
  const { grant, services, driver } = session
  const url = readAddress(session, args.url)
  const site = siteOf(url.href)
  if (!isAllowedUrl(grant.allowedHosts, url.href, services)) {
    record(session, 'read', 'blocked', site)
    throw new BrowserRefusal('SITE_NOT_ALLOWED', { site })
  }
  const rule = decideAction(grant.actionRules, 'read')
  if (rule === 'deny') {
    record(session, 'read', 'blocked', site)
    throw new BrowserRefusal('ACTION_DENIED', { class: 'read' })
  }

  const deeds: Deed[] = [{ method: 'GET', url: url.href }]
  const isNearDeclined = deeds.some(session.declined.isNear)
  const isRisky = isNearDeclined || services.changeMemory.has(url.href) || !(await onlyReads(session, url))
  const actionClass = isRisky ? 'unknown' : 'read'
  assertNotDeclined(session, deeds, actionClass)
  assertNotForbidden(session, url)
  if (isRisky || rule === 'ask') {
    assertApproved(session, {
      subject: 'navigate',
      capture: { version: 1, kind: 'navigate', site, url: withoutFragment(url.href), class: actionClass },
      deeds: isRisky ? deeds : [],
      actionClass,
      site,
      detail: {
        page: placeOf(originAndPath(driver.url())),
        what: 'Open an address',
        destination: placeOf(url.href),
      },
    })
  }
  recordOrRefuse(session, actionClass, 'allowed', site)

  // Another place on a closed page would be closed too. So the page itself is loaded anew first.
  const page = withoutFragment(url.href)
  const isPageFirst = page !== url.href && (await isClosedToAgent(session))
  driver.takeBlocked()
  session.lateRefusal = 'none'
  session.wantedUrl = url.href
  session.ledByForm = 'no'
  // What it does may end at another page, which has to come too.
  const windowClass = mayAct(url.href) ? 'unknown' : 'read'
  // The page before has nothing to do with it, even at the same address.
  openChangeWindow(session, { actionClass: windowClass, site, linkTarget: url.href }).fromUrl = ''
  if (isPageFirst) await waitForPage(session, driver.navigate(page))
  // Unless the site has led elsewhere.
  if (!isPageFirst || driver.url() === page) await waitForPage(session, driver.navigate(url.href))
  session.isBarrierDue = false
  let hasSignedIn = false
  return lookAtPage(session, async () => {
    hasSignedIn = (await signInIfAsked(session)) || hasSignedIn
    const { document } = await checkForOwner(session, isRisky || hasSignedIn ? null : url.href)
    if (rule === 'ask') session.readableDocument = document
    const view = await viewOpened(session, document)
    if (!('phase' in view)) await noteOffers(session)
    return view
  })
}

/** A sign-in for what no rule allows, such as a deletion, would be refused on its page. So nobody is asked about it. */
function assertNotForbidden(session: BrowserSession, { href }: URL) {
  if (!isSignInAddress(href)) return
  const actionClass = classOfAddresses(addressesIn(href).map((address) => plainPath(new URL(address).pathname)))
  if (!actionClass || decideAction(session.grant.actionRules, actionClass) !== 'deny') return
  record(session, actionClass, 'blocked', siteOf(href))
  throw new BrowserRefusal('ACTION_DENIED', { class: actionClass })
}

/** Whether nothing can hang on it: a page without a query, a search, or where a page has offered a link that only reads. */
async function onlyReads(session: BrowserSession, url: URL): Promise<boolean> {
  if (mayAct(url.href) || isOfferedDeed(session, url.href)) return false
  if (url.search === '' || isSearch(url.href)) return true
  return isOffered(session, withoutFragment(url.href))
}

/** Whether the agent gets nothing of the page that stands in the window. */
async function isClosedToAgent({ driver, isBarrierDue }: BrowserSession): Promise<boolean> {
  if (isBarrierDue) return true
  // Where none answers, there is none yet, or it hangs and is ended before the next one is loaded.
  const page = await callPage(driver, 'snapshot', []).catch(() => null)
  return page !== null && !page.error && page.signingIn === true
}

function readAddress({ services }: BrowserSession, address: unknown): URL {
  const url = typeof address === 'string' && address.length <= MAX_ADDRESS ? parseNavigable(address, services) : null
  if (!url) throw new BrowserRefusal('BAD_REQUEST', { message: 'url must be an https address' })
  return url
}
