/**
 * Finds the registry that keeps the record of a domain.
 *
 * IANA publishes the list of registries (RFC 9224). The server asks only addresses from this list, and of those only
 * public hosts over HTTPS.
 */
import { isPlainObject } from '../validate/checks.ts'

const LIST_URL = 'https://data.iana.org/rdap/dns.json'
const MAX_LIST_BYTES = 2 * 1024 * 1024
const LIST_TTL_MS = 24 * 60 * 60_000

/**
 * Names inside a network, IP addresses, and names that begin with a private IP address, since some domains resolve such
 * a name to that address.
 */
const UNSAFE_HOSTS = [
  /^[^.]*$/,
  /\.(local|internal)\.?$/,
  /^localhost/,
  /^\d+\.\d+\.\d+\.\d+$/,
  /^(127|10|192\.168|169\.254|0|172\.(1[6-9]|2\d|3[01]))\./,
]

export type FetchJson = (url: string, maxBytes: number) => Promise<unknown>

export function createRegistries(fetchJson: FetchJson, now: () => number) {
  let list: { services: unknown[]; arrivedAtMs: number } | undefined
  let underWay: Promise<unknown[]> | undefined

  /** Returns the address of the registry's record of a domain. */
  async function urlFor(domain: string): Promise<string> {
    return registryUrl(await currentServices(), domain)
  }

  /** Returns the list of registries, fetched again after a day. When that fails, the old list isn't used either. */
  async function currentServices(): Promise<unknown[]> {
    if (list && now() - list.arrivedAtMs < LIST_TTL_MS) return list.services
    underWay ??= fetchServices()
    return underWay
  }

  async function fetchServices(): Promise<unknown[]> {
    try {
      const file = await fetchJson(LIST_URL, MAX_LIST_BYTES)
      if (!isPlainObject(file) || !Array.isArray(file.services)) throw new Error('invalid IANA bootstrap')
      list = { services: file.services, arrivedAtMs: now() }
      return file.services
    } finally {
      underWay = undefined
    }
  }

  return { urlFor }
}

/** Each service is a list of top-level domains and a list of addresses. */
export function registryUrl(services: unknown[], domain: string): string {
  const topLevel = domain.slice(domain.lastIndexOf('.') + 1)
  const isTopLevel = (name: unknown) => typeof name === 'string' && name.toLowerCase() === topLevel
  const service = services.find(
    (entry): entry is [unknown[], unknown[]] =>
      Array.isArray(entry) && Array.isArray(entry[0]) && Array.isArray(entry[1]) && entry[0].some(isTopLevel),
  )
  if (!service) throw new Error('no RDAP registry for this domain')
  const base = service[1].map(checkedRegistryBase).find((url) => url !== null)
  if (!base) throw new Error('no secure RDAP registry endpoint')
  return `${base}domain/${domain}`
}

function checkedRegistryBase(text: unknown): string | null {
  const url = typeof text === 'string' ? URL.parse(text) : null
  if (url?.protocol !== 'https:' || url.port || UNSAFE_HOSTS.some((host) => host.test(url.hostname))) return null
  // Nothing but host and path: no user, no query, no fragment, not even an empty one.
  const isFolder = url.href === url.origin + url.pathname && url.pathname.endsWith('/')
  return isFolder ? url.href : null
}
