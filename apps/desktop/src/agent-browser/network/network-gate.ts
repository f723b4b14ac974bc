/**
 * Judges every request that a session's page makes, before it is sent.
 *
 * A page can act by itself. So nothing goes to a site that the owner hasn't named. What may change something goes only if it
 * is exactly what the agent's last action was to cause, or what a site answers to that. While the owner is at work in the
 * window, only the sites count.
 *
 * It answers at once, from what is known: no request waits for anything.
 */
import type { PageRequest } from '../driver/browser-driver.ts'
import { record } from '../gate/record-decision.ts'
import { namesChange, SAFE_METHODS, urlRisk } from '../risk/risky-address.ts'
import type { JudgedClass } from '../rules/action-rules.ts'
import { isAllowedUrl, siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession, ChangeWindow } from '../sessions/browser-session.ts'
import { letThrough, withoutFragment } from './change-window.ts'

/** A page tells of itself in these. Nobody waits for what comes of them. */
const REPORTS = ['ping', 'cspReport']

export function allowsRequest(session: BrowserSession, request: PageRequest): boolean {
  const { grant, services, changeWindow } = session
  const address = request.url.replace(/^ws(?=s?:)/i, 'http')
  if (!isAllowedUrl(grant.allowedHosts, address, services)) return block(session, 'read', request)
  if (session.handOver) return true

  // The page goes its own way, and no longer where the site's answer leads.
  if (changeWindow && request.resourceType === 'mainFrame' && !request.isRedirect) changeWindow.answerUntilMs = 0
  const nowMs = services.clock()
  const isChange = !SAFE_METHODS.includes(request.method.toUpperCase())
  const isRisky = isChange || urlRisk(address).risky || services.changeMemory.has(address)
  const isMeant = changeWindow !== null && nowMs <= changeWindow.untilMs && isAskedFor(changeWindow, request, isChange)
  // A link that looks harmless can place an order too, if that is what it was clicked for.
  if (isMeant && (isRisky || changeWindow.actionClass !== 'read')) {
    letThrough(changeWindow, nowMs)
    return true
  }
  if (!isRisky) return true
  if (changeWindow && !isChange && isAnswer(changeWindow, request, nowMs)) return true
  // With a token in the address, sites lead to their sign-in and back, often by way of another host.
  if (request.isRedirect && !isChange && !namesChange(address) && !services.changeMemory.has(address)) return true
  const isAction = isChange ? !REPORTS.includes(request.resourceType) : request.resourceType === 'mainFrame'
  if (changeWindow && isAction) changeWindow.hasRefusedChange = true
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
function isExpectedChange({ expected, site, actionClass }: ChangeWindow, request: PageRequest): boolean {
  return (
    expected !== null &&
    actionClass !== 'read' &&
    site === siteOf(request.url) &&
    expected.method === request.method.toUpperCase() &&
    expected.url === withoutFragment(request.url) &&
    expected.bodyDigest === request.bodyDigest
  )
}

/** An order that was placed ends at an address such as `/checkout/confirmed`, and a sign-in at `?code=`. */
function isAnswer({ answerUntilMs, site }: ChangeWindow, request: PageRequest, nowMs: number): boolean {
  return nowMs <= answerUntilMs && request.resourceType === 'mainFrame' && site === siteOf(request.url)
}

/** A page can make up as many as it likes. */
const MAX_REFUSED_SITES = 100

function block(session: BrowserSession, actionClass: JudgedClass, { url }: PageRequest): false {
  const site = siteOf(url)
  const { refusedSites } = session
  if (!refusedSites.has(site) && refusedSites.size < MAX_REFUSED_SITES) {
    refusedSites.add(site)
    record(session, actionClass, 'blocked', site)
  }
  return false
}
