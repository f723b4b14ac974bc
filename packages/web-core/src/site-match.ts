/**
 * Which site an address belongs to, by the Public Suffix List.
 *
 * The list is large, so nothing that a page needs at its start imports this file. Hosts are read as a browser reads them
 * before they are looked up: "127.1" is an address and no name, and "bücher.de" has one spelling only.
 */
import { getDomain } from 'tldts'
import { httpsOriginUrl } from './site-continuity/https-origin.ts'

/** A text with one of these holds more than a host: a port, a path, somebody's name. */
const BEYOND_A_HOST = /[\s/\\?#@:]/

/**
 * The domain that somebody has registered, or null. Whoever hands out names under a domain of their own, as hosting
 * services do, is the one who registered it.
 */
export function registeredSiteDomain(origin: string): string | null {
  const url = httpsOriginUrl(origin)
  return url && getDomain(url.hostname)
}

/**
 * The site that a login saved for this host belongs to, or null when it serves its exact origin alone. Names that a
 * hosting service hands out are sites of their own, since each is somebody else's.
 */
export function loginSiteDomain(hostname: string | null | undefined): string | null {
  const host = String(hostname ?? '')
  const url = BEYOND_A_HOST.test(host) ? null : URL.parse(`https://${host}`)
  return url && getDomain(url.hostname, { allowPrivateDomains: true })
}
