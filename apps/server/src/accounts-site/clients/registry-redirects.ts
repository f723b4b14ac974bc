/** The redirect URIs of clients: where the browser may be sent with a code. */
import { exactUrl, isRegistered } from '../../oauth/redirect-uris.ts'
import type { Client } from './entries.ts'
import { registryFault } from './registry-fault.ts'

/** Stands for the redirect URI of a native client, which listens on a port of the person's device. */
export const LOOPBACK = 'loopback'
const LOOPBACK_CALLBACK = 'http://127.0.0.1/callback'

export function redirectMatches({ kind, redirectUris }: Client, redirectUri: string): boolean {
  return isRegistered(redirectUri, kind === 'native' ? [LOOPBACK_CALLBACK] : redirectUris)
}

/** The origins from which the pages of a client are served. */
export function redirectOrigins({ kind, redirectUris }: Client): string[] {
  if (kind === 'native') return []
  return [...new Set(redirectUris.map((redirectUri) => new URL(redirectUri).origin))]
}

export function assertCanonicalHttps(value: unknown, name: string, { strict }: { strict: boolean }) {
  if (typeof value !== 'string' || !URL.canParse(value)) throw registryFault(`${name} is not an absolute URL`)
  const url = exactUrl(value)
  if (url?.protocol !== 'https:' || (strict && isUnfitForSecrets(url))) {
    throw registryFault(`${name} is not a canonical HTTPS URL`)
  }
}

function isUnfitForSecrets({ href, hostname }: URL): boolean {
  const isLoopback = /^(127\..*|(.*\.)?localhost|\[::1\])$/.test(hostname)
  return href.includes('#') || hostname.includes('*') || isLoopback
}
