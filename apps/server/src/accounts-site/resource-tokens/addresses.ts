/** The URLs of resources, and the redirect URIs of clients that registered themselves. */
import { exactUrl, isLoopback } from '../../oauth/redirect-uris.ts'

const MAX_REDIRECT_URI_LENGTH = 2048

export function isResourceUrl(value: unknown): value is string {
  return plainUrl(value)?.protocol === 'https:'
}

export function isRedirectUri(value: unknown): value is string {
  const url = plainUrl(value)
  if (!url || url.href.length > MAX_REDIRECT_URI_LENGTH) return false
  return url.protocol === 'https:' || isLoopback(url)
}

function plainUrl(value: unknown): URL | null {
  const url = exactUrl(value)
  return url && !/[?#]/.test(url.href) ? url : null
}
