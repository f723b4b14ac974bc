/**
 * Clients that are known by the address of a document about them (OAuth Client ID Metadata Documents).
 *
 * The document shows that the client belongs to the site that serves it. So its redirects have to stay on that site,
 * unless they lead to a program on the person's own device.
 */
import { isIP } from 'node:net'
import { exactUrl } from '../../oauth/redirect-uris.ts'
import { isPlainObject } from '../../validate/checks.ts'
import { shownName } from './client-name.ts'
import type { FetchedDocument } from './fetch-client-metadata.ts'
import { type HostedClient, MAX_CLIENT_NAME_LENGTH, MAX_REDIRECT_URIS } from './hosted-client.ts'
import { isHostedRedirect, isLoopbackRedirect } from './hosted-redirects.ts'

const JSON_TYPE = /^application\/(?:[^;\s]+\+)?json(?![\w.+-])/i

/** Every client id that begins so is the address of a document, and is never looked up among registered clients. */
export function isClientMetadataId(clientId: unknown): clientId is string {
  return typeof clientId === 'string' && clientId.startsWith('https://')
}

/** Returns null unless the id names a document on a public site, written as a URL parser would write it. */
export function parseClientMetadataUrl(clientId: string): URL | null {
  const url = exactUrl(clientId)
  if (url?.protocol !== 'https:' || url.pathname === '/' || url.port || clientId.includes('#')) return null
  return isIP(url.hostname) === 0 && url.hostname.includes('.') ? url : null
}

/** Returns what the document says about the client. The message of a refusal is for the client. */
export function clientFromMetadataDocument(url: URL, { status, contentType, text }: FetchedDocument): HostedClient {
  if (status !== 200) throw new Error('client metadata document could not be fetched')
  if (!JSON_TYPE.test(contentType)) throw new Error('client metadata document must be JSON')
  const document = parseJson(text)
  if (!isPlainObject(document)) throw new Error('client metadata document must be a JSON object')
  if (document.client_id !== url.href) throw new Error('client metadata document client_id must equal its URL')
  if ('client_secret' in document || 'client_secret_expires_at' in document) {
    throw new Error('client metadata document must not hold a client secret')
  }
  const { token_endpoint_auth_method: authentication = 'none' } = document
  if (authentication !== 'none') {
    throw new Error('only public clients (token_endpoint_auth_method none) are supported')
  }
  const redirectUris = readRedirects(document.redirect_uris, url.origin)
  return { id: url.href, name: shownName(document.client_name, MAX_CLIENT_NAME_LENGTH) || url.hostname, redirectUris }
}

function readRedirects(redirects: unknown, origin: string): string[] {
  if (!Array.isArray(redirects) || redirects.length < 1 || redirects.length > MAX_REDIRECT_URIS) {
    throw new Error('redirect_uris must contain one to five URLs')
  }
  for (const redirect of redirects) {
    if (!isHostedRedirect(redirect)) throw new Error('redirect_uris must be exact HTTPS or loopback http URLs')
    if (!isLoopbackRedirect(redirect) && new URL(redirect).origin !== origin) {
      throw new Error('redirect_uris must be on the same origin as the client_id')
    }
  }
  return redirects
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('client metadata document is not valid JSON')
  }
}
