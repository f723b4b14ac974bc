/** The redirect URIs of clients: where the browser may be sent with a code. */
import type { Client } from './entries.ts'
import { registryFault } from './registry-fault.ts'

/** Stands for the redirect URI of a native client, which listens on a port of the person's device. */
export const LOOPBACK = 'loopback'
const LOOPBACK_CALLBACK = 'http://127.0.0.1/callback'

/** Whether the client is registered with this redirect URI, compared character by character. */
export function redirectMatches({ kind, redirectUris }: Client, redirectUri: string): boolean {
  if (kind !== 'native') return redirectUris.includes(redirectUri)
  const url = URL.parse(redirectUri)
  if (!url) return false
  // The operating system gives a native client whichever port is free.
  url.port = ''
  return url.href === LOOPBACK_CALLBACK
}

/** The origins from which the pages of a client are served. */
export function redirectOrigins({ kind, redirectUris }: Client): string[] {
  if (kind === 'native') return []
  return [...new Set(redirectUris.map((redirectUri) => new URL(redirectUri).origin))]
}

/** Redirect URIs are compared as text, so each must be written as a URL parser would write it. */
export function assertCanonicalHttps(value: unknown, name: string, { strict }: { strict: boolean }) {
  const url = typeof value === 'string' ? URL.parse(value) : null
  if (!url) throw registryFault(`${name} is not an absolute URL`)
  const isCanonical = url.href === value && url.protocol === 'https:' && url.username === '' && url.password === ''
  if (!isCanonical || (strict && isUnfitForSecrets(url))) throw registryFault(`${name} is not a canonical HTTPS URL`)
}

function isUnfitForSecrets({ href, hostname }: URL): boolean {
  const isLoopback = /^(127\..*|(.*\.)?localhost|\[::1\])$/.test(hostname)
  return href.includes('#') || hostname.includes('*') || isLoopback
}
