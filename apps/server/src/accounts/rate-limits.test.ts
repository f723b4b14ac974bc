/*
 * Tests the limits on attempts through the account service, with a clock that the tests move by
 * hand. Each test gets a new service, and a second service on the same store plays the part of a
 * restart. The table of cases repeats the limits as plain numbers, so changing a configured limit
 * means changing its case too.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { proving, registering } from '../../test/opaque-client.ts'
import { query } from '../database/query.ts'
import { RateLimitError } from '../http/auth-error.ts'
import type { AccountSession } from '../http/callers.ts'
import type { AccountService } from './account-service.ts'
import { anAccountService } from './test/an-account-service.ts'

const MINUTE = 60_000
const { startLoginRequest } = proving('any')
const { registrationRequest } = registering('any')
/**
 * Handed straight to the operations, so no test has to sign in first.
 */
const session: AccountSession = { tokenHash: '', accountId: 'acct-1', method: 'password', createdAt: 0, fresh: true }

let accounts: ReturnType<typeof anAccountService>
beforeEach(() => {
  accounts = anAccountService()
})
afterEach(() => accounts.close())

/**
 * The attempt's number lets a case vary what it isn't about. The 20 sign-ups from one client
 * address each name another e-mail address, since the limit of 5 for a single one would otherwise
 * refuse the sixth.
 */
type Attempt = (service: AccountService, attempt: number) => unknown

describe('a limit holds for its whole window, also after a restart', () => {
  it.each<[string, number, number, Attempt]>([
    [
      'sign-up starts from one client address',
      20,
      60 * MINUTE,
      (service, n) => service.signupStart({ email: `person-${n}@example.org` }, '192.0.2.1'),
    ],
    [
      'sign-up starts for one e-mail address',
      5,
      60 * MINUTE,
      (service, n) => service.signupStart({ email: 'ada@example.org' }, `192.0.2.${n}`),
    ],
    [
      'guesses at mailed codes from one client address',
      100,
      60 * MINUTE,
      (service, n) =>
        service.signupRegister({ email: `person-${n}@example.org`, code: '000000', registrationRequest }, '192.0.2.1'),
    ],
    [
      'sign-in starts from one client address',
      50,
      15 * MINUTE,
      (service, n) => service.loginStart({ email: `person-${n}@example.org`, startLoginRequest }, '192.0.2.1'),
    ],
    [
      'sign-in starts for one e-mail address',
      10,
      15 * MINUTE,
      (service, n) => service.loginStart({ email: 'ada@example.org', startLoginRequest }, `192.0.2.${n}`),
    ],
    ['session lists of one account', 120, MINUTE, (service) => service.listSessions(session)],
    [
      'session revocations of one account',
      30,
      MINUTE,
      (service) => service.revokeSession(session, { id: 'x'.repeat(32) }),
    ],
  ])('%s', async (_about, max, windowMs, attempt) => {
    // Only a rate limit counts as a refusal. An attempt that fails for another reason, such as a
    // wrong code, was let through by the limit. The await inside the try catches operations that
    // throw at once as well as those that reject.
    const isRefused = async (service: AccountService, n: number) => {
      try {
        await attempt(service, n)
        return false
      } catch (error) {
        return error instanceof RateLimitError
      }
    }

    // With a limit of 20, attempts 0 to 19 pass and attempt 20 is refused.
    for (let n = 0; n < max; n++) expect(await isRefused(accounts.service, n)).toBe(false)
    expect(await isRefused(accounts.service, max)).toBe(true)

    // One millisecond before the window ends, the stored count must still hold for the new
    // service.
    accounts.clock.advance(windowMs - 1)
    const restarted = anAccountService({ store: accounts.store, now: accounts.clock.now })
    expect(await isRefused(restarted.service, max + 1)).toBe(true)
    accounts.clock.advance(1)
    // The window has now lasted its full time. If the refused attempts had moved its start, this
    // one would be refused as well.
    expect(await isRefused(restarted.service, max + 2)).toBe(false)
    // `afterEach` closes only what `beforeEach` has made.
    restarted.service.close()
  })
})

it('counts all networks of one IPv6 connection together for mail to strangers, and each alone for sign-ins', async () => {
  // These networks share their first 48 bits and differ in the fourth group.
  const neighbour = (n: number) => `2001:db8:1:${n}::/64`
  const ask = (n: number, network: string) =>
    accounts.service.signupStart({ email: `person-${n}@example.org` }, network)
  for (let n = 0; n < 20; n++) await ask(n, neighbour(n))
  await expect(ask(20, neighbour(20))).rejects.toThrow(RateLimitError)
  // The same e-mail address passes from outside the shared 48 bits, so it was the network's count
  // that refused it.
  expect(await ask(20, '2001:db8:2:1::/64')).toEqual({ ok: true })

  const signIn = (n: number, network: string) =>
    accounts.service.loginStart({ email: `person-${n}@example.org`, startLoginRequest }, network)
  // Starting a sign-in throws at once instead of rejecting, so nothing is awaited and the check
  // below wraps the call in a function.
  for (let n = 0; n < 50; n++) signIn(n, neighbour(1))
  expect(() => signIn(50, neighbour(1))).toThrow(RateLimitError)
  expect(signIn(50, neighbour(2))).toHaveProperty('loginId')
})

it('forgets each count a day after its window', () => {
  const buckets = () => query<{ bucket: string }>(accounts.db, 'SELECT bucket FROM account_rate_limits').all()
  const limit = { max: 1, windowMs: 15 * MINUTE }
  for (const bucket of ['login:ip:192.0.2.1', 'login:email:ada@example.org']) accounts.service.hit(bucket, limit)
  // Both windows ended 24 hours ago, less one millisecond. The sweep within the next hit must
  // still keep them, which makes three rows with the new one.
  accounts.clock.advance(15 * MINUTE + 24 * 60 * MINUTE - 1)
  accounts.service.hit('other', limit)
  expect(buckets()).toHaveLength(3)
  accounts.clock.advance(1)
  expect(() => accounts.service.hit('other', limit)).toThrow(RateLimitError)
  // This hit sweeps exactly 24 hours after the first two windows ended, so they go. The window of
  // "other" is a millisecond old and stays.
  accounts.service.hit('another', limit)
  expect(buckets().map(({ bucket }) => bucket)).toEqual(['another', 'other'])
})

it('locks nobody out for long when the clock was ahead and is set back', () => {
  const limit = { max: 1, windowMs: 15 * MINUTE }
  accounts.clock.advance(24 * 60 * MINUTE)
  accounts.service.hit('one', limit)
  accounts.clock.advance(-24 * 60 * MINUTE)
  // The stored window starts 24 hours ahead. That is further from now than its 15 minutes, so it
  // counts as over and a new one opens.
  accounts.service.hit('one', limit)
  // The new window limits as usual.
  expect(() => accounts.service.hit('one', limit)).toThrow(RateLimitError)
})
