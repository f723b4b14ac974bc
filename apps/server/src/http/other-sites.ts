import type { IncomingHttpHeaders } from 'node:http'

/**
 * Whether the page of another website sends this request. `ownOrigins` are those of our own pages.
 *
 * Browsers ask nobody before a page posts plain text or a form to another site. It can't read the answer, but it could
 * use up the attempts of everybody in its visitor's network.
 */
export function isFromOtherSite(headers: IncomingHttpHeaders, ownOrigins: readonly unknown[]): boolean {
  const { origin, host, 'sec-fetch-site': site } = headers
  // The browser itself says so, and no page can change it. "none" is what no website has caused.
  if (site === 'same-origin' || site === 'none') return false
  // Programs send neither header. A page that hides where it is from sends "null".
  if (origin === undefined || origin === 'null') return origin === 'null' || site !== undefined
  const page = URL.parse(origin)
  // Apps and browser extensions have schemes of their own, which no website can have.
  const isWebsite = !page || /^https?:$/.test(page.protocol)
  // People may use addresses that no setting names, such as that of a tunnel.
  return isWebsite && page?.host !== host && !ownOrigins.includes(origin)
}
