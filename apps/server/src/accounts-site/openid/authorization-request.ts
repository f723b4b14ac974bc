/**
 * What a relying party may ask for at the authorization endpoint.
 *
 * A faulty request gets an error as its answer. The browser is never sent on, since the address in such a request may
 * not belong to the client.
 */

import { invalidRequest, OAuthError } from '../../oauth/oauth-error.ts'
import { isChallenge } from '../../oauth/pkce.ts'
import type { OidcClient } from '../clients/entries.ts'
import { isOpaque, isState, type Parameters } from '../openid-and-resources/parameters.ts'

/** Carries the marker of a request that has been to the sign-in page and back. */
export const REAUTH_PARAM = 'ot_reauth'

export const AUTHORIZATION_KEYS = [
  'client_id',
  'redirect_uri',
  'response_type',
  'scope',
  'state',
  'nonce',
  'code_challenge',
  'code_challenge_method',
  'response_mode',
  'prompt',
  'max_age',
  'request',
  'request_uri',
  'registration',
  'claims',
  'acr_values',
  'id_token_hint',
  REAUTH_PARAM,
] as const

export type AuthorizationParameters = Parameters<(typeof AUTHORIZATION_KEYS)[number]>

export interface AuthorizationRequest {
  clientId: string
  redirectUri: string
  challenge: string
  scope: string
  state: string
  nonce: string | null
  /** "none": nobody may be asked anything. "login": the person has to sign in again. */
  prompt: 'none' | 'login' | undefined
  /** How many seconds ago, at most, the person may have signed in. */
  maxAge: number | undefined
}

export function readAuthorizationRequest(
  asked: AuthorizationParameters,
  clients: ReadonlyMap<string, OidcClient>,
): AuthorizationRequest {
  const { client_id: clientId = '', redirect_uri: redirectUri = '', code_challenge: challenge } = asked
  const { scope = '', state, nonce, prompt, max_age: maxAge } = asked
  const client = clients.get(clientId)
  if (!client) throw invalidRequest('unknown client_id')
  if (!client.redirectUris.includes(redirectUri)) throw invalidRequest('redirect_uri is not registered for this client')
  if (asked.code_challenge_method !== 'S256' || !isChallenge(challenge)) {
    throw invalidRequest('PKCE with S256 is required')
  }
  assertNothingUnsupported(asked)
  if (asked.response_type !== 'code') {
    throw new OAuthError('unsupported_response_type', 'only response_type=code is supported')
  }
  if (!isScope(scope, client)) {
    throw new OAuthError('invalid_scope', 'scope must include openid and only scopes registered for this client')
  }
  if (!isState(state)) throw invalidRequest('state is required')
  if (nonce !== undefined && !/^[!-~]{8,512}$/.test(nonce)) {
    throw invalidRequest('nonce must be 8-512 visible ASCII characters')
  }
  if ((asked.response_mode ?? 'query') !== 'query') throw invalidRequest('only response_mode=query is supported')
  if (prompt !== undefined && prompt !== 'none' && prompt !== 'login') {
    throw invalidRequest('prompt must be none or login')
  }
  if (maxAge !== undefined && !/^\d{1,10}$/.test(maxAge)) {
    throw invalidRequest('max_age must be a non-negative integer')
  }
  const marker = asked[REAUTH_PARAM]
  if (marker !== undefined && !isOpaque(marker)) throw invalidRequest('invalid re-authentication marker')

  return {
    clientId,
    redirectUri,
    challenge,
    scope,
    state,
    nonce: nonce ?? null,
    prompt,
    maxAge: maxAge === undefined ? undefined : Number(maxAge),
  }
}

function assertNothingUnsupported(asked: AuthorizationParameters) {
  if (asked.request !== undefined) {
    throw new OAuthError('request_not_supported', 'request objects are not supported')
  }
  if (asked.request_uri !== undefined) {
    throw new OAuthError('request_uri_not_supported', 'request_uri is not supported')
  }
  if (asked.registration !== undefined) {
    throw new OAuthError('registration_not_supported', 'registration is not supported')
  }
  if (asked.claims !== undefined) throw invalidRequest('the claims parameter is not supported')
  if (asked.acr_values !== undefined) throw invalidRequest('acr_values is not supported')
  if (asked.id_token_hint !== undefined) throw invalidRequest('id_token_hint is not supported')
}

function isScope(scope: string, client: OidcClient): boolean {
  const scopes = scope.split(' ')
  const isUnique = new Set(scopes).size === scopes.length
  return isUnique && scopes.includes('openid') && scopes.every((item) => client.scopes.includes(item))
}
