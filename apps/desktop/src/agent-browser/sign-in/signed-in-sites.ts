/** Whether somebody has signed in on a site in this session. The hosts of one owner count as one site. */
import type { BrowserSession } from '../sessions/browser-session.ts'

export function hasSignedIn({ signedInSites }: BrowserSession, site: string): boolean {
  return [...signedInSites].some((other) => other === site || ownerOf(other) === ownerOf(site))
}

/** The last two parts of a name. Under "co.uk" that is too much, and costs the owner a question. */
function ownerOf(site: string): string {
  const host = site.replace(/:\d+$/, '')
  return /^[\d.]+$|^\[/.test(host) ? site : host.split('.').slice(-2).join('.')
}
