/**
 * How often people may send invitations and try to accept one.
 *
 * Unlike at a sign-in, a refused attempt counts too, in each of its buckets, and the refusal says how long the window
 * still lasts.
 */
import type { AccountService } from '../../accounts/account-service.ts'
import type { RateLimit } from '../../accounts/limits.ts'
import { immediate } from '../../database/transaction.ts'
import { AuthorityError } from '../common/authority-error.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

type Bucket = readonly [name: string, limit: RateLimit]

export function acceptBuckets(accountId: string, address: string): Bucket[] {
  return [
    [`org:accept:account:15m:${accountId}`, { max: 10, windowMs: 15 * MINUTE }],
    [`org:accept:account:day:${accountId}`, { max: 30, windowMs: DAY }],
    [`org:accept:ip:${address}`, { max: 30, windowMs: 15 * MINUTE }],
  ]
}

export function sendBuckets(orgId: string, accountId: string): Bucket[] {
  return [
    [`org:send:org:${orgId}`, { max: 50, windowMs: DAY }],
    [`org:send:actor:${accountId}`, { max: 20, windowMs: HOUR }],
  ]
}

/** Counts one attempt in all buckets. Throws when there were too many. */
export function countAttempt(accounts: AccountService, buckets: readonly Bucket[]) {
  const waits = immediate(accounts.db, () => buckets.map(([name, limit]) => accounts.countAttempt(name, limit)))
  const waitMs = waits.find((wait) => wait > 0)
  if (waitMs !== undefined) throw new AuthorityError('rate_limited', Math.ceil(waitMs / 1000))
}
