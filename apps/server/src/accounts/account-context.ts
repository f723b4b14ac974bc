import type { Database } from '../database/open-database.ts'
import { immediateKeeping } from '../database/transaction.ts'
import { AuthError } from '../http/auth-error.ts'
import { ValidationError } from '../validate/checks.ts'
import type { AccountRecords, AccountRow } from './account-records.ts'
import type { AccountSteps } from './account-steps.ts'
import type { KeyedDigest } from './keyed-digest.ts'
import type { KnownNetworks } from './known-networks.ts'
import type { AccountLimits } from './limits.ts'
import type { Mailer } from './mail/mailer.ts'
import type { RateLimits } from './rate-limits.ts'
import type { ServerSetupCheck } from './server-secrets.ts'
import type { Sessions } from './sessions/sessions.ts'
import type { OpaqueServer } from './sign-in/opaque-server.ts'
import type { Proofs } from './sign-in/proofs.ts'

/** What the operations of the account service work with. */
export interface AccountContext {
  db: Database
  now: () => number
  limits: AccountLimits
  mailer: Mailer
  opaque: OpaqueServer
  accounts: AccountRecords
  rateLimits: RateLimits
  digestOf: KeyedDigest
  knownNetworks: KnownNetworks
  proofs: Proofs
  sessions: Sessions
  steps: AccountSteps
  serverSetup: ServerSetupCheck
  /** Deletes expired codes, proofs and sessions. */
  sweep: () => void
}

/**
 * Runs `work` in one transaction. If `work` refuses, what it wrote before stays: a counted attempt, a used proof. Any
 * other failure undoes everything.
 */
export function keepingRefusals<T>(db: Database, work: () => T): T {
  return immediateKeeping(db, (error) => error instanceof AuthError || error instanceof ValidationError, work)
}

/** Counts one attempt to prove who somebody is, by a sign-in or by any other proof, or refuses it. */
export function countSignInAttempt(context: AccountContext, clientAddress: string, email: string) {
  const { rateLimits, limits } = context
  rateLimits.hit(`login:ip:${clientAddress}`, limits.loginPerIp)
  rateLimits.hitFrom(clientAddress, attemptsBucket(context, clientAddress, email), limits.loginPerEmail)
}

/**
 * Ends the count of what the person who has just signed in had tried before, so that nobody is shut out by signing in
 * often. Guesses from other addresses still count for the account, else each sign-in of its owner would allow new ones.
 * The count of the address goes on too, else a guesser could end it by signing in to an account of their own.
 */
export function endSignInCount(context: AccountContext, clientAddress: string, { id, email }: AccountRow) {
  const { rateLimits, knownNetworks } = context
  rateLimits.takeBack(clientAddress, attemptsBucket(context, clientAddress, email))
  knownNetworks.remember(id, clientAddress)
}

/**
 * Each network from which an account's owner has signed in lately has a count of its own, and all other networks have
 * one together. So guesses from elsewhere don't keep the owner out.
 */
function attemptsBucket(context: AccountContext, clientAddress: string, email: string): string {
  const { accounts, digestOf, knownNetworks } = context
  const digest = digestOf('email', email)
  // An address without an account is looked up like one with an account, so that the answer takes the same time.
  const accountId = accounts.byEmail(email)?.id ?? `acct-${digest}`
  const isKnown = knownNetworks.isKnown(accountId, clientAddress)
  return isKnown ? `login:email:${digest}:known:ip:${clientAddress}` : `login:email:${digest}`
}
