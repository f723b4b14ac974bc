/**
 * What a resource server learns about a token that somebody shows it (RFC 7662).
 *
 * A token that isn't good for the server's own resources is reported as inactive, whatever the reason.
 */
import { immediate } from '../../database/transaction.ts'
import type { Answer } from '../../http/answers.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import { basicCredentials, isClientSecret, unauthenticated } from '../../oauth/client-authentication.ts'
import { invalidRequest } from '../../oauth/oauth-error.ts'
import { siteJson } from '../common/site-answers.ts'
import type { OAuthRequest } from '../openid-and-resources/oauth-context.ts'
import { isOpaque, readParameters } from '../openid-and-resources/parameters.ts'
import { readLimitedForm } from './limited-bodies.ts'
import type { ResourceContext } from './resource-context.ts'

const MAX_INTROSPECTION_BYTES = 4096

export function createTokenIntrospection(context: ResourceContext) {
  const { accounts, accountUsable, families, hit, hitFromNetwork, issuer, limits, resources } = context

  // The order of the steps matters. The limit by network comes first, so that guessing secrets is
  // slowed down. The limit by client counts only after authentication, so strangers who use a
  // server's id can't use up its allowance. The body is read last, for known servers only.
  async function introspect(asked: OAuthRequest): Promise<Answer> {
    const { request } = asked
    hitFromNetwork('oauth-introspect', asked, limits.introspectPerIp)
    const credentials = basicCredentials(request)
    const introspector = resources.introspectors.get(credentials?.id ?? '')
    const isKnown = isClientSecret(credentials?.secret, introspector?.clientSecretSha256)
    // A missing header, an unknown id and a wrong secret end in the same refusal.
    if (!credentials || !introspector || !isKnown) throw unauthenticated({ basic: true })
    hit(`oauth-introspect:client:${credentials.id}`, limits.introspectPerClient)

    const form = await readLimitedForm(request, MAX_INTROSPECTION_BYTES)
    const { token, token_type_hint: hint } = readParameters(form, ['token', 'token_type_hint'])
    if (token === undefined) throw invalidRequest('token is required')
    const claims = hint === 'refresh_token' ? undefined : claimsOf(token, introspector.resources)
    return siteJson(200, claims ?? { active: false })
  }

  /** Only access tokens are looked up, so a refresh token is never taken for one. */
  function claimsOf(token: string, ownResources: readonly string[]) {
    // Tokens are looked up by their hash. Text that doesn't have the form of a token is not looked
    // up at all.
    const found = isOpaque(token) ? families.findAccessToken(sha256Hex(token)) : undefined
    if (!found || found.revoked_at !== null || !ownResources.includes(found.resource)) return undefined
    // The token and its family expire separately, and either ends the token. A time equal to now
    // counts as expired.
    if (found.token_expires_at <= accounts.now() || found.expires_at <= accounts.now()) return undefined
    // Asking about a token can therefore write: when the account can't be used any more, the whole
    // family is revoked, not just this token.
    if (!accountUsable(found.account_id)) {
      immediate(accounts.db, () => families.revoke(found.family_id, accounts.now()))
      return undefined
    }
    // Times are stored in milliseconds and reported in whole seconds. Rounding down means that
    // `exp` is never later than the real end: 1900999 becomes 1900.
    return {
      active: true,
      iss: issuer,
      sub: found.account_id,
      aud: found.resource,
      client_id: found.client_id,
      scope: found.token_scope,
      exp: Math.floor(found.token_expires_at / 1000),
      iat: Math.floor(found.token_issued_at / 1000),
      token_type: 'Bearer',
    }
  }

  return introspect
}
