/*
 * Runs sign-ins from both ends: the test plays the client's half of OPAQUE and the account service
 * answers, with outcomes compared as short texts. The first group covers what a start and a finish
 * give away and how long a start is good for. The second finds the limits on attempts by trying
 * until the service refuses. The tests share one service, so accounts, networks with a recent
 * sign-in and the time carry over from one test to the next, and the clock is moved forward
 * instead of being reset.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { proving } from '../../../test/opaque-client.ts'
import { anAccountService, PASSWORD, refusal } from '../test/an-account-service.ts'

/**
 * The whole text is compared, so a failed finish that gave its reason in the code or the message
 * would fail here.
 */
const UNAUTHORISED = '401 unauthorised: unauthorised'
const EMAIL = 'ada@example.org'

let accounts: ReturnType<typeof anAccountService>
beforeAll(async () => {
  accounts = anAccountService()
  await accounts.signUp(EMAIL)
})
afterAll(() => accounts.close())
// A new window for the attempts of each test.
beforeEach(() => accounts.clock.advance(15 * 60_000))

/**
 * Leaves the finish to the caller, so that a test can spend it, delay it or alter it. With a wrong
 * password too, `finishFor` has to return a well-formed message, or the finish would be refused as
 * invalid and not as unauthorised.
 */
function started(email = EMAIL, password = PASSWORD, kind?: string, address?: string) {
  const { startLoginRequest, finishFor } = proving(password)
  const answer = accounts.service.loginStart({ email, startLoginRequest, kind }, address)
  return { ...answer, finish: { loginId: answer.loginId, finishLoginRequest: finishFor(answer.loginResponse) } }
}
const finishing = (finish: object) => refusal(() => accounts.service.loginFinish({ ...finish }))

describe('sign-in', () => {
  it('opens a session with the right password', () => {
    expect(accounts.sessionOf(accounts.signIn(EMAIL))).toMatchObject({ method: 'password', fresh: true })
  })

  it.each([
    ['a wrong password', EMAIL, 'wrong', undefined],
    ['an address without an account', 'nobody@example.org', PASSWORD, undefined],
    ['a Recovery Key that was never registered', EMAIL, PASSWORD, 'recovery'],
  ])('starts like any other with %s, and only its finish fails', (_about, email, password, kind) => {
    const known = started()
    const other = started(email, password, kind)
    expect(Object.keys(other)).toEqual(Object.keys(known))
    expect(other.loginResponse).toHaveLength(known.loginResponse.length)
    expect(finishing(other.finish)).toBe(UNAUTHORISED)
  })

  it('gives each start one finish, within two minutes', () => {
    const spent = started()
    // These 86 signs have the right form but prove nothing. The try still removes the stored
    // proof, so the correct finish on the next line comes too late.
    expect(finishing({ ...spent.finish, finishLoginRequest: 'A'.repeat(86) })).toBe(UNAUTHORISED)
    expect(finishing(spent.finish)).toBe(UNAUTHORISED)

    const late = started()
    // A proof has to expire later than now, so at exactly two minutes it is already refused.
    accounts.clock.advance(2 * 60_000)
    expect(finishing(late.finish)).toBe(UNAUTHORISED)
  })

  it.each([
    ['an unknown kind', { kind: 'passkey' }, 'invalid sign-in kind'],
    ['a request of the wrong form', { startLoginRequest: 'a b' }, 'startLoginRequest is not a valid OPAQUE message'],
    ['a request that can not be read', { startLoginRequest: 'A'.repeat(43) }, 'startLoginRequest is not a valid'],
  ])('refuses %s as invalid', (_about, change, message) => {
    // The form of the request is checked before the kind, so the unknown kind needs a good request
    // to be reached. The 43 signs pass the check of the form and fail only when the library reads
    // them.
    const body = { email: EMAIL, startLoginRequest: proving('').startLoginRequest, ...change }
    expect(() => accounts.service.loginStart(body)).toThrow(message)
  })
})

describe('the count of attempts', () => {
  const RATE_LIMITED = /^429/

  /** One attempt of somebody at an address. */
  const attempt = (address: string, password: string, email = EMAIL, kind?: string) =>
    refusal(() => {
      // The start counts the attempt, so a 429 comes from here and the finish is never tried. Both
      // steps get the same address, because a successful finish ends the count for the address it
      // is given.
      const { finish } = started(email, password, kind, address)
      accounts.service.loginFinish(finish, undefined, address)
    })

  // Returns how many wrong guesses are answered before another result comes. With a limit of ten,
  // the eleventh attempt ends the loop and is left out of the number.
  function guesses(address: string, email = EMAIL) {
    let count = 0
    while (attempt(address, 'wrong', email) === UNAUTHORISED) count++
    return count
  }

  it('ends with a sign-in, so that nobody is shut out by locking the vault often or by typing badly', () => {
    for (let lock = 0; lock < 12; lock++) expect(attempt('home', PASSWORD)).toBe('accepted')
    for (const address of ['home', 'phone']) {
      // Nine wrong passwords and the right one make ten, the most that fits. The phone could not
      // do the same if the attempts from home still counted.
      for (let typo = 0; typo < 9; typo++) expect(attempt(address, 'wrong')).toBe(UNAUTHORISED)
      expect(attempt(address, PASSWORD)).toBe('accepted')
    }
    expect(attempt('home', PASSWORD)).toBe('accepted')
  })

  it('goes on for guesses from elsewhere, however often the owner signs in', () => {
    for (let guess = 0; guess < 9; guess++) {
      expect(attempt('guesser', 'wrong')).toBe(UNAUTHORISED)
      expect(attempt('home', PASSWORD)).toBe('accepted')
    }
    // Nine guesses are spent, so one of ten is left: the owner's sign-ins in between neither
    // cleared them nor added to them.
    expect(guesses('guesser')).toBe(1)
    expect(attempt('a new place', PASSWORD)).toMatch(RATE_LIMITED)
  })

  it('is another one in each network where the owner has signed in lately, so that no stranger shuts her out', () => {
    for (const network of ['flat', 'office']) expect(attempt(network, PASSWORD)).toBe('accepted')
    expect(guesses('guesser')).toBe(10)
    // A failed try with the other kind is counted in this network too. The sign-in after it clears
    // that, which is why ten guesses are free here again below.
    expect(attempt('flat', PASSWORD, EMAIL, 'recovery')).toBe(UNAUTHORISED)
    expect(attempt('flat', PASSWORD)).toBe('accepted')

    // A guesser in one of her networks has as many guesses there as anywhere, and can't use up those of the others.
    expect(guesses('flat')).toBe(10)
    expect(attempt('flat', PASSWORD)).toMatch(RATE_LIMITED)
    expect(attempt('office', PASSWORD)).toBe('accepted')
    expect(attempt('a new place', PASSWORD)).toMatch(RATE_LIMITED)
  })

  it('is another one for somebody who has only signed up so far', async () => {
    await accounts.signUp('new@example.org', PASSWORD, 'first home')
    expect(guesses('guesser', 'new@example.org')).toBe(10)
    expect(attempt('first home', PASSWORD, 'new@example.org')).toBe('accepted')
  })

  it('is the common one again in a network where the owner has not signed in for a month', () => {
    expect(attempt('old flat', PASSWORD)).toBe('accepted')
    // At exactly thirty days the network has already lost its own count.
    accounts.clock.advance(30 * 24 * 60 * 60_000)
    expect(guesses('guesser')).toBe(10)
    expect(attempt('old flat', PASSWORD)).toMatch(RATE_LIMITED)
  })

  it('is another one in ten networks of an account at most, those of its latest sign-ins', () => {
    for (let network = 0; network <= 10; network++) {
      // Gives each sign-in its own time, so that of the eleven networks `network-0` is clearly the
      // oldest and the one dropped.
      accounts.clock.advance(1)
      expect(attempt(`network-${network}`, PASSWORD)).toBe('accepted')
    }
    expect(guesses('guesser')).toBe(10)
    expect(attempt('network-0', PASSWORD)).toMatch(RATE_LIMITED)
    expect(attempt('network-1', PASSWORD)).toBe('accepted')
  })

  it('goes on for an address whose guesser signs in to an account of their own', async () => {
    await accounts.signUp('eve@example.org')
    let found = 0
    for (let victim = 0; victim < 20; victim++) {
      for (let guess = 0; guess < 4; guess++) {
        if (attempt('eve', 'wrong', `victim-${victim}@example.org`) === UNAUTHORISED) found++
      }
      attempt('eve', PASSWORD, 'eve@example.org')
    }
    // Four guesses for each victim stay below the limit of an address, so what stops her is a
    // total for her network: ten victims with four guesses make 40. If her own sign-ins cleared
    // that total, all 80 would be answered; if they counted towards it, fewer than 40 would.
    expect(found).toBe(40)
  })

  it('goes on when the account is deleted, so that nobody learns of that by the limit', async () => {
    const { accountId } = await accounts.signUp('leaving@example.org')
    expect(guesses('guesser', 'leaving@example.org')).toBe(10)
    accounts.service.deleteAccount(accountId)
    expect(attempt('guesser', 'wrong', 'leaving@example.org')).toMatch(RATE_LIMITED)
  })

  it('can not be reached with an address made up to look like it', () => {
    expect(attempt('home', PASSWORD)).toBe('accepted')
    for (const ending of [':ip:home', ':ip:home:known', ':known:ip:home']) {
      expect(guesses('guesser', EMAIL + ending)).toBe(10)
    }
    expect(attempt('home', PASSWORD)).toBe('accepted')
  })

  it('begins anew with each window, also for what a sign-in takes back', () => {
    expect(attempt('guesser', 'wrong')).toBe(UNAUTHORISED)
    accounts.clock.advance(14 * 60_000)
    for (let typo = 0; typo < 8; typo++) attempt('hotel', 'wrong')
    accounts.clock.advance(60_000)
    // The first guess is now fifteen minutes old. In a single window, 1, 8 and 5 attempts would
    // make 14, and the sign-in from the hotel would be refused.
    for (let guess = 0; guess < 5; guess++) attempt('guesser', 'wrong')
    expect(attempt('hotel', PASSWORD)).toBe('accepted')
    // Five and five make ten. Had the sign-in also taken back the eight typos of the window
    // before, more guesses would be left.
    expect(guesses('guesser')).toBe(5)
  })
})
