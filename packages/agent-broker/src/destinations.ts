/**
 * Where a secret may be sent.
 *
 * A login goes to a web origin, an API secret to a host. Texts are compared exactly as they were reported and are never
 * normalised first. Names with a label in punycode are refused: they can look like another name, and when an agent uses a
 * secret nobody is there to notice.
 */
import { isPlainObject } from './field-checks.ts'
import { GrantValidationError } from './grant-validation-error.ts'
import type { Destination } from './records.ts'

/** What a wildcard host entry begins with. The rest is its base, and the entry stands for every name below that. */
export const WILDCARD = '*.'

/** "https://", the longest host name and a port. A body may bring a text of a megabyte, which nobody needs to parse. */
const MAX_ORIGIN_LENGTH = 'https://'.length + 253 + ':65535'.length
const HOST_LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/

/** Returns the origin of a web address, or null when the value isn't one that a secret may be sent to. */
export function destinationOrigin(value: unknown): string | null {
  const url = webUrl(value)
  return url && !isLookalike(url.hostname) ? url.origin : null
}

export function isHostName(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= 253 &&
    value.split('.').every((label) => HOST_LABEL.test(label)) &&
    !isLookalike(value)
  )
}

/** Says whether the value may stand in `allowedHosts`: a host name, or "*." and a domain of at least two labels. */
export function isAllowedHostEntry(value: unknown): value is string {
  if (typeof value !== 'string' || !value.startsWith(WILDCARD)) return isHostName(value)
  const base = value.slice(WILDCARD.length)
  return isHostName(base) && base.includes('.') && !isIpLike(base)
}

/** Says whether a list of `allowedHosts` covers a reported host. Invalid entries of the list cover nothing. */
export function hostAllowed(host: unknown, list: unknown): boolean {
  return isHostName(host) && Array.isArray(list) && list.some((entry) => covers(entry, host))
}

/** Says whether the child's list of `allowedHosts` reaches no host that the parent's list doesn't. */
export function hostListNarrows(parent: unknown, child: unknown): boolean {
  if (!Array.isArray(parent) || !Array.isArray(child) || child.length === 0) return false
  return child.every((inner) => isAllowedHostEntry(inner) && parent.some((outer) => covers(outer, inner)))
}

export function assertDestination(destination: unknown): Destination {
  if (!isDestination(destination)) throw new GrantValidationError('destination is invalid')
  return destination
}

/** The release rule: says whether the secret of an item may be sent to a destination. */
export function destinationMatchesMaterial(destination: unknown, material: unknown): boolean {
  if (!isDestination(destination)) return false
  const { kind, origin, endpoint } = (material ?? {}) as Record<string, unknown>
  // No text is both an origin and a host name, so the value also says which of the two the destination is.
  if (kind === 'login') return destinationOrigin(origin) === destination.value
  if (kind === 'api_secret') return webUrl(endpoint)?.hostname === destination.value
  return false
}

/** Says whether the text is an origin as `destinationOrigin` writes it: no path, no slash at the end, no default port. */
export function isExactOrigin(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_ORIGIN_LENGTH && destinationOrigin(value) === value
}

export function isDestination(value: unknown): value is Destination {
  if (!isPlainObject(value) || Object.keys(value).sort().join() !== 'type,value') return false
  if (value.type === 'origin') return isExactOrigin(value.value)
  return value.type === 'host' && isHostName(value.value)
}

/**
 * `name` is a valid host name or entry. A wildcard covers what ends with a dot and its base: never the base itself, and
 * never an address, since no base ends in a number.
 */
function covers(entry: unknown, name: string): boolean {
  if (!isAllowedHostEntry(entry)) return false
  return entry.startsWith(WILDCARD) ? name.endsWith(entry.slice(1)) : entry === name
}

function webUrl(value: unknown): URL | null {
  const url = typeof value === 'string' ? URL.parse(value) : null
  if (!url || !['https:', 'http:'].includes(url.protocol)) return null
  return url.username || url.password ? null : url
}

/** The URL parser turns every internationalised name into punycode, so this finds those too. */
function isLookalike(host: string): boolean {
  return host.split('.').some((label) => label.startsWith('xn--'))
}

function isIpLike(host: string): boolean {
  return /(?:^|\.)[0-9]+$/.test(host)
}
