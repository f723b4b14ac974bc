/** What the OpenID Connect provider and the resource tokens share. */
import type { AccountService } from '../../accounts/account-service.ts'
import type { RateLimit } from '../../accounts/limits.ts'
import type { ANYBODY, Received, Route } from '../../http/routes.ts'
import { createOAuthRateLimits } from './oauth-rate-limits.ts'

export interface OAuthContext {
  accounts: AccountService
  /** The origin of the accounts site. */
  issuer: string
  /** Keys the tokens that changes by the site's own pages carry. */
  csrfKey: Uint8Array
  /** Counts one call, or refuses it. */
  hit: (bucket: string, limit: RateLimit) => void
  /** Whether the account session with this digest still lets anybody in. */
  sessionLive: (tokenHash: string) => boolean
  /** Whether the account stands and isn't being deleted. */
  accountUsable: (accountId: string) => boolean
  emailOf: EmailOf
}

export type OAuthRequest = Received

/** A row of the provider. A path has one method. */
export type OAuthRoute = Route<OAuthRequest, typeof ANYBODY>

/** Null for an account that is gone. */
export type EmailOf = (accountId: string) => { email: string; verified: boolean } | null

interface OAuthOptions {
  accounts: AccountService
  issuer: string
  csrfKey: Uint8Array
  emailOf?: EmailOf
}

export function createOAuthContext({ accounts, issuer, csrfKey, emailOf }: OAuthOptions): OAuthContext {
  /** Nobody gets an account without a code from this address. */
  function emailOfAccount(accountId: string) {
    const email = accounts.emailOf(accountId)
    return email === undefined ? null : { email, verified: true }
  }
  const identityOf = emailOf ?? emailOfAccount

  function sessionLive(tokenHash: string) {
    const session = accounts.findSession(tokenHash)
    return session !== undefined && !session.revoked && session.expiresAt > accounts.now()
  }

  return {
    accounts,
    issuer,
    csrfKey,
    hit: createOAuthRateLimits(accounts.db, accounts.now),
    sessionLive,
    accountUsable: (accountId) => !accounts.isDeleting(accountId) && identityOf(accountId) !== null,
    emailOf: identityOf,
  }
}
