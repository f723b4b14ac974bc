/** The URLs of resources, and the redirect URIs of clients that registered themselves. */
import { isLoopbackName } from '@orvane-tavra/agent-broker'

const MAX_REDIRECT_URI_LENGTH = 2048

export function isResourceUrl(value: unknown): value is string {
  return plainUrl(value)?.protocol === 'https:'
}

export function isRedirectUri(value: unknown): value is string {
  const url = plainUrl(value)
  if (!url || url.href.length > MAX_REDIRECT_URI_LENGTH) return false
  return url.protocol === 'https:' || isLoopback(url)
}

/** Ignores the port of a program on the person's device, which listens on any free one (RFC 8252, section 7.3). */
export function isRegisteredRedirect(redirectUri: unknown, registered: readonly string[]): redirectUri is string {
  if (!isRedirectUri(redirectUri)) return false
  const asked = new URL(redirectUri)
  const isSameProgram = ({ protocol, hostname, pathname }: URL) =>
    protocol === 'http:' && hostname === asked.hostname && pathname === asked.pathname
  return registered.some((own) => own === redirectUri || (isLoopback(asked) && isSameProgram(new URL(own))))
}

export function isLoopback({ protocol, hostname }: URL): boolean {
  return protocol === 'http:' && isLoopbackName(hostname)
}

/** Addresses are compared as text, so each must be written as a URL parser would write it. */
function plainUrl(value: unknown): URL | null {
  const url = typeof value === 'string' ? URL.parse(value) : null
  if (!url || url.href !== value || url.username || url.password || /[?#]/.test(url.href)) return null
  return url
}
