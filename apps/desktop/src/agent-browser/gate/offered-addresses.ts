/** Which addresses the pages of a session have offered, as links that only read or that do something. */

import { classifyAction, namesDeed } from '../classifier/classify-action.ts'
import { withoutFragment } from '../network/change-window.ts'
import type { OfferedLink } from '../page/page-answers.ts'
import { callPage } from '../page/page-controller.ts'
import { siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { isSameOwner } from '../sign-in/signed-in-sites.ts'
import { createDeclinedDeeds } from './declined-deeds.ts'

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
    // An address without a query is only worth a note if it does something.
    if (!address.includes('?') && !isDeed({ ...link, page })) continue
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
  const isByPeople =
    offer.isByPeople || !isOwnLink(session, address, offer.site) || session.written.hasPartOfLink(values)
  return classifyAction({ ...offer, isByPeople, kind: 'click', tag: 'a' }) === 'read'
}

/** Whether a link does something that only its label tells of, as "Buy now" does. */
function isDeed({ label, ...link }: OfferedLink & Pick<Offer, 'page'>): boolean {
  const classOf = (name: string) => classifyAction({ ...link, label: name, kind: 'click', tag: 'a' })
  const isRisky = ['pay_buy', 'delete'].includes(classOf(label)) || (classOf(label) === 'unknown' && namesDeed(label))
  return isRisky && classOf('Details') === 'read'
}

/** Whether the agent would do by the address what the owner is asked about when it clicks the link. */
export function isOfferedDeed({ offers }: BrowserSession, url: string): boolean {
  const deeds = createDeclinedDeeds()
  for (const [address, { page }] of offers) {
    if (!address.includes('?')) deeds.add({ method: 'GET', url: address }, new URL(page.path, address).href)
  }
  return deeds.has({ method: 'GET', url })
}

/** Whether the site itself may lead there. A forum has no say in a bank, and the agent may have written the link itself. */
export function isOwnLink({ written }: BrowserSession, address: string, site: string): boolean {
  // It may have written no more than the end of the address, and sites add parameters of their own.
  const parameters = new URL(address).search.slice(1).split(/[&;]/)
  return isSameOwner(site, siteOf(address)) && !written.hasPartOfLink(parameters)
}
