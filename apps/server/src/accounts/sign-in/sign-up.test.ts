/*
 * Takes sign-ups through the account service, from the mailed code over the OPAQUE registration to
 * the first session. A new service goes into `accounts` before each test, so tests can move its
 * clock and read codes from captured mail without touching one another. Refusals are compared as
 * one line of text, which shows that a wrong, a used and an expired code get the same answer.
 * Later groups vary the client address, because guesses and mails are counted by who asks, and one
 * group swaps in a mailer that fails on demand.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { registering } from '../../../test/opaque-client.ts'
import { MailOutage } from '../mail/mailer.ts'
import { anAccountService, refusal } from '../test/an-account-service.ts'

const WRONG_CODE = '400 invalid_code: that code is wrong or has expired'
const MINUTE = 60_000

let accounts: ReturnType<typeof anAccountService>
beforeEach(() => {
  accounts = anAccountService()
})
afterEach(() => accounts.close())

const { registrationRequest } = registering('correct horse')
/**
 * Throws at once where `signupStart` rejects a promise, so a test that expects a refusal must wrap
 * the call in a function.
 */
const register = (email: string, code: unknown, request = registrationRequest, address?: string) =>
  accounts.service.signupRegister({ email, code, registrationRequest: request }, address)

/** Begins a sign-up up to its accepted code, and returns the body that finishes it. */
async function pendingSignup() {
  const code = await accounts.mailedCode('ada@example.org')
  // The record has to come from the same `registering` call as the request, so this pair shadows
  // the shared request above.
  const { registrationRequest, recordFor } = registering('correct horse')
  const { signupId, registrationResponse } = register('ada@example.org', code, registrationRequest)
  return { signupId, registrationRecord: recordFor(registrationResponse) }
}

describe('sign-up', () => {
  it('ends with a session of an account that has no vault yet', async () => {
    const issued = await accounts.signUp(' Ada@Example.org ')
    const session = accounts.sessionOf(issued)
    // `randomUUID` makes version 4 UUIDs: the third group starts with 4, and the fourth with 8, 9,
    // a or b.
    expect(issued.accountId).toMatch(/^acct-[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/)
    expect(accounts.service.describeSession(session)).toEqual({
      accountId: issued.accountId,
      email: 'ada@example.org',
      method: 'signup',
      recoveryKeyRegistered: false,
      vaultInitialized: false,
      fresh: true,
    })
  })

  it.each([
    ['no text', { email: 7 }, 'email is required'],
    ['two at signs', { email: 'a@b@c.org' }, 'enter a valid email address'],
    ['a domain that ends with its only dot', { email: 'a@b.' }, 'enter a valid email address'],
    ['an address of 255 characters', { email: `${'a'.repeat(249)}@b.org` }, 'enter a valid email address'],
    ['an address behind a name', { email: 'x1<ada@example.org>' }, 'enter a valid email address'],
    ['a list', { email: 'x1,ada@example.org' }, 'enter a valid email address'],
    ['quotes', { email: '"ada"@example.org' }, 'enter a valid email address'],
    ['a comment', { email: 'ada(1)@example.org' }, 'enter a valid email address'],
    ['a control character', { email: 'ada\u0000@example.org' }, 'enter a valid email address'],
    ['a sign that nobody sees', { email: 'ada@exam\u00adple.org' }, 'enter a valid email address'],
    ['letters that count as others', { email: 'ada@ｅxample.org' }, 'enter a valid email address'],
    ['the same before the at sign', { email: 'ａda@example.org' }, 'enter a valid email address'],
    ['a way through another server', { email: 'ada%example.org@relay.example' }, 'enter a valid email address'],
    ['an older form of that', { email: 'example.org!ada@relay.example' }, 'enter a valid email address'],
    ['a dot at the end', { email: 'ada@example.org.' }, 'enter a valid email address'],
    ['an IP address', { email: 'ada@[192.0.2.7]' }, 'enter a valid email address'],
  ])('refuses an address: %s', async (_about, body, message) => {
    await expect(accounts.service.signupStart(body)).rejects.toThrow(message)
  })

  it.each([
    "o'ada+vault_1@mail.example.co.uk",
    'ada..lovelace@example.org',
    'zoë@bücher.example',
    'ada@xn--bcher-kva.example',
  ])('takes %s', async (email) => {
    expect(await accounts.signUp(email)).toHaveProperty('sessionToken')
  })

  it('still lets people in whose address it would no longer take', async () => {
    await accounts.signUp('ada@example.org')
    // Written straight into the table, since `signupStart` would refuse this address. If sign-in
    // applied the same check, the owner of such an account would be locked out. The capital letter
    // typed below shows that sign-in still normalises.
    accounts.db.exec(`UPDATE accounts SET email = '"ada"@example.org'`)
    expect(accounts.signIn('"Ada"@example.org')).toHaveProperty('sessionToken')
  })

  it('answers the same for an address that has an account, and tells only its owner', async () => {
    await accounts.signUp('ada@example.org')
    expect(await accounts.service.signupStart({ email: 'ada@example.org' })).toEqual({ ok: true })
    expect(accounts.outbox.latest('ada@example.org')).toMatchObject({
      subject: 'Orvane Tavra: you already have an account',
      text: expect.not.stringMatching(/\d{6}/),
    })
    // Even a lucky guess of the stored code would end like this, because `register` throws the
    // same refusal once it finds the account.
    expect(refusal(() => register('ada@example.org', '000000'))).toBe(WRONG_CODE)
  })

  it('lets one of two sign-ups of an address win', async () => {
    // Both are registered before either is finished, so both pass the account check in `register`.
    // That is why `finish` has to look for an account again.
    const [first, second] = [await pendingSignup(), await pendingSignup()]
    expect(accounts.service.signupFinish(first)).toHaveProperty('sessionToken')
    expect(refusal(() => accounts.service.signupFinish(second))).toBe(
      '409 account_exists: an account with that email exists',
    )
  })

  it('expires 15 minutes after the code was accepted', async () => {
    const finish = await pendingSignup()
    // `finish` refuses as soon as `expires_at <= now()`, so exactly 15 minutes is already too
    // late.
    accounts.clock.advance(15 * MINUTE)
    // The damaged record isn't even tried, so that nobody can keep the server busy with such records.
    for (const registrationRecord of [finish.registrationRecord, 'A'.repeat(256)]) {
      expect(refusal(() => accounts.service.signupFinish({ ...finish, registrationRecord }))).toBe(
        '400 signup_expired: sign-up expired; start again',
      )
    }
  })

  it('never stores a record that no later sign-in could read', async () => {
    const finish = await pendingSignup()
    expect(() => accounts.service.signupFinish({ ...finish, registrationRecord: 'A'.repeat(256) })).toThrow(
      'registrationRecord is not a valid OPAQUE message',
    )
    // The damaged record was refused before the pending row was removed, so the same sign-up can
    // still be finished with a good record.
    expect(accounts.service.signupFinish(finish)).toHaveProperty('sessionToken')
  })
})

describe('a mailed code', () => {
  it('is good for one registration', async () => {
    const code = await accounts.mailedCode('ada@example.org')
    // Spaces around a pasted code do no harm. The second call fails because this one has used the
    // code up.
    expect(register('ada@example.org', ` ${code} `)).toHaveProperty('registrationResponse')
    expect(refusal(() => register('ada@example.org', code))).toBe(WRONG_CODE)
  })

  it.each([
    ['of the wrong form', 'too short'],
    ['well formed but unreadable', 'A'.repeat(43)],
  ])('is not used up by a request that is %s', async (_about, request) => {
    const code = await accounts.mailedCode('ada@example.org')
    // This error has to come before `codes.check` runs. With the two steps the other way round,
    // the code would be spent and the last expectation would fail.
    expect(() => register('ada@example.org', code, request)).toThrow(
      'registrationRequest is not a valid OPAQUE message',
    )
    expect(register('ada@example.org', code)).toHaveProperty('signupId')
  })

  it('is refused from the moment it expires', async () => {
    const code = await accounts.mailedCode('ada@example.org')
    // Exactly the lifetime, without a millisecond more: the end itself no longer belongs to it.
    accounts.clock.advance(10 * MINUTE)
    expect(refusal(() => register('ada@example.org', code))).toBe(WRONG_CODE)
  })

  // Gives a well-formed code that can't be the real one: '000001' if that is '000000', and
  // '000000' otherwise. The default value is needed because `mailedCode` may return undefined.
  const wrong = (code = '') => (code === '000000' ? '000001' : '000000')

  /** Asks for a code at home, and lets some other addresses make five wrong guesses each. */
  async function afterGuessesOf(addresses: number) {
    const code = await accounts.mailedCode('ada@example.org', 'home')
    const guess = (address: string, typed = wrong(code)) =>
      refusal(() => register('ada@example.org', typed, registrationRequest, address))
    // The guesses go round the addresses in turn. With 10 addresses there are 50, and `count % 10`
    // gives each address five. Expecting WRONG_CODE every time also proves that no rate limit cut
    // the guessing short.
    for (let count = 0; count < addresses * 5; count++) expect(guess(`guesser-${count % addresses}`)).toBe(WRONG_CODE)
    return { code, guess }
  }

  it('is ended by wrong guesses for the address that made them, and for nobody else', async () => {
    const { code, guess } = await afterGuessesOf(1)
    expect(guess('guesser-0', code)).toBe(WRONG_CODE)
    // Has to come last, since an accepted registration uses the code up.
    expect(guess('on the way', code)).toBe('accepted')
  })

  it('can not be found by somebody with many addresses, and still works where it was asked for', async () => {
    const { code, guess } = await afterGuessesOf(10)
    // This address has made no guess itself, yet even the right code fails: 50 wrong guesses by
    // others have closed the code to strangers. After the 5 of the test above it was still open to
    // them.
    expect(guess('another', code)).toBe(WRONG_CODE)
    // Whoever asked for the code has tries of their own. One is spent here, and the right code
    // still passes afterwards.
    expect(guess('home')).toBe(WRONG_CODE)
    expect(guess('home', code)).toBe('accepted')
  })

  it('works for everybody who has asked while a code was valid, also when a stranger has asked last', async () => {
    // The later request from 'home' brings a newer code. The first device must be able to use that
    // one, although 25 wrong guesses have closed it to strangers.
    await accounts.mailedCode('ada@example.org', 'first device')
    const { code, guess } = await afterGuessesOf(5)
    expect(guess('another', code)).toBe(WRONG_CODE)
    expect(guess('first device')).toBe(WRONG_CODE)
    expect(guess('first device', code)).toBe('accepted')
  })

  it('is no longer kept for somebody whose own code has expired', async () => {
    await accounts.mailedCode('ada@example.org', 'first device')
    // The first device's own code ends here, before 'home' asks. So it counts as a stranger for
    // the new code and is shut out by the 25 wrong guesses.
    accounts.clock.advance(10 * MINUTE)
    const { code, guess } = await afterGuessesOf(5)
    expect(guess('first device', code)).toBe(WRONG_CODE)
  })

  it('survives four wrong guesses, and not the fifth', async () => {
    for (const [guesses, outcome] of [
      [4, 'accepted'],
      [5, WRONG_CODE],
    ] as const) {
      // The second round needs a new code, because the first round ends with an accepted
      // registration.
      const code = await accounts.mailedCode('ada@example.org')
      for (let guess = 0; guess < guesses; guess++) {
        expect(refusal(() => register('ada@example.org', wrong(code)))).toBe(WRONG_CODE)
      }
      expect(refusal(() => register('ada@example.org', code))).toBe(outcome)
    }
  })
})

describe('a mail that can not be handed over', () => {
  // Neither variable is reset between the tests of this group. So each test sets `failure` before
  // it asks, and `codes[0]` is the first code of the first test.
  const codes: string[] = []
  let failure: Error | null
  const mailer = {
    async send({ subject }: { subject: string }) {
      // Noted before the failure is thrown, so that tests also know the codes of mails that never
      // left.
      codes.push(subject.split(': ')[1]!)
      if (failure) throw failure
    },
  }
  beforeEach(() => {
    // The outer `beforeEach` has already opened a service. It is closed here, since `afterEach`
    // will see only its replacement.
    accounts.close()
    accounts = anAccountService({ mailer })
  })
  const ask = (email: string) =>
    accounts.service.signupStart({ email }, '192.0.2.1').then(
      () => 'sent',
      ({ code }) => code,
    )

  it('takes no tries away while nobody gets any, and leaves no code that could be guessed', async () => {
    // Makes the account without sending a mail, so neither `codes` nor the mail counts are
    // touched.
    accounts.signUpAsBefore('ada@example.org')
    failure = null
    await ask('eve@example.org')
    failure = new MailOutage()
    // Together 50 failed requests from one network, far more than the limits for an address or a
    // network would let through if outages counted.
    for (let count = 0; count < 25; count++) {
      expect(await ask('ada@example.org')).toBe('mail_not_sent')
      expect(await ask('eve@example.org')).toBe('mail_not_sent')
    }
    // After an outage `start` takes the counts back and returns before it saves the code. So the
    // last code is worthless, and the one from before the outage still works.
    expect(refusal(() => register('eve@example.org', codes.at(-1)))).toBe(WRONG_CODE)
    expect(refusal(() => register('eve@example.org', codes[0]))).toBe('accepted')

    failure = null
    // With the mail sent before the outage these make five, the most that one network gets for an
    // address.
    for (let count = 0; count < 4; count++) expect(await ask('eve@example.org')).toBe('sent')
    expect(await ask('eve@example.org')).toBe('rate_limited')
  })

  it('counts where whoever asked for it may be the reason, and its code stays good', async () => {
    failure = new Error('mail provider returned HTTP 422')
    // Twenty different addresses, so it is the limit of the network that refuses the next request,
    // not that of an address.
    for (let count = 0; count < 20; count++) expect(await ask(`ada-${count}@example.org`)).toBe('mail_not_sent')
    expect(await ask('ada@example.org')).toBe('rate_limited')
    // The refused request never reached the mailer, so the last code noted is still the one for
    // ada-19.
    expect(register('ada-19@example.org', codes.at(-1))).toHaveProperty('signupId')
  })
})

describe('the mail that an address gets in an hour', () => {
  const ask = (network: string, email = 'ada@example.org') => accounts.service.signupStart({ email }, network)
  async function askUntilRefused(network: string, spell?: (count: number) => string) {
    let count = 0
    // Any failure ends the loop, and the result is the number of mails accepted before it.
    while (await ask(network, spell?.(count)).catch(() => null)) count++
    return count
  }

  it('leaves room for its owner when a stranger asks as often as one network can', async () => {
    expect(await askUntilRefused('stranger')).toBe(5)
    expect(await ask('home')).toEqual({ ok: true })
    expect(await ask('home')).toEqual({ ok: true })
    // The stranger got five mails, but only the first three counted for all networks. Two from
    // home fill that shared count of five, and the third is refused.
    await expect(ask('home')).rejects.toThrow('too many attempts')
  })

  it.each([
    ['the address', () => 'ada@example.org'],
    ['other words behind a plus', (count: number) => `ada+${count}+a@example.org`],
    ['both ways to write the domain', (count: number) => `ada@${count % 2 ? 'bücher' : 'xn--bcher-kva'}.example`],
  ])('stays little, however many networks ask, with %s', async (_about, spell) => {
    let mails = 0
    // The second round shows that coming back later with the same networks yields nothing more.
    for (let round = 0; round < 2; round++) {
      for (let network = 0; network < 10; network++) mails += await askUntilRefused(`stranger-${network}`, spell)
    }
    // The first network gets five mails, three of them on the shared count. The second gets two,
    // which fill it, and the others get none: 5 + 2 = 7.
    expect(mails).toBe(7)
    expect(accounts.outbox.messages).toHaveLength(7)
  })

  it('goes to the address as typed, and counts a plus in the first place as a name of its own', async () => {
    // If the part from the plus on were dropped here too, all eight would share one mailbox and
    // the sixth request would be refused.
    for (let count = 0; count < 8; count++) await ask(`home-${count}`, `+${count}@example.org`)
    await ask('home', 'Ada+Shop@example.org')
    expect(accounts.outbox.messages.map(({ to }) => to).slice(-2)).toEqual(['+7@example.org', 'ada+shop@example.org'])
  })
})
