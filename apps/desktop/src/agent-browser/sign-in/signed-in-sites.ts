/** Whether somebody has signed in on a site in this session. The hosts of one owner count as one site. */
import type { BrowserSession } from '../sessions/browser-session.ts'

export function hasSignedIn({ signedInSites }: BrowserSession, site: string): boolean {
  return [...signedInSites].some((other) => isSameOwner(other, site))
}

export const isSameOwner = (one: string, other: string) => one === other || ownerOf(one) === ownerOf(other)

/** The last two parts of a name, or three where it ends like "co.uk". */
function ownerOf(site: string): string {
  const host = site.replace(/:\d+$/, '')
  if (/^[\d.]+$|^\[/.test(host)) return site
  return host
    .split('.')
    .slice(/\.(?:com?|org?|net?|gov?|ac|edu)\.\w{2}$/.test(host) ? -3 : -2)
    .join('.')
}
