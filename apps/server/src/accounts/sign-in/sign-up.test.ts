import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { registering } from '../../../test/opaque-client.ts'
import { anAccountService, refusal } from '../test/an-account-service.ts'

const WRONG_CODE = '400 invalid_code: that code is wrong or has expired'
const MINUTE = 60_000

let accounts: ReturnType<typeof anAccountService>
beforeEach(() => {
  accounts = anAccountService()
})
afterEach(() => accounts.close())

const { registrationRequest } = registering('correct horse')
const register = (email: string, code: unknown, request = registrationRequest, address?: string) =>
  accounts.service.signupRegister({ email, code, registrationRequest: request }, address)

/** Begins a sign-up up to its accepted code, and returns the body that finishes it. */
async function pendingSignup() {
  const code = await accounts.mailedCode('ada@example.org')
  const { registrationRequest, recordFor } = registering('correct horse')
  const { signupId, registrationResponse } = register('ada@example.org', code, registrationRequest)
  return { signupId, registrationRecord: recordFor(registrationResponse) }
}

describe('sign-up', () => {
  it('ends with a session of an account that has no vault yet', async () => {
    const issued = await accounts.signUp(' Ada@Example.org ')
    const session = accounts.sessionOf(issued)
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
  ])('refuses an address: %s', async (_about, body, message) => {
    await expect(accounts.service.signupStart(body)).rejects.toThrow(message)
  })

  it('answers the same for an address that has an account, and tells only its owner', async () => {
    await accounts.signUp('ada@example.org')
    expect(await accounts.service.signupStart({ email: 'ada@example.org' })).toEqual({ ok: true })
    expect(accounts.outbox.latest('ada@example.org')).toMatchObject({
      subject: 'Orvane Tavra: you already have an account',
      text: expect.not.stringMatching(/\d{6}/),
    })
    expect(refusal(() => register('ada@example.org', '000000'))).toBe(WRONG_CODE)
  })

  it('fails when the mail can not be handed over, and the code stays good', async () => {
    const sent: string[] = []
    const mailer = {
      async send({ subject }: { subject: string }) {
        sent.push(subject.split(': ')[1]!)
        throw new Error('mail provider returned HTTP 422')
      },
    }
    const failing = anAccountService({ mailer })
    await expect(failing.service.signupStart({ email: 'ada@example.org' })).rejects.toThrow('HTTP 422')
    const body = { email: 'ada@example.org', code: sent[0], registrationRequest }
    expect(failing.service.signupRegister(body)).toHaveProperty('signupId')
    failing.close()
  })

  it('lets one of two sign-ups of an address win', async () => {
    const [first, second] = [await pendingSignup(), await pendingSignup()]
    expect(accounts.service.signupFinish(first)).toHaveProperty('sessionToken')
    expect(refusal(() => accounts.service.signupFinish(second))).toBe(
      '409 account_exists: an account with that email exists',
    )
  })

  it('expires 15 minutes after the code was accepted', async () => {
    const finish = await pendingSignup()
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
    expect(accounts.service.signupFinish(finish)).toHaveProperty('sessionToken')
  })
})

describe('a mailed code', () => {
  it('is good for one registration', async () => {
    const code = await accounts.mailedCode('ada@example.org')
    expect(register('ada@example.org', ` ${code} `)).toHaveProperty('registrationResponse')
    expect(refusal(() => register('ada@example.org', code))).toBe(WRONG_CODE)
  })

  it.each([
    ['of the wrong form', 'too short'],
    ['well formed but unreadable', 'A'.repeat(43)],
  ])('is not used up by a request that is %s', async (_about, request) => {
    const code = await accounts.mailedCode('ada@example.org')
    expect(() => register('ada@example.org', code, request)).toThrow(
      'registrationRequest is not a valid OPAQUE message',
    )
    expect(register('ada@example.org', code)).toHaveProperty('signupId')
  })

  it('is refused from the moment it expires', async () => {
    const code = await accounts.mailedCode('ada@example.org')
    accounts.clock.advance(10 * MINUTE)
    expect(refusal(() => register('ada@example.org', code))).toBe(WRONG_CODE)
  })

  const wrong = (code = '') => (code === '000000' ? '000001' : '000000')

  /** Asks for a code at home, and lets some other addresses make five wrong guesses each. */
  async function afterGuessesOf(addresses: number) {
    const code = await accounts.mailedCode('ada@example.org', 'home')
    const guess = (address: string, typed = wrong(code)) =>
      refusal(() => register('ada@example.org', typed, registrationRequest, address))
    for (let count = 0; count < addresses * 5; count++) expect(guess(`guesser-${count % addresses}`)).toBe(WRONG_CODE)
    return { code, guess }
  }

  it('is ended by wrong guesses for the address that made them, and for nobody else', async () => {
    const { code, guess } = await afterGuessesOf(1)
    expect(guess('guesser-0', code)).toBe(WRONG_CODE)
    expect(guess('on the way', code)).toBe('accepted')
  })

  it('can not be found by somebody with many addresses, and still works where it was asked for', async () => {
    const { code, guess } = await afterGuessesOf(10)
    expect(guess('another', code)).toBe(WRONG_CODE)
    expect(guess('home')).toBe(WRONG_CODE)
    expect(guess('home', code)).toBe('accepted')
  })

  it('works for everybody who has asked while a code was valid, also when a stranger has asked last', async () => {
    await accounts.mailedCode('ada@example.org', 'first device')
    const { code, guess } = await afterGuessesOf(5)
    expect(guess('another', code)).toBe(WRONG_CODE)
    expect(guess('first device')).toBe(WRONG_CODE)
    expect(guess('first device', code)).toBe('accepted')
  })

  it('is no longer kept for somebody whose own code has expired', async () => {
    await accounts.mailedCode('ada@example.org', 'first device')
    accounts.clock.advance(10 * MINUTE)
    const { code, guess } = await afterGuessesOf(5)
    expect(guess('first device', code)).toBe(WRONG_CODE)
  })

  it('survives four wrong guesses, and not the fifth', async () => {
    for (const [guesses, outcome] of [
      [4, 'accepted'],
      [5, WRONG_CODE],
    ] as const) {
      const code = await accounts.mailedCode('ada@example.org')
      for (let guess = 0; guess < guesses; guess++) {
        expect(refusal(() => register('ada@example.org', wrong(code)))).toBe(WRONG_CODE)
      }
      expect(refusal(() => register('ada@example.org', code))).toBe(outcome)
    }
  })
})

describe('the mail that an address gets in an hour', () => {
  const ask = (network: string) => accounts.service.signupStart({ email: 'ada@example.org' }, network)
  async function askUntilRefused(network: string) {
    let count = 0
    while (await ask(network).catch(() => null)) count++
    return count
  }

  it('leaves room for its owner when a stranger asks as often as one network can', async () => {
    expect(await askUntilRefused('stranger')).toBe(5)
    expect(await ask('home')).toEqual({ ok: true })
    expect(await ask('home')).toEqual({ ok: true })
    await expect(ask('home')).rejects.toThrow('too many attempts')
  })

  it('stays little, however many networks ask', async () => {
    let mails = 0
    for (let round = 0; round < 2; round++) {
      for (let network = 0; network < 10; network++) mails += await askUntilRefused(`stranger-${network}`)
    }
    expect(mails).toBe(7)
    expect(accounts.outbox.messages).toHaveLength(7)
  })
})
