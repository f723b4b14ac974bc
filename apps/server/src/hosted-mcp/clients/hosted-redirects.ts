/**
 * Where the browser may bring the answer to a connecting client: an https address, or a program on the person's own
 * device, which listens on any free port (RFC 8252, section 7.3).
 *
 * Addresses are compared as text, so each must be written as a URL parser would write it.
 */
import { isLoopback } from '../../accounts-site/resource-tokens/addresses.ts'

const MAX_LOOPBACK_LENGTH = 2048

export function isHostedRedirect(value: unknown): value is string {
  return plainUrl(value)?.protocol === 'https:' || isLoopbackRedirect(value)
}

export function isLoopbackRedirect(value: unknown): value is string {
  const url = plainUrl(value)
  if (!url || !isLoopback(url) || url.href.length > MAX_LOOPBACK_LENGTH) return false
  // A URL parser keeps a "?" or "#" with nothing behind it, and doesn't say so.
  return !url.href.includes('#') && url.href.includes('?') === (url.search !== '')
}

/** Whether a client with these registered redirects may be answered at `asked`. */
export function matchesRedirect(registered: readonly string[], asked: unknown): asked is string {
  if (!isHostedRedirect(asked)) return false
  return (
    registered.includes(asked) || (isLoopbackRedirect(asked) && registered.some((own) => isSameProgram(own, asked)))
  )
}

function isSameProgram(registered: string, asked: string): boolean {
  if (!isLoopbackRedirect(registered)) return false
  const [own, other] = [new URL(registered), new URL(asked)]
  own.port = other.port
  return own.href === other.href
}

function plainUrl(value: unknown): URL | null {
  const url = typeof value === 'string' ? URL.parse(value) : null
  return url && url.href === value && !url.username && !url.password ? url : null
}
