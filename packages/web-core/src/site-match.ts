/**
 * Which site an address belongs to, by the Public Suffix List.
 *
 * The list is large, so nothing that a page needs at its start imports this file. Before a host is looked up, it is
 * read as a browser reads it: "127.1" is an IP address and not a name, and "bücher.de" becomes "xn--bcher-kva.de".
 */
import { getDomain } from 'tldts'
import { httpsOriginUrl } from './site-continuity/https-origin.ts'

/** A text with one of these characters holds more than a host: a port, a path or a user name. */
const BEYOND_A_HOST = /[\s/\\?#@:]/

/**
 * Returns the registered domain that an HTTPS origin belongs to, or null. For a name under a hosting service, such as
 * "ada.github.io", that is the domain of the hosting service.
 */
export function registeredSiteDomain(origin: string): string | null {
  const url = httpsOriginUrl(origin)
  return url && getDomain(url.hostname)
}

/**
 * Returns the site that a login saved for this host belongs to, or null when the login serves its exact origin alone.
 * Each name under a hosting service, such as "ada.github.io", is a site of its own, since it belongs to somebody else.
 */
export function loginSiteDomain(hostname: string | null | undefined): string | null {
  const host = String(hostname ?? '')
  const url = BEYOND_A_HOST.test(host) ? null : URL.parse(`https://${host}`)
  return url && getDomain(url.hostname, { allowPrivateDomains: true })
}
