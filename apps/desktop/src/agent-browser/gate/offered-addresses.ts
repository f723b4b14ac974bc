/** Which addresses with a query the pages of a session have offered as links that only read. */

import { decoded } from '../classifier/acting-address.ts'
import { classifyAction } from '../classifier/classify-action.ts'
import { withoutFragment } from '../network/change-window.ts'
import type { OfferedLink } from '../page/page-answers.ts'
import { callPage } from '../page/page-controller.ts'
import { siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { isSameOwner } from '../sign-in/signed-in-sites.ts'

export interface Offer extends OfferedLink {
  /** The page on which the link stands. */
  page: { path: string }
  site: string
}

/** More than an agent reads in a day. The oldest go first. */
const MAX_OFFERS = 5000

/** Remembers what the page in the window offers. A page that doesn't answer offers nothing. */
export async function noteOffers({ driver, offers }: BrowserSession): Promise<void> {
  const site = siteOf(driver.url())
  const page = await callPage(driver, 'links', []).catch(() => null)
  if (!page || page.error) return
  for (const link of page.links) {
    const address = withoutFragment(link.hrefFull)
    // The site may well have a link of its own to what somebody else has written of.
    if (offers.get(address)?.isByPeople !== false) offers.set(address, { ...link, site, page: { path: page.path } })
  }
  for (const address of offers.keys()) {
    if (offers.size <= MAX_OFFERS) break
    offers.delete(address)
  }
}

export async function isOffered(session: BrowserSession, address: string): Promise<boolean> {
  const { offers } = session
  // The page may have come by a click, or have more on it by now.
  if (!offers.has(address)) await noteOffers(session)
  const offer = offers.get(address)
  if (!offer) return false
  // Sites also put into their links what somebody has typed.
  const values = [...new URL(address).searchParams.values()].filter((value) => value.length > 3)
  const isByPeople = offer.isByPeople || !isOwnLink(session, address, offer.site) || isByAgent(session, values)
  return classifyAction({ ...offer, isByPeople, kind: 'click', tag: 'a' }) === 'read'
}

/** Whether the site itself may lead there. A forum has no say in a bank, and the agent may have written the link itself. */
export function isOwnLink(session: BrowserSession, address: string, site: string): boolean {
  const { pathname, search } = new URL(address)
  return isSameOwner(site, siteOf(address)) && (search === '' || !isByAgent(session, [pathname + search]))
}

function isByAgent({ written }: BrowserSession, texts: string[]): boolean {
  const asKept = texts.flatMap((text) => [text, decoded(text)]).map((text) => text.replace(/\s+/g, '').toLowerCase())
  return written.hasAny(asKept, '')
}
