/**
 * The account as an OpenID Connect provider: registered relying parties sign people in with it.
 *
 * Relying parties learn who somebody is and nothing else. Their codes and access tokens are valid only as long as the
 * person's session on the accounts site.
 */
import type { IncomingMessage } from 'node:http'
import type { AccountService } from '../../accounts/account-service.ts'
import type { Answer } from '../../http/answers.ts'
import { ANYBODY, findRoute, route } from '../../http/routes.ts'
import { isExactOrigin } from '../../lib/environment.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'
import type { ClientRegistry } from '../clients/client-registry.ts'
import { publicDocument } from '../openid-and-resources/documents.ts'
import {
  createOAuthContext,
  type EmailOf,
  type OAuthRequest,
  type OAuthRoute,
} from '../openid-and-resources/oauth-context.ts'
import { oauthFailures } from '../openid-and-resources/oauth-failures.ts'
import type { ResourceLimits } from '../resource-tokens/resource-context.ts'
import { createOAuthResourceIssuer } from '../resource-tokens/resource-issuer.ts'
import type { OAuthResources } from '../resource-tokens/resources-file.ts'
import { createAccessTokens } from './access-tokens.ts'
import { authorize } from './authorize.ts'
import { discoveryDocument } from './discovery.ts'
import { createOpenIdCodes } from './openid-codes.ts'
import { OIDC_LIMITS, type OidcLimits, type Provider } from './provider-context.ts'
import { createReauthentications } from './reauthentications.ts'
import type { OidcSigner } from './signer.ts'
import { answerToken } from './token-endpoint.ts'
import { readUserinfo } from './userinfo.ts'

/** What the operator sets. Only a program that hosts the server itself can set the fields after `resources`. */
export interface OidcConfig {
  /** The origin of the accounts site. */
  issuer: string
  /** Its `oidcClients` are the relying parties. */
  registry: ClientRegistry
  signer: OidcSigner
  /** The outside resource servers that tokens are issued for. */
  resources?: OAuthResources | null
  /** Returns the email address that relying parties learn, if it isn't the account's own. */
  emailOf?: EmailOf
  limits?: OidcLimits
  resourceLimits?: ResourceLimits
  log?: (line: string) => void
}

interface OidcProviderOptions extends OidcConfig {
  accounts: AccountService
  csrfKey: Uint8Array
}

interface ProviderRequest extends OAuthRequest {
  /** The protocol by which the caller reaches this server or the trusted proxy in front of it. */
  protocol: 'http' | 'https'
}

export type OidcProvider = ReturnType<typeof createOidcProvider>

export function isOidcPath(path: string): boolean {
  return path === '/.well-known/openid-configuration' || path.startsWith('/oidc/')
}

export function createOidcProvider({
  accounts,
  issuer,
  csrfKey,
  registry: { oidcClients: clients = new Map() },
  signer,
  emailOf,
  limits = OIDC_LIMITS,
  resources: configured,
  resourceLimits,
  log,
}: OidcProviderOptions) {
  if (!isExactOrigin(issuer)) throw new Error('the OIDC issuer must be an exact origin')
  const { db, now } = accounts
  const context = createOAuthContext({ accounts, issuer, csrfKey, emailOf })
  const resources = configured ? createOAuthResourceIssuer(context, configured, resourceLimits) : null
  const provider: Provider = {
    ...context,
    clients,
    signer,
    limits,
    codes: createOpenIdCodes(context),
    accessTokens: createAccessTokens(db, now),
    reauthentications: createReauthentications(db, now),
    resources,
  }
  const { protocol, host } = new URL(issuer)
  const discovery = publicDocument(discoveryDocument(issuer, resources))
  const keys = publicDocument({ keys: [signer.jwk] })

  /** A client that registered itself needs the person's consent. A relying party with the same id comes first. */
  function answerAuthorize(asked: OAuthRequest) {
    const clientId = asked.query.get('client_id') ?? ''
    const dynamicClient = clients.has(clientId) ? null : resources?.dynamicClient(clientId)
    return dynamicClient ? resources!.authorize(asked, dynamicClient) : authorize(provider, asked)
  }

  // biome-ignore format: a table reads by its columns
  const routes: readonly OAuthRoute[] = [
    route('GET',  '/.well-known/openid-configuration',  ANYBODY, () => discovery),
    route('GET',  '/oidc/jwks',                         ANYBODY, () => keys),
    route('GET',  '/oidc/authorize',                    ANYBODY, answerAuthorize),
    route('POST', '/oidc/token',                        ANYBODY, (asked: OAuthRequest) => answerToken(provider, asked)),
    route('GET',  '/oidc/userinfo',                     ANYBODY, (asked: OAuthRequest) => readUserinfo(provider, asked)),
    ...(resources?.routes ?? []),
  ]
  const answerFailure = oauthFailures(log)

  /**
   * Whether the provider answers this request. Some of its paths exist in other services too. These belong to the
   * provider only on the host of the accounts site.
   */
  function owns(path: string, { headers }: IncomingMessage): boolean {
    return isOidcPath(path) || (headers.host?.toLowerCase() === host && findRoute(routes, path) !== undefined)
  }

  async function answerRoute(path: string, asked: ProviderRequest): Promise<Answer> {
    if (protocol === 'https:' && asked.protocol !== 'https') {
      throw new OAuthError('invalid_request', 'HTTPS is required', 403)
    }
    const found = findRoute(routes, path)
    if (!found) throw new OAuthError('not_found', undefined, 404)
    if (asked.request.method !== found.method) {
      throw new OAuthError('invalid_request', 'method not allowed', 405, { allow: found.method })
    }
    return found.handle(asked)
  }

  async function answer(path: string, asked: ProviderRequest): Promise<Answer> {
    const given = await answerRoute(path, asked).catch(answerFailure)
    // Answers to POST requests hold secrets, and caches of HTTP/1.0 understand no other header.
    const headers =
      findRoute(routes, path)?.method === 'POST' ? { ...given.headers, pragma: 'no-cache' } : given.headers
    return { ...given, headers }
  }

  return { owns, answer }
}
