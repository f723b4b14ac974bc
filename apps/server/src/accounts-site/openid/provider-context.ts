/*
 * Declares the one object that the endpoints get as their first argument, so that they share its
 * stores, signer and limits, and holds the default limits.
 */
import type { RateLimit } from '../../accounts/limits.ts'
import type { OidcClient } from '../clients/entries.ts'
import type { OAuthContext } from '../openid-and-resources/oauth-context.ts'
import type { ResourceIssuer } from '../openid-and-resources/resource-issuer-interface.ts'
import type { AccessTokens } from './access-tokens.ts'
import type { OpenIdCodes } from './openid-codes.ts'
import type { Reauthentications } from './reauthentications.ts'
import type { OidcSigner } from './signer.ts'

/** What the endpoints work with, built once in `provider.ts`. */
export interface Provider extends OAuthContext {
  /**
   * Keyed by `client_id`.
   */
  clients: ReadonlyMap<string, OidcClient>
  signer: OidcSigner
  limits: OidcLimits
  codes: OpenIdCodes
  accessTokens: AccessTokens
  /**
   * `authorize` calls `finish` on a marker before it validates the request.
   */
  reauthentications: Reauthentications
  /** Null while there are no resource tokens. */
  resources: ResourceIssuer | null
}

export interface OidcLimits {
  tokenPerIp: RateLimit
  tokenPerClient: RateLimit
}

/**
 * Used when `createOidcProvider` is given no limits. Both windows last one minute.
 */
export const OIDC_LIMITS: OidcLimits = Object.freeze({
  tokenPerIp: { max: 300, windowMs: 60_000 },
  tokenPerClient: { max: 600, windowMs: 60_000 },
})
