/**
 * Tokens for a code, and new tokens for a refresh token.
 *
 * These clients have no secret, so a code or a refresh token that comes twice may have been stolen: everything that was
 * issued from it ends. What a refused request has spent or ended stays spent or ended.
 */
import { immediateKeeping } from '../../database/transaction.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import { invalidRequest, OAuthError } from '../../oauth/oauth-error.ts'
import { isOpaque } from '../openid-and-resources/parameters.ts'
import type { TokenParameters } from '../openid-and-resources/resource-issuer-interface.ts'
import { readCodeExchange } from '../openid-and-resources/session-codes.ts'
import type { DynamicClient } from './dynamic-clients.ts'
import type { Family } from './families.ts'
import type { ResourceContext } from './resource-context.ts'
import { isSelection } from './scope-selection.ts'

export function createGrants({ accounts, accountUsable, clients, codes, families, sweep }: ResourceContext) {
  const { db, now } = accounts

  function exchangeCode(client: DynamicClient, asked: TokenParameters) {
    const shown = readCodeExchange(asked)
    // These checks throw before the transaction opens, so a request without a resource or with a
    // malformed token leaves the database as it was.
    if (!asked.resource) throw invalidRequest('resource is required')

    return keepingRefusals(() => {
      // The exchange gets endFamilyOf as a callback because the code store knows nothing of
      // families. The resource is compared only afterwards, so a request that names another
      // resource is refused after the exchange has run, and what the exchange wrote is kept.
      const code = codes.exchange(client.id, shown, endFamilyOf)
      if (code.resource !== asked.resource) throw invalidTarget('resource does not match the authorization request')
      return issue(client, families.start(code, now()), code.scope)
    })
  }

  // Looks families up by the hash of the code they were started from and revokes each one found. A
  // code that has not led to a family yet gives no rows, and nothing happens.
  function endFamilyOf(codeHash: string) {
    for (const { family_id } of families.ofCode(codeHash)) families.revoke(family_id, now())
  }

  function refresh(client: DynamicClient, { refresh_token: token, resource, scope }: TokenParameters) {
    if (!client.grantTypes.includes('refresh_token')) {
      throw new OAuthError('unauthorized_client', 'this client may not use refresh tokens')
    }
    if (!isOpaque(token)) throw invalidRequest('refresh_token is required')

    return keepingRefusals(() => {
      const tokenHash = sha256Hex(token)
      const row = families.findRefreshToken(tokenHash)
      const family = row && families.find(row.family_id)
      if (!family) throw invalidRefreshToken()
      // Misuse is judged before expiry: a used token that has also expired still ends its family,
      // while one that has merely expired is refused without revoking anything. Both expiry times
      // are exclusive, so a token with expires_at 1000 is already refused when now() is 1000.
      const isMisused = row.used_at !== null || family.revoked_at !== null || family.client_id !== client.id
      const hasExpired = row.expires_at <= now() || family.expires_at <= now()
      if (!isMisused && hasExpired) throw invalidRefreshToken()
      if (isMisused || !accountUsable(family.account_id)) {
        // The revocation must outlive the error on the next line. It does because
        // invalidRefreshToken gives an OAuthError, which keepingRefusals treats as a refusal whose
        // writes are kept.
        families.revoke(family.family_id, now())
        throw invalidRefreshToken()
      }

      // Resource and scope are checked before the token is spent, so a client that asked for too
      // much can repeat the request with the same refresh token.
      if ((resource ?? family.resource) !== family.resource) throw invalidTarget('resource does not match the grant')
      // The limit is the scope of the family, not that of the last access token. With a family
      // scope of "read write", a refresh may ask for "read"; the narrowed scope goes to the access
      // token, and issueRefreshToken is not given it.
      const narrowed = scope ?? family.scope
      if (!isSelection(narrowed.split(' '), family.scope.split(' '))) {
        throw new OAuthError('invalid_scope', 'scope may only narrow the original grant')
      }
      families.spendRefreshToken(tokenHash, now())
      return issue(client, family, narrowed)
    })
  }

  // Last step of both grants, to be called inside their transaction so that the spent code or
  // token and its replacements are stored together. A client that did not register the
  // refresh_token grant gets an access token alone.
  function issue(client: DynamicClient, family: Family, scope: string) {
    clients.markUsed(client.id)
    const answer = families.issueAccessToken(family, scope, now())
    if (!client.grantTypes.includes('refresh_token')) return answer
    return { ...answer, refresh_token: families.issueRefreshToken(family, now()) }
  }

  // Runs the work in one transaction after a sweep. The predicate picks the errors after which
  // writes are kept: an OAuthError is a deliberate answer, anything else is a failure.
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
  return new OAuthError('invalid_grant', 'the refresh token is invalid, expired or revoked')
}

function invalidTarget(description: string): OAuthError {
  return new OAuthError('invalid_target', description)
}
