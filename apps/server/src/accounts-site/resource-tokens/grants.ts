/**
 * Tokens for a code, and new tokens for a refresh token.
 *
 * These clients have no secret, so a code or a refresh token that comes twice may have been stolen: everything that was
 * issued from it ends. What a refused request has spent or ended stays spent or ended.
 */
import { immediateKeeping } from '../../database/transaction.ts'
import { sameText, sha256Hex } from '../../lib/tokens.ts'
import { challengeOf, isVerifier } from '../common/wire-forms.ts'
import { invalidCode, invalidRequest, OAuthError } from '../oauth/oauth-failures.ts'
import { isOpaque } from '../oauth/parameters.ts'
import type { TokenParameters } from '../oauth/resource-issuer-interface.ts'
import type { DynamicClient } from './dynamic-clients.ts'
import type { Family } from './families.ts'
import type { ResourceContext } from './resource-context.ts'
import { isSelection } from './scope-selection.ts'

export function createGrants({
  accounts,
  accountUsable,
  clients,
  codes,
  families,
  sessionLive,
  sweep,
}: ResourceContext) {
  const { db, now } = accounts

  function exchangeCode(client: DynamicClient, asked: TokenParameters) {
    const { code, redirect_uri: redirectUri, code_verifier: verifier, resource } = asked
    if (!isOpaque(code) || redirectUri === undefined || !isVerifier(verifier)) {
      throw invalidRequest('code, redirect_uri and code_verifier are required')
    }
    if (!resource) throw invalidRequest('resource is required')

    return keepingRefusals(() => {
      const codeHash = sha256Hex(code)
      const row = codes.find(codeHash)
      if (!row) throw invalidCode()
      if (row.used_at !== null) {
        for (const { family_id } of families.ofCode(codeHash)) families.revoke(family_id, now())
        throw invalidCode()
      }
      codes.spend(codeHash)
      const isBound =
        row.expires_at > now() &&
        row.client_id === client.id &&
        row.redirect_uri === redirectUri &&
        sameText(challengeOf(verifier), row.challenge)
      if (!isBound || !sessionLive(row.parent_token_hash) || !accountUsable(row.account_id)) throw invalidCode()
      if (row.resource !== resource) throw invalidTarget('resource does not match the authorization request')
      return issue(client, families.start(row, now()), row.scope)
    })
  }

  function refresh(client: DynamicClient, { refresh_token: token, resource, scope }: TokenParameters) {
    if (!client.grantTypes.includes('refresh_token')) {
      throw new OAuthError(400, 'unauthorized_client', 'this client may not use refresh tokens')
    }
    if (!isOpaque(token)) throw invalidRequest('refresh_token is required')

    return keepingRefusals(() => {
      const tokenHash = sha256Hex(token)
      const row = families.findRefreshToken(tokenHash)
      const family = row && families.find(row.family_id)
      if (!family) throw invalidRefreshToken()
      const isMisused = row.used_at !== null || family.revoked_at !== null || family.client_id !== client.id
      const hasExpired = row.expires_at <= now() || family.expires_at <= now()
      if (!isMisused && hasExpired) throw invalidRefreshToken()
      if (isMisused || !accountUsable(family.account_id)) {
        families.revoke(family.family_id, now())
        throw invalidRefreshToken()
      }

      if ((resource ?? family.resource) !== family.resource) throw invalidTarget('resource does not match the grant')
      const narrowed = scope ?? family.scope
      if (!isSelection(narrowed.split(' '), family.scope.split(' '))) {
        throw new OAuthError(400, 'invalid_scope', 'scope may only narrow the original grant')
      }
      families.spendRefreshToken(tokenHash, now())
      return issue(client, family, narrowed)
    })
  }

  function issue(client: DynamicClient, family: Family, scope: string) {
    clients.markUsed(client.id)
    const answer = families.issueAccessToken(family, scope, now())
    if (!client.grantTypes.includes('refresh_token')) return answer
    return { ...answer, refresh_token: families.issueRefreshToken(family, now()) }
  }

  function keepingRefusals<T>(work: () => T): T {
    const isRefusal = (error: unknown) => error instanceof OAuthError
    return immediateKeeping(db, isRefusal, () => {
      sweep()
      return work()
    })
  }

  return { exchangeCode, refresh }
}

function invalidRefreshToken(): OAuthError {
  return new OAuthError(400, 'invalid_grant', 'the refresh token is invalid, expired or revoked')
}

function invalidTarget(description: string): OAuthError {
  return new OAuthError(400, 'invalid_target', description)
}
