/**
 * Judges every request that a session's page makes, before it is sent.
 *
 * A page can act by itself. So nothing goes to a site that the owner hasn't named. What may change something goes only if it
 * is exactly what the agent's last action was to cause, or where a site leads from that. While the owner is at work in the
 * window, only the sites count.
 *
 * It answers at once, from what is known: no request waits for anything.
 */
import type { PageRequest } from '../driver/browser-driver.ts'
import { record } from '../gate/record-decision.ts'
import { namesAnotherChange, namesChange, SAFE_METHODS, urlRisk } from '../risk/risky-address.ts'
import type { JudgedClass } from '../rules/action-rules.ts'
import { isAllowedUrl, siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession, ChangeWindow } from '../sessions/browser-session.ts'
import { letThrough, withoutFragment } from './change-window.ts'
import { isSignInMessage } from './sign-in-message.ts'

/** A page tells of itself in these. Nobody waits for what comes of them. */
const REPORTS = ['ping', 'cspReport']

export function allowsRequest(session: BrowserSession, request: PageRequest): boolean {
  const { grant, services, changeWindow } = session
  const address = request.url.replace(/^ws(?=s?:)/i, 'http')
  if (!isAllowedUrl(grant.allowedHosts, address, services)) return block(session, 'read', request)
  const isPage = request.resourceType === 'mainFrame'
  if (session.handOver) {
    // She may sign in wherever she goes.
    if (isPage) session.handOver.sites.add(siteOf(address))
    if (!session.handOver.isGuarded) return true
  }

  if (changeWindow && isPage && !request.isRedirect) changeWindow.isOwnWay = true
  const nowMs = services.clock()
  const isChange = !SAFE_METHODS.includes(request.method.toUpperCase())
  const isRisky = isChange || urlRisk(address).risky || services.changeMemory.has(address)
  const isMeant = changeWindow !== null && nowMs <= changeWindow.untilMs && isAskedFor(changeWindow, request, isChange)
  // A link that looks harmless can place an order too, if that is what it was clicked for.
  if (isMeant && (isRisky || changeWindow.actionClass !== 'read')) {
    letThrough(changeWindow, request.url, nowMs)
    return true
  }
  if (!isRisky) return true
  if (isPage && isSignInMessage(request.bodyFields)) return true
  if (changeWindow && isPage && isWayOn(changeWindow, request, nowMs, isChange)) return true
  // With a token in the address, sites lead to their sign-in and back, often by way of another host.
  if (request.isRedirect && !isChange && !namesChange(address) && !services.changeMemory.has(address)) return true
  const isAction = isChange ? !REPORTS.includes(request.resourceType) : isPage || isNamedCall(request)
  if (isAction) noteRefusal(session, isPage && changeWindow !== null && nowMs <= changeWindow.answerUntilMs)
  return block(session, 'unknown', request)
}

/** A window for a site that nobody has named is taken for an advert, unless the clicked link itself leads there. */
export function noteRefusedWindow({ grant, services, changeWindow }: BrowserSession, url: string) {
  if (!changeWindow) return
  const isElsewhere = siteOf(url) !== 'unknown' && !isAllowedUrl(grant.allowedHosts, url, services)
  if (!isElsewhere || changeWindow.linkTarget === withoutFragment(url)) changeWindow.hasRefusedWindow = true
}

function isAskedFor(changeWindow: ChangeWindow, request: PageRequest, isChange: boolean): boolean {
  return isChange ? isExpectedChange(changeWindow, request) : changeWindow.linkTarget === withoutFragment(request.url)
}

/** The click was judged with this request in sight. A click that counts as reading changes nothing. */
function isExpectedChange({ expected, site, actionClass, isSignIn }: ChangeWindow, request: PageRequest): boolean {
  // Many pages add a token to their sign-in as they send it, and some send it by a script.
  const isOwnForm = isSignIn && ['mainFrame', 'xhr'].includes(request.resourceType)
  return (
    expected !== null &&
    actionClass !== 'read' &&
    site === siteOf(request.url) &&
    expected.method === request.method.toUpperCase() &&
    expected.url === withoutFragment(request.url) &&
    (isOwnForm || expected.bodyDigest === request.bodyDigest)
  )
}

/**
 * Whether a page goes on from a change that was let through. An order that was placed ends at an address such as
 * `/checkout/confirmed`, and a sign-in at `?code=`, be it by the site's answer, by a script or by a form that posts itself.
 *
 * Payments and sign-ins often lead over other sites. Nothing else does: a "Like" in a forum must not send money at the bank.
 */
function isWayOn(changeWindow: ChangeWindow, request: PageRequest, nowMs: number, isChange: boolean): boolean {
  const { answerUntilMs, site, actionClass, isSignIn, isOwnWay } = changeWindow
  const isPayment = actionClass === 'pay_buy'
  const isSameSite = site === siteOf(request.url)
  if (nowMs > answerUntilMs || !(isSameSite || isPayment || isSignIn)) return false
  // The address of a sign-in says where it leads, and somebody else may have written that.
  if (isSignIn && namesAnotherChange(request.url, true)) return false
  if (isChange) return mayPostItself(changeWindow, request)
  return (isSameSite && !isOwnWay) || !namesAnotherChange(request.url, isPayment)
}

/** A payment often goes to the buyer's bank and back, and a sign-in from the site that knows the login. */
function mayPostItself({ actionClass, isSignIn, sentTo }: ChangeWindow, { url, bodyFields }: PageRequest): boolean {
  const target = withoutFragment(url)
  const isPayment = actionClass === 'pay_buy' && !namesAnotherChange(url, true)
  if (sentTo.has(target) || !(isPayment || (isSignIn && isSignInMessage(bodyFields, true)))) return false
  sentTo.add(target)
  return true
}

/** Some sites place an order with no more than an address. */
function isNamedCall({ url, resourceType }: PageRequest): boolean {
  return resourceType === 'xhr' && namesChange(url)
}

export function noteRefusal(session: BrowserSession, isOnWay: boolean) {
  const { changeWindow, driver } = session
  // Pages count their visitors, or fetch what they show. That has nothing to do with a link that led there.
  const isOfPage = changeWindow?.actionClass === 'read' && changeWindow.fromUrl !== driver.url()
  if (session.lateRefusal === 'none') session.lateRefusal = isOfPage ? 'of_page' : 'of_action'
  if (isOfPage) return
  if (!changeWindow) return
  changeWindow.hasRefusedChange = true
  if (isOnWay) changeWindow.hasRefusedWay = true
}

/** A page can make up as many as it likes. */
const MAX_REFUSED_SITES = 100

/** Returns false, for whoever asks whether it may go. */
export function block(session: BrowserSession, actionClass: JudgedClass, { url }: PageRequest): false {
  const site = siteOf(url)
  const { refusedSites } = session
  if (!refusedSites.has(site) && refusedSites.size < MAX_REFUSED_SITES) {
    refusedSites.add(site)
    record(session, actionClass, 'blocked', site)
  }
  return false
}
