/** What a client asks for when it sends a person's browser here. A faulty request never sends the browser on. */
import { invalidRequest, OAuthError } from '../../oauth/oauth-error.ts'
import { isChallenge } from '../../oauth/pkce.ts'
import { isRegistered } from '../../oauth/redirect-uris.ts'
import { isState, readParameters } from '../openid-and-resources/parameters.ts'
import { isRedirectUri } from './addresses.ts'
import type { DynamicClient } from './dynamic-clients.ts'
import type { OAuthResources } from './resources-file.ts'
import { isSelection } from './scope-selection.ts'

/**
 * The checked form of the request: scopes holds names that both the resource offers and the client
 * registered.
 */
export interface ResourceRequest {
  redirectUri: string
  state: string
  challenge: string
  resource: string
  scopes: string[]
  /** Whether the client wants an answer without the person being asked. */
  silent: boolean
}

/**
 * The list also names parameters that are not supported, such as request, request_uri and max_age,
 * because the reader below must see them to refuse them.
 */
const PARAMETERS = [
  'client_id',
  'redirect_uri',
  'response_type',
  'scope',
  'state',
  'code_challenge',
  'code_challenge_method',
  'resource',
  'prompt',
  'max_age',
  'response_mode',
  'request',
  'request_uri',
] as const

/**
 * Checks the redirect URI first, then the protocol parameters, then resource and scope, and throws
 * at the first fault. The caller gets either a complete request or an OAuthError.
 */
export function readResourceRequest(
  query: URLSearchParams,
  client: DynamicClient,
  { resources }: OAuthResources,
): ResourceRequest {
  const asked = readParameters(query, PARAMETERS)
  const { redirect_uri: redirectUri, state, code_challenge: challenge, prompt } = asked
  if (!isRedirectUri(redirectUri) || !isRegistered(redirectUri, client.redirectUris)) {
    throw invalidRequest('redirect_uri is not registered for this client')
  }
  if (asked.request !== undefined) {
    throw new OAuthError('request_not_supported', 'request objects are not supported')
  }
  if (asked.request_uri !== undefined) {
    throw new OAuthError('request_uri_not_supported', 'request_uri is not supported')
  }
  if (asked.response_type !== 'code') {
    throw new OAuthError('unsupported_response_type', 'only response_type=code is supported')
  }
  if (asked.code_challenge_method !== 'S256' || !isChallenge(challenge)) {
    throw invalidRequest('PKCE with S256 is required')
  }
  if (!isState(state)) throw invalidRequest('state is required')
  // Leaving response_mode out means the same as "query", while max_age is refused whatever its
  // value.
  if ((asked.response_mode ?? 'query') !== 'query') throw invalidRequest('only response_mode=query is supported')
  if (asked.max_age !== undefined) throw invalidRequest('max_age is not supported for resource tokens')

  const resource = asked.resource ?? ''
  const offered = resources.get(resource)?.scopes
  if (!offered) {
    throw new OAuthError('invalid_target', 'resource is required and must be a resource this issuer serves')
  }
  // Keeps the scopes that both sides know, in the order of the resource. If the resource offers
  // read and write and the client registered plan and read, allowed is read alone: a request
  // without scope gets read, and one for write is refused.
  const allowed = offered.filter((scope) => client.scopes.includes(scope))
  const scopes = asked.scope?.split(' ') ?? allowed
  // Applies to the default as well, so a client that shares no scope with the resource is refused
  // instead of getting a grant for nothing. Two blanks in a row leave an empty name after the
  // split, which is not among the allowed ones.
  if (!isSelection(scopes, allowed)) {
    const description = 'scope must be a non-empty list of scopes this resource offers and this client registered'
    throw new OAuthError('invalid_scope', description)
  }
  // No prompt gives silent false, "none" gives true, and a value without "none", such as "login",
  // is refused on the next line.
  const silent = prompt?.split(' ').includes('none') ?? false
  if (prompt !== undefined && !silent) throw invalidRequest('prompt is not supported for resource tokens')
  return { redirectUri, state, challenge, resource, scopes, silent }
}
