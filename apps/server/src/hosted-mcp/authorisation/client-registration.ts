/*
 * Builds the function that registers a client and answers with its new id and the metadata that
 * was accepted. A call is counted against its network, then its redirects are checked, and only
 * then is the client stored. The count belongs to the returned function, so all its callers share
 * it.
 */
import { wholeNetworkOf } from '../../lib/network-of.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'
import { isPlainObject } from '../../validate/checks.ts'
import { shownName } from '../clients/client-name.ts'
import { MAX_CLIENT_NAME_LENGTH, MAX_REDIRECT_URIS } from '../clients/hosted-client.ts'
import { isHostedRedirect } from '../clients/hosted-redirects.ts'
import { createRateWindow } from './rate-windows.ts'
import type { RegisteredClients } from './registered-clients.ts'

/** Lets a client register itself (RFC 7591). It gets no secret. What it sends beside its redirects and name is ignored. */
export function createClientRegistration(clients: RegisteredClients, now: () => number) {
  const countRegistration = createRateWindow({ now, perMinute: 10, refusal: 'Too many client registrations' })

  return function register(body: unknown, address: string) {
    const network = wholeNetworkOf(address)
    // Comes before the body is looked at, so malformed registrations use up the allowance too.
    countRegistration(network)
    const { redirect_uris: redirectUris, client_name: name } = isPlainObject(body) ? body : {}
    if (!areRedirects(redirectUris)) {
      throw new OAuthError(
        'invalid_client_metadata',
        'redirect_uris must contain one to five exact HTTPS or loopback http URLs',
      )
    }
    // A name of which nothing is left after cleaning counts as missing, so the client still has
    // something to be shown as.
    const client = clients.add({ name: shownName(name, MAX_CLIENT_NAME_LENGTH) || 'MCP client', redirectUris }, network)
    return {
      client_id: client.id,
      client_name: client.name,
      redirect_uris: client.redirectUris,
      token_endpoint_auth_method: 'none',
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
    }
  }
}

function areRedirects(value: unknown): value is string[] {
  return Array.isArray(value) && value.length >= 1 && value.length <= MAX_REDIRECT_URIS && value.every(isHostedRedirect)
}
