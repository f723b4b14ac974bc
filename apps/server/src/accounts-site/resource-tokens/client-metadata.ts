/** What a client says about itself when it registers (RFC 7591), checked field by field. Other fields are ignored. */

import { OAuthError } from '../../oauth/oauth-error.ts'
import type { PlainObject } from '../../validate/checks.ts'
import { isRedirectUri } from './addresses.ts'
import { isSelection } from './scope-selection.ts'

/**
 * A registration after the checks, with its defaults filled in, so that later code needn't deal
 * with omitted fields. Only the name can be missing, as null.
 */
export interface ClientMetadata {
  redirectUris: string[]
  scopes: string[]
  grantTypes: GrantType[]
  /** What the client calls itself. */
  name: string | null
}

export type GrantType = (typeof GRANT_TYPES)[number]

const GRANT_TYPES = ['authorization_code', 'refresh_token'] as const
const MAX_REDIRECT_URIS = 5
/** No control or format characters, which could make a name look like another, and no line breaks. */
const NAME = /^[^\p{C}\p{Zl}\p{Zp}]{1,100}$/u

/**
 * Throws at the first field that fails, so a client hears of one mistake at a time.
 * `offeredScopes` is both the default and the limit for the scopes.
 */
export function readClientMetadata(body: PlainObject, offeredScopes: readonly string[]): ClientMetadata {
  // An omitted or null method counts as "none".
  if ((body.token_endpoint_auth_method ?? 'none') !== 'none') {
    throw invalidMetadata('only public clients are registered (token_endpoint_auth_method "none")')
  }
  const redirectUris = readRedirectUris(body.redirect_uris)
  const grantTypes = readGrantTypes(body.grant_types)
  const { response_types: responseTypes } = body
  // Only a field that is left out skips this check. A null is refused, unlike in grant_types.
  const isCode = Array.isArray(responseTypes) && responseTypes.length === 1 && responseTypes[0] === 'code'
  if (responseTypes !== undefined && !isCode) throw invalidMetadata('response_types must be ["code"]')
  const scopes = readScopes(body.scope, offeredScopes)
  return { redirectUris, scopes, grantTypes, name: readName(body.client_name) }
}

export function invalidMetadata(description: string): OAuthError {
  return new OAuthError('invalid_client_metadata', description)
}

function readRedirectUris(value: unknown): string[] {
  const invalid = (description: string) => new OAuthError('invalid_redirect_uri', description)
  if (!Array.isArray(value) || value.length < 1 || value.length > MAX_REDIRECT_URIS) {
    throw invalid(`redirect_uris must hold 1 to ${MAX_REDIRECT_URIS} URIs`)
  }
  if (hasDuplicate(value)) throw invalid('redirect_uris contains a duplicate')
  if (!value.every(isRedirectUri)) {
    throw invalid(
      'each redirect URI must be a canonical https or loopback http URL without userinfo, query or fragment',
    )
  }
  return value
}

function readGrantTypes(value: unknown): GrantType[] {
  // A client gets the refresh_token grant only if it asks for it.
  if (value == null) return ['authorization_code']
  // The two may come in either order, but refresh_token alone is refused, since a refresh token
  // has to come from a code grant first.
  const isValid =
    Array.isArray(value) &&
    value.includes('authorization_code') &&
    value.every((type) => GRANT_TYPES.includes(type)) &&
    !hasDuplicate(value)
  if (!isValid) throw invalidMetadata('grant_types must be authorization_code, optionally with refresh_token')
  return value
}

function readScopes(value: unknown, offered: readonly string[]): string[] {
  // A copy, so that a change to the client's list can't reach the offered one.
  if (value === undefined) return [...offered]
  // A value that isn't a string becomes an empty list, which is no valid selection.
  const scopes = typeof value === 'string' ? value.split(' ') : []
  if (!isSelection(scopes, offered)) {
    throw invalidMetadata('scope must be a non-empty list of scopes this issuer offers')
  }
  return scopes
}

/**
 * NAME counts code points, so an emoji of one code point is one of the 100 characters. Spaces
 * alone pass, and the consent page then shows "No name given".
 */
function readName(value: unknown): string | null {
  if (value === undefined) return null
  if (typeof value !== 'string' || !NAME.test(value)) {
    throw invalidMetadata('client_name must be 1 to 100 printable characters')
  }
  return value
}

/**
 * Works on unchecked input, since a Set takes values of any type. Equal strings fall together: two
 * entries with one value give a size of 1, less than 2.
 */
function hasDuplicate(list: readonly unknown[]): boolean {
  return new Set(list).size < list.length
}
