/** What the OpenID Connect provider and the resource tokens share. */
import type { AccountService } from '../../accounts/account-service.ts'
import type { RateLimit } from '../../accounts/limits.ts'
import { isFromOtherSite } from '../../http/other-sites.ts'
import type { ANYBODY, Received, Route } from '../../http/routes.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'
import { createOAuthRateLimits } from './oauth-rate-limits.ts'

export interface OAuthContext {
  accounts: AccountService
  /** The origin of the accounts site. */
  issuer: string
  /** The HMAC key of the CSRF tokens. */
  csrfKey: Uint8Array
  /** Counts one call. Throws when there were too many. */
  hit: (bucket: string, limit: RateLimit) => void
  /** Counts one call of the caller's network. Refuses pages of other sites, which could use up all of them. */
  hitFromNetwork: (route: string, asked: OAuthRequest, limit: RateLimit) => void
  /** Whether the account session whose token has this digest is still valid. */
  sessionLive: (tokenHash: string) => boolean
  /** Whether the account exists and isn't being deleted. */
  accountUsable: (accountId: string) => boolean
  emailOf: EmailOf
}

export type OAuthRequest = Received

/** A row of the OpenID Connect provider. Each path has only one method. */
export type OAuthRoute = Route<OAuthRequest, typeof ANYBODY>

/** Returns null for a deleted account. */
export type EmailOf = (accountId: string) => { email: string; verified: boolean } | null

interface OAuthOptions {
  accounts: AccountService
  issuer: string
  csrfKey: Uint8Array
  emailOf?: EmailOf
}

export function createOAuthContext({ accounts, issuer, csrfKey, emailOf }: OAuthOptions): OAuthContext {
  /** Nobody can sign up without a code that was mailed to their address, so every address is verified. */
  function emailOfAccount(accountId: string) {
    const email = accounts.emailOf(accountId)
    return email === undefined ? null : { email, verified: true }
  }
  const identityOf = emailOf ?? emailOfAccount

  function sessionLive(tokenHash: string) {
    const session = accounts.findSession(tokenHash)
    return session !== undefined && !session.revoked && session.expiresAt > accounts.now()
  }

  const hit = createOAuthRateLimits(accounts.db, accounts.now)
  function hitFromNetwork(route: string, { request, address }: OAuthRequest, limit: RateLimit) {
    if (isFromOtherSite(request.headers, [issuer])) {
      throw new OAuthError('invalid_request', 'request origin is not allowed', 403)
    }
    hit(`${route}:ip:${address}`, limit)
  }

  return {
    accounts,
    issuer,
    csrfKey,
    hit,
    hitFromNetwork,
    sessionLive,
    accountUsable: (accountId) => !accounts.isDeleting(accountId) && identityOf(accountId) !== null,
    emailOf: identityOf,
  }
}
