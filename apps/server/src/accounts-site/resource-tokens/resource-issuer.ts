/**
 * Tokens for resource servers of other people, such as their MCP servers.
 *
 * The programs that want such tokens register themselves. A person allows a program to use one resource. The resource
 * server asks here whether a token that it is shown is good. The OpenID Connect provider serves all these endpoints.
 */
import type { Answer } from '../../http/answers.ts'
import { ANYBODY, route } from '../../http/routes.ts'
import { invalidRequest, OAuthError } from '../../oauth/oauth-error.ts'
import { OIDC_SCOPES } from '../clients/entries.ts'
import { siteJson } from '../common/site-answers.ts'
import { publicDocument } from '../openid-and-resources/documents.ts'
import type { OAuthContext } from '../openid-and-resources/oauth-context.ts'
import type { ResourceIssuer, TokenParameters } from '../openid-and-resources/resource-issuer-interface.ts'
import { CONSENT_PATH, createConsent } from './consent/consent.ts'
import { CONSENT_STYLES_PATH, consentStyles } from './consent/consent-page.ts'
import { createDynamicClients, type DynamicClient } from './dynamic-clients.ts'
import { createFamilies } from './families.ts'
import { createGrants } from './grants.ts'
import { createRegistration } from './registration.ts'
import { createResourceCodes } from './resource-codes.ts'
import { RESOURCE_LIMITS, type ResourceContext, type ResourceLimits } from './resource-context.ts'
import type { OAuthResources } from './resources-file.ts'
import { createSweep } from './sweep.ts'
import { createTokenIntrospection } from './token-introspection.ts'

/** Where clients find the endpoints (RFC 8414). The hosted MCP endpoint has the same path on its own host. */
const RESOURCE_WELL_KNOWN = '/.well-known/oauth-authorization-server'

export function createOAuthResourceIssuer(
  oauth: OAuthContext,
  resources: OAuthResources,
  limits: ResourceLimits = RESOURCE_LIMITS,
): ResourceIssuer<DynamicClient> {
  const { accounts, issuer } = oauth
  const { db, now } = accounts
  const clients = createDynamicClients(db, now)
  const families = createFamilies(db)
  const codes = createResourceCodes(oauth)
  const sweep = createSweep(db, now, families)
  const context: ResourceContext = { ...oauth, resources, limits, clients, codes, families, sweep }
  const consent = createConsent(context)
  const grants = createGrants(context)
  const styles = consentStyles()

  /** The provider's own discovery document has these fields too. */
  const sharedFields = {
    registration_endpoint: `${issuer}/oidc/register`,
    introspection_endpoint: `${issuer}/oidc/introspect`,
    introspection_endpoint_auth_methods_supported: ['client_secret_basic'],
    grant_types_supported: ['authorization_code', 'refresh_token'],
    token_endpoint_auth_methods_supported: ['none', 'client_secret_basic', 'client_secret_post'],
    code_challenge_methods_supported: ['S256'],
  }
  const metadata = publicDocument({
    issuer,
    authorization_endpoint: `${issuer}/oidc/authorize`,
    token_endpoint: `${issuer}/oidc/token`,
    ...sharedFields,
    scopes_supported: resources.scopes,
    response_types_supported: ['code'],
  })

  function token(client: DynamicClient, asked: TokenParameters, basic: boolean): Answer {
    if (basic) {
      const headers = { 'www-authenticate': 'Basic realm="oidc"' }
      throw new OAuthError('invalid_client', 'this client is public and must not authenticate', 401, headers)
    }
    if (asked.client_secret !== undefined) {
      throw invalidRequest('this client is public and must not send a client_secret')
    }
    if (asked.grant_type === 'authorization_code') return siteJson(200, grants.exchangeCode(client, asked))
    if (asked.grant_type === 'refresh_token') return siteJson(200, grants.refresh(client, asked))
    const description = 'only authorization_code and refresh_token are supported'
    throw new OAuthError('unsupported_grant_type', description)
  }

  return {
    // biome-ignore format: a table reads by its columns
    routes: [
      route('GET',  RESOURCE_WELL_KNOWN,  ANYBODY, () => metadata),
      route('POST', '/oidc/register',     ANYBODY, createRegistration(context)),
      route('POST', '/oidc/introspect',   ANYBODY, createTokenIntrospection(context)),
      route('POST', CONSENT_PATH,         ANYBODY, consent.decide),
      route('GET',  CONSENT_STYLES_PATH,  ANYBODY, () => styles),
    ],
    discoveryFields: () => ({ ...sharedFields, scopes_supported: [...OIDC_SCOPES, ...resources.scopes] }),
    dynamicClient: clients.find,
    authorize: consent.ask,
    token,
  }
}
