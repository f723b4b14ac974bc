/*
 * Drives two-step sign-in through an account service whose clock moves only when a test advances
 * it. Before each test an account signs up, and `session` holds its session. Setup hands out a
 * secret, a code made from it turns the second step on and yields the recovery codes, and from
 * then on a password sign-in answers with a challenge that `finish` exchanges for a session.
 * Refusals are compared as text, where `accepted` means that nothing was thrown.
 */
import { TOTP } from 'otpauth'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { AccountSession } from '../../http/callers.ts'
import { anAccountService, refusal } from '../test/an-account-service.ts'

const EMAIL = 'ada@example.org'
/**
 * Milliseconds that one code of the app lasts, the same 30 seconds that the authenticator link
 * states.
 */
const PERIOD = 30_000
const ENTER_CODE = '400 invalid_code: enter the current 6-digit code'
const WRONG_CODE = '400 invalid_code: that code is incorrect'
const UNAUTHORISED = '401 unauthorised: unauthorised'
const NOT_CONFIGURED = 'ORVANE_TAVRA_2FA_KEY is not configured on the server'

let accounts: ReturnType<typeof anAccountService>
let session: AccountSession
beforeEach(async () => {
  accounts = anAccountService()
  session = accounts.sessionOf(await accounts.signUp(EMAIL))
})
afterEach(() => accounts.close())

/**
 * Reads the service's clock, so that test and server agree on the period. `codeOf(secret, -1)` is
 * the code of 30 seconds ago.
 */
const codeOf = (secret: string, periods = 0) =>
  new TOTP({ secret }).generate({ timestamp: accounts.clock.now() + periods * PERIOD })
const confirm = (code: unknown) => accounts.service.twoStepConfirm(session, { code })
const disable = (code: unknown) => accounts.service.twoStepDisable(session, { code })

/**
 * Works only while the second step is off, since setup refuses an account that has it on.
 */
function turnedOn() {
  const { secret } = accounts.service.twoStepSetup(session)
  return { secret, ...confirm(codeOf(secret)) }
}

function challenge() {
  const answer = accounts.signIn(EMAIL)
  return 'challengeToken' in answer ? answer.challengeToken : ''
}
/**
 * The code is `unknown` so that a test can also send something that is no text.
 */
const finish = (challengeToken: string, code: unknown) =>
  accounts.service.finishTwoFactor({ challengeToken, code }, undefined, 'Chrome on Linux')

describe('setting two-step sign-in up', () => {
  it('hands out a secret for an authenticator app and takes only the codes of the newest', () => {
    // Setup refuses only an enabled secret. One that still waits for its first code is overwritten
    // by the next setup.
    const { secret: replaced } = accounts.service.twoStepSetup(session)
    const { secret, uri } = accounts.service.twoStepSetup(session)
    expect(secret).toMatch(/^[A-Z2-7]{32}$/)
    expect(uri).toBe(
      `otpauth://totp/Orvane%20Tavra:ada%40example.org?issuer=Orvane%20Tavra&secret=${secret}&algorithm=SHA1&digits=6&period=30`,
    )
    expect(accounts.service.twoStepStatus(session)).toEqual({ enabled: false })
    // Six digits from the replaced secret get as far as the comparison. Five digits already fail
    // the check of the form, hence the other message.
    expect(refusal(() => confirm(codeOf(replaced)))).toBe(WRONG_CODE)
    expect(refusal(() => confirm('12345'))).toBe(ENTER_CODE)

    const { recoveryCodes } = confirm(codeOf(secret))
    expect(new Set(recoveryCodes).size).toBe(10)
    // Eight random bytes make 16 hex digits, shown as four groups of four.
    for (const code of recoveryCodes) expect(code).toMatch(/^[0-9A-F]{4}(-[0-9A-F]{4}){3}$/)
    expect(accounts.service.twoStepStatus(session)).toEqual({ enabled: true })
    expect(refusal(() => accounts.service.twoStepSetup(session))).toBe(
      '409 already_enabled: two-step sign-in is already enabled',
    )
    // Confirming looks for a secret that isn't enabled yet. None is left, so even a correct code
    // gets this message.
    expect(refusal(() => confirm(codeOf(secret)))).toBe(ENTER_CODE)
  })

  it('replaces no secret that another server has turned on at the same moment', () => {
    const { db } = accounts
    const exec = db.exec.bind(db)
    // Lets the other server finish just before the first `exec` of this setup. The mock works
    // once, so the calls inside `turnedOn` reach the real database. Setup has to look for an
    // enabled secret inside its transaction, or it would overwrite the new one.
    vi.spyOn(db, 'exec').mockImplementationOnce((sql) => {
      turnedOn()
      exec(sql)
    })
    expect(refusal(() => accounts.service.twoStepSetup(session))).toMatch('already_enabled')
    expect(accounts.service.twoStepStatus(session)).toEqual({ enabled: true })
  })

  it('needs somebody who has just signed in', () => {
    const stale = { ...session, fresh: false }
    const message = '401 reauth_required: sign in again to change this'
    expect(refusal(() => accounts.service.twoStepSetup(stale))).toBe(message)
    // The empty body shows that freshness is checked before the code.
    expect(refusal(() => accounts.service.twoStepConfirm(stale, {}))).toBe(message)
    expect(refusal(() => accounts.service.twoStepDisable(stale, {}))).toBe(message)
  })

  it('is turned off by a code of the app, never by a recovery code', () => {
    const { secret, recoveryCodes } = turnedOn()
    // Turning off accepts six digits only and never asks the recovery codes, so this one isn't
    // used up either.
    expect(refusal(() => disable(recoveryCodes[0]))).toBe(ENTER_CODE)
    expect(disable(codeOf(secret))).toEqual({ enabled: false })
    expect(accounts.signIn(EMAIL)).toHaveProperty('sessionToken')
  })

  it('counts wrong codes as attempts to sign in', () => {
    accounts.service.twoStepSetup(session)
    // The attempt is counted before the code is checked, and the count outlasts the refusal. Ten
    // tries reach the check and the eleventh doesn't.
    for (let attempt = 0; attempt < 10; attempt++) expect(refusal(() => confirm('000000'))).toBe(WRONG_CODE)
    expect(refusal(() => confirm('000000'))).toBe('429 rate_limited: too many attempts; try again later')
    // The password step shares this count, so it is blocked too.
    expect(refusal(() => accounts.signIn(EMAIL))).toMatch(/^429/)
  })
})

describe('the second step of sign-in', () => {
  it.each([
    ['the period before', -1, 'accepted'],
    ['the next period', 1, 'accepted'],
    ['two periods before', -2, UNAUTHORISED],
  ])('takes codes of one period either way: %s', (_about, periods, outcome) => {
    const { secret } = turnedOn()
    expect(refusal(() => finish(challenge(), codeOf(secret, periods)))).toBe(outcome)
  })

  it('comes before any session, and takes each recovery code once, however it is typed', () => {
    const { recoveryCodes } = turnedOn()
    expect(accounts.service.listSessions(session).sessions).toHaveLength(1)
    const [dashed = '', spaced = ''] = recoveryCodes
    // The session is still labelled with the first step's method, which the challenge carried
    // along.
    expect(accounts.sessionOf(finish(challenge(), dashed.toLowerCase()))).toMatchObject({ method: 'password' })
    expect(finish(challenge(), spaced.replaceAll('-', ' '))).toHaveProperty('sessionToken')
    // The lower-case form above was this same code, because case and dashes are dropped before
    // comparing.
    expect(refusal(() => finish(challenge(), dashed))).toBe(UNAUTHORISED)
  })

  it('takes each code of the app once. Turning the second step on or off uses none up', () => {
    const { secret } = turnedOn()
    const code = codeOf(secret)
    expect(refusal(() => finish(challenge(), code))).toBe('accepted')
    expect(refusal(() => finish(challenge(), code))).toBe(UNAUTHORISED)
    // The account remembers the last period used and takes only later ones. After period P, both P
    // and P-1 fail, while P+1 passes.
    expect(refusal(() => finish(challenge(), codeOf(secret, -1)))).toBe(UNAUTHORISED)
    expect(refusal(() => finish(challenge(), codeOf(secret, 1)))).toBe('accepted')

    expect(disable(code)).toEqual({ enabled: false })
    // Turning off also forgets the last used period. Otherwise P+1 would still stand, and the new
    // secret's code for P would be refused.
    const { secret: next } = turnedOn()
    expect(refusal(() => finish(challenge(), codeOf(next)))).toBe('accepted')
  })

  it('lets people try again until two minutes have passed', () => {
    const { secret } = turnedOn()
    const token = challenge()
    expect(refusal(() => finish(token, '000000'))).toBe(UNAUTHORISED)
    expect(refusal(() => finish(token, codeOf(secret)))).toBe('accepted')
    expect(refusal(() => finish(token, codeOf(secret)))).toBe(UNAUTHORISED)

    const late = challenge()
    // Four periods of 30 seconds are the two minutes. The code is made for the new time, so only
    // the challenge is too old.
    accounts.clock.advance(4 * PERIOD)
    expect(refusal(() => finish(late, codeOf(secret)))).toBe(UNAUTHORISED)
  })

  it.each([
    ['a token that is too long', 'a'.repeat(129), '123456'],
    ['a code that is too long', 'a', '1'.repeat(65)],
    ['a code that is no text', 'a', 123456],
  ])('refuses %s as invalid', (_about, token, code) => {
    expect(() => finish(token, code)).toThrow('invalid second-factor request')
  })
})

describe('the two-step key', () => {
  it('must have 32 bytes', () => {
    const twoFactorKey = Buffer.alloc(31).toString('base64')
    expect(() => anAccountService({ twoFactorKey })).toThrow(
      'ORVANE_TAVRA_2FA_KEY must be base64 for exactly 32 random bytes',
    )
  })

  it('is needed by whatever reads or makes a secret', () => {
    const { recoveryCodes } = turnedOn()
    const keyless = anAccountService({ store: accounts.store, now: accounts.clock.now, twoFactorKey: '' })
    // Both services get the same challenge and code, so the last line can tell whether the failed
    // call changed anything.
    const body = { challengeToken: challenge(), code: recoveryCodes[0] }
    expect(() => keyless.service.finishTwoFactor(body)).toThrow(NOT_CONFIGURED)
    expect(() => keyless.service.twoStepSetup(session)).toThrow(NOT_CONFIGURED)
    keyless.service.close()
    // The failed attempt has not used the recovery code up.
    expect(accounts.service.finishTwoFactor(body)).toHaveProperty('sessionToken')
  })

  it('opens a secret for its own account only', async () => {
    const { secret } = turnedOn()
    const eve = accounts.sessionOf(await accounts.signUp('eve@example.org'))
    // Copies the sealed secret, still enabled, into a row of the other account. The code is
    // correct for it, but the secret was sealed with the first account's id and can't be opened
    // under another.
    accounts.db.exec(`
      INSERT INTO account_two_step
      SELECT '${eve.accountId}', secret_iv, secret_ciphertext, secret_tag, enabled FROM account_two_step`)
    expect(() => accounts.service.twoStepDisable(eve, { code: codeOf(secret) })).toThrow('unable to authenticate')
  })
})
