/*
 * Answers a userinfo request from the access token in its authorization header. The token counts
 * only while its grant is found, the session behind it is live and the account is usable. This is
 * checked on every request, so a logout or a deletion that has begun takes effect at once, and all
 * three failures share one answer.
 */
import type { Answer } from '../../http/answers.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'
import { siteJson } from '../common/site-answers.ts'
import type { OAuthRequest } from '../openid-and-resources/oauth-context.ts'
import { isOpaque } from '../openid-and-resources/parameters.ts'
import { emailClaims } from './claims.ts'
import type { Provider } from './provider-context.ts'

/** Tells the holder of an access token who the person is, as long as the person's session lasts. */
export function readUserinfo(provider: Provider, { request }: OAuthRequest): Answer {
  const { accessTokens, sessionLive, accountUsable } = provider
  const { authorization = '' } = request.headers
  if (authorization === '') throw refused('a Bearer access token is required', 'Bearer realm="oidc"')

  // "Bearer " has seven characters, so a second space would become the first character of the
  // token.
  const token = authorization.slice(7)
  const isBearer = authorization.slice(0, 7).toLowerCase() === 'bearer ' && isOpaque(token)
  const grant = isBearer ? accessTokens.find(token) : undefined
  if (!grant || !sessionLive(grant.parentTokenHash) || !accountUsable(grant.accountId)) {
    throw refused('the access token is invalid or expired', 'Bearer realm="oidc", error="invalid_token"')
  }
  const { accountId, scope } = grant
  return siteJson(200, { sub: accountId, ...emailClaims(provider, accountId, scope) })
}

function refused(description: string, scheme: string): OAuthError {
  return new OAuthError('invalid_token', description, 401, { 'www-authenticate': scheme })
}
