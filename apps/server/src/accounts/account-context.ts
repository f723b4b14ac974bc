import type { Database } from '../database/open-database.ts'
import { immediateKeeping } from '../database/transaction.ts'
import { AuthError } from '../http/auth-error.ts'
import { ValidationError } from '../validate/checks.ts'
import type { AccountRecords } from './account-records.ts'
import type { AccountSteps } from './account-steps.ts'
import type { AccountLimits } from './limits.ts'
import type { Mailer } from './mail/mailer.ts'
import type { RateLimits } from './rate-limits.ts'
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
  proofs: Proofs
  sessions: Sessions
  steps: AccountSteps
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
export function countSignInAttempt({ rateLimits, limits }: AccountContext, clientAddress: string, email: string) {
  rateLimits.hit(`login:ip:${clientAddress}`, limits.loginPerIp)
  rateLimits.hitFrom(clientAddress, `login:email:${email}`, limits.loginPerEmail)
}

/**
 * Ends the count of what the person who has just signed in had tried before, so that nobody is shut out by signing in
 * often. Guesses from other addresses still count for the account, else each sign-in of its owner would allow new ones.
 * The count of the address goes on too, else a guesser could end it by signing in to an account of their own.
 */
export function endSignInCount({ rateLimits }: AccountContext, clientAddress: string, email: string) {
  rateLimits.takeBack(clientAddress, `login:email:${email}`)
}
