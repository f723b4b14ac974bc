/** The sites that the owner has named for a browser session, and whether an address is on one of them. */
import { MAX_SITES, SITE } from '@orvane-tavra/desktop-bridge'

const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']

export interface NavigableOptions {
  /** For tests: also pages of this computer that come without encryption. */
  allowInsecureLoopback?: boolean
}

/** Returns the sites in lower case, each once. */
export function normalizeAllowedHosts(list: unknown): string[] {
  if (!Array.isArray(list) || list.length < 1 || list.length > MAX_SITES) throw new TypeError('allowed sites required')
  const sites = list.map((entry) => {
    const site = typeof entry === 'string' ? entry.trim().toLowerCase() : ''
    if (!SITE.test(site)) throw new TypeError('invalid allowed site')
    return site
  })
  return [...new Set(sites)]
}

/** Returns the parsed address, or null when the browser may not visit it on any site. */
export function parseNavigable(address: unknown, { allowInsecureLoopback = false }: NavigableOptions = {}): URL | null {
  const url = typeof address === 'string' ? URL.parse(address) : null
  if (!url || url.username || url.password) return null
  if (url.protocol === 'https:') return url
  return allowInsecureLoopback && url.protocol === 'http:' && LOOPBACK.includes(url.hostname) ? url : null
}

export function isAllowedUrl(allowedHosts: readonly string[], address: unknown, options?: NavigableOptions): boolean {
  const url = parseNavigable(address, options)
  return url !== null && allowedHosts.some((site) => isOnSite(url, site))
}

function isOnSite(url: URL, site: string): boolean {
  const [, wildcard, host, port] = SITE.exec(site) ?? []
  if (!host) return false
  const urlPort = url.port || (url.protocol === 'https:' ? '443' : '80')
  if (port && Number(port) !== Number(urlPort)) return false
  return wildcard ? url.hostname.endsWith(`.${host}`) : url.hostname === host
}

/** Returns the host, with a port that isn't the usual one: all that audit, requests and lists ever say of an address. */
export function siteOf(address: unknown): string {
  const host = typeof address === 'string' ? URL.parse(address)?.host : ''
  return host?.toLowerCase().slice(0, 253) || 'unknown'
}
