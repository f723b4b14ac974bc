/** Where the browser may bring the answer to a connecting client: to an https address, or to a program on the device. */
import { exactUrl, isLoopback, isRegistered } from '../../oauth/redirect-uris.ts'

const MAX_LOOPBACK_LENGTH = 2048

export function isHostedRedirect(value: unknown): value is string {
  return exactUrl(value)?.protocol === 'https:' || isLoopbackRedirect(value)
}

export function isLoopbackRedirect(value: unknown): value is string {
  const url = exactUrl(value)
  if (!url || !isLoopback(url) || url.href.length > MAX_LOOPBACK_LENGTH) return false
  // A URL parser keeps a "?" or "#" with nothing behind it, and doesn't say so.
  return !url.href.includes('#') && url.href.includes('?') === (url.search !== '')
}

/** Whether a client with these registered redirects may be answered at `asked`. */
export function matchesRedirect(registered: readonly string[], asked: unknown): asked is string {
  return isHostedRedirect(asked) && isRegistered(asked, registered)
}
