/** Where a relying party exchanges a code for an id_token and an access token. */
import type { IncomingMessage } from 'node:http'
import type { Answer } from '../../http/answers.ts'
import { BodyTooLargeError, readForm } from '../../http/bodies.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import { basicCredentials, isClientSecret, unauthenticated } from '../../oauth/client-authentication.ts'
import { invalidRequest, OAuthError } from '../../oauth/oauth-error.ts'
import { ValidationError } from '../../validate/checks.ts'
import { siteJson } from '../common/site-answers.ts'
import type { OAuthRequest } from '../openid-and-resources/oauth-context.ts'
import { assertForm } from '../openid-and-resources/parameters.ts'
import { OWN_TOKEN_KEYS, TOKEN_KEYS, type TokenParameters } from '../openid-and-resources/resource-issuer-interface.ts'
import { readCodeExchange } from '../openid-and-resources/session-codes.ts'
import { OIDC_TOKEN_TTL_SECONDS } from './access-tokens.ts'
import { emailClaims } from './claims.ts'
import type { OpenIdCode } from './openid-codes.ts'
import type { Provider } from './provider-context.ts'

const OIDC_ID_TOKEN_TTL_SECONDS = 300

/**
 * The order of the steps matters: the address is counted before the body is read, and the client
 * id before the secret is checked, so failed attempts use up the limits too. A client found in
 * `clients` takes precedence over a dynamic one, whose request goes to `resources` as a whole.
 */
export async function answerToken(provider: Provider, asked: OAuthRequest): Promise<Answer> {
  const { clients, resources, hit, hitFromNetwork, limits } = provider
  const { request } = asked
  hitFromNetwork('token', asked, limits.tokenPerIp)
  assertForm(request)
  const form = await readTokenForm(request, resources ? TOKEN_KEYS : OWN_TOKEN_KEYS)
  const basic = basicCredentials(request)
  if (basic && form.client_secret !== undefined) throw invalidRequest('use one client authentication method')
  // A client_id in the form may accompany the header if both name the same client. If it is left
  // out, it counts as equal.
  if (basic && (form.client_id ?? basic.id) !== basic.id) {
    throw invalidRequest('client_id does not match the credentials')
  }
  const usesBasic = basic !== undefined
  const { id: clientId, secret } = basic ?? { id: form.client_id, secret: form.client_secret }
  // Catches an empty id as well as a missing one.
  if (!clientId) throw unauthenticated({ basic: usesBasic })
  // The id is whatever the request says, so hashing it gives the key a fixed length.
  hit(`token:client:${sha256Hex(clientId)}`, limits.tokenPerClient)

  const client = clients.get(clientId)
  const dynamicClient = client ? null : resources?.dynamicClient(clientId)
  if (dynamicClient) return resources!.token(dynamicClient, form, usesBasic)
  // For an unknown client the expected hash is undefined, so this line refuses it too, with the
  // same answer as for a wrong secret.
  if (!isClientSecret(secret, client?.clientSecretSha256)) throw unauthenticated({ basic: usesBasic })
  return siteJson(200, exchange(provider, clientId, form))
}

async function readTokenForm(request: IncomingMessage, keys: readonly string[]): Promise<TokenParameters> {
  try {
    return await readForm(request, keys)
  } catch (error) {
    // Only a ValidationError becomes an OAuth answer, and anything else passes through unchanged.
    if (!(error instanceof ValidationError)) throw error
    // The rest of a body that is too large is not read, so the connection can't carry another request.
    const headers = error instanceof BodyTooLargeError ? { connection: 'close' } : {}
    throw new OAuthError('invalid_request', 'the body could not be read', 400, headers)
  }
}

function exchange(provider: Provider, clientId: string, form: TokenParameters) {
  const { codes, accessTokens } = provider
  if (form.grant_type !== 'authorization_code') {
    throw new OAuthError('unsupported_grant_type', 'only authorization_code is supported')
  }
  // Has to come before any token is issued, as it throws for a bad code. It receives deleteOfCode
  // so that a code used twice can take its access token down with it. The function is passed
  // without its object, so it must not depend on `this`.
  const code = codes.exchange(clientId, readCodeExchange(form), accessTokens.deleteOfCode)
  return {
    access_token: accessTokens.issue(code),
    token_type: 'Bearer',
    expires_in: OIDC_TOKEN_TTL_SECONDS,
    id_token: idToken(provider, code),
    scope: code.scope,
  }
}

function idToken(provider: Provider, { client_id, account_id, auth_time, nonce, scope }: OpenIdCode): string {
  const { issuer, signer, accounts } = provider
  // The clock counts milliseconds, JSON web tokens whole seconds: 1,700,000,000,999 gives an iat
  // of 1,700,000,000 and an exp of 1,700,000,300.
  const issuedAt = Math.floor(accounts.now() / 1000)
  return signer.sign({
    iss: issuer,
    sub: account_id,
    aud: client_id,
    exp: issuedAt + OIDC_ID_TOKEN_TTL_SECONDS,
    iat: issuedAt,
    auth_time,
    ...(nonce !== null && { nonce }),
    ...emailClaims(provider, account_id, scope),
  })
}
