/** The addresses that a client may be called back at. */
import type { Client } from './entries.ts'
import { registryFault } from './registry-fault.ts'

/** Stands for the address of a native client, which listens on a port of the person's own machine. */
export const LOOPBACK = 'loopback'
const LOOPBACK_CALLBACK = 'http://127.0.0.1/callback'

/** Whether a client may be sent to this address: one that it is registered with, character for character. */
export function redirectMatches({ kind, redirectUris }: Client, redirectUri: string): boolean {
  if (kind !== 'native') return redirectUris.includes(redirectUri)
  const url = URL.parse(redirectUri)
  if (!url) return false
  // The system gives a native client whichever port is free.
  url.port = ''
  return url.href === LOOPBACK_CALLBACK
}

/** Where the pages of a client are served. */
export function redirectOrigins({ kind, redirectUris }: Client): string[] {
  if (kind === 'native') return []
  return [...new Set(redirectUris.map((redirectUri) => new URL(redirectUri).origin))]
}

/** An address is compared as text, so it has to stand there as a URL parser would write it. */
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
