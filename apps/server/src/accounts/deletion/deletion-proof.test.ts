/*
 * Tests the password proof that leads to a signed intent, for a person who belongs to `mirel` but
 * not to `tavra`. `start` sends a valid request with a few fields changed, while `prove` also
 * keeps the client, so that its result can be finished. `finish` signs with plain JSON unless told
 * otherwise, which lets a test read the order back from the intent. The clock moves only when a
 * test moves it, so expiry times can be compared exactly.
 */
import { TOTP } from 'otpauth'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { proving } from '../../../test/opaque-client.ts'
import type { AccountSession } from '../../http/callers.ts'
import { anAccountService, PASSWORD, refusal } from '../test/an-account-service.ts'
import { DELETION_TARGETS } from './deletion-targets.ts'

const EMAIL = 'ada@example.org'
const AGAIN = '401 reauth_required: sign in again to delete'

let accounts: ReturnType<typeof anAccountService>
let session: AccountSession
beforeEach(async () => {
  accounts = anAccountService()
  session = accounts.sessionOf(await accounts.signUp(EMAIL))
  // A first membership has generation 1, as the request below expects. The last argument is the
  // time of joining.
  accounts.store.enrolApp(session.accountId, 'mirel', 1)
})
afterEach(() => accounts.close())

/**
 * This login request is shared and its client is not kept, so it serves only for starts that are
 * never finished.
 */
const request = {
  version: 1,
  action: 'account-delete',
  confirmApps: ['mirel', 'tavra'],
  expectedGenerations: { mirel: 1, tavra: null },
  startLoginRequest: proving(PASSWORD).startLoginRequest,
}
const start = (changes: object = {}, by = session) =>
  accounts.service.deletionIntentStart(by, { ...request, ...changes }, DELETION_TARGETS)

function prove(changes: object = {}, password = PASSWORD) {
  const { startLoginRequest, finishFor } = proving(password)
  const { loginId, loginResponse } = start({ startLoginRequest, ...changes })
  return { version: 1, loginId, finishLoginRequest: finishFor(loginResponse) }
}
const finish = (body: unknown, by = session, sign: (order: object) => string = JSON.stringify) =>
  accounts.service.deletionIntentFinish(by, body, sign)

it('ends in an intent for what was named at its start', () => {
  // The proof is valid for 120 seconds from its start, the intent for 60 from the finish.
  const expiresIn = (seconds: number) => new Date(accounts.clock.now() + seconds * 1000).toISOString()
  expect(start()).toMatchObject({ version: 1, secondFactorRequired: false, expiresAt: expiresIn(120) })
  const { intent, ...answer } = finish(prove({ action: 'mirel-data-delete', confirmApps: ['mirel'] }))
  expect(answer).toEqual({ version: 1, operationId: expect.any(String), expiresAt: expiresIn(60) })
  // The order carries both generations, even though this action deletes only in `mirel`.
  expect(JSON.parse(intent)).toEqual({
    aud: 'accounts',
    sub: session.accountId,
    action: 'mirel-data-delete',
    generations: { mirel: 1, tavra: null },
    operationId: answer.operationId,
  })
})

describe('does not start', () => {
  const CONFIRM = 'confirm exactly the apps this action deletes'
  const GENERATIONS = 'invalid expected generations'
  const MISMATCH = '409 generation_mismatch: generation mismatch'

  // The rows cover the shape of the request first, then its agreement with the stored memberships.
  // `constructor` is there because every plain object inherits a property of that name, so a
  // simple lookup would find something.
  it.each([
    ['with an unknown field', { more: 1 }, 'invalid deletion request'],
    ['for an unknown action', { action: 'constructor' }, CONFIRM],
    ['when the applications are confirmed in another order', { confirmApps: ['tavra', 'mirel'] }, CONFIRM],
    ['when they are not listed', { confirmApps: 'mirel,tavra' }, CONFIRM],
    ['with a third generation', { expectedGenerations: { mirel: 1, tavra: null, kol: 1 } }, GENERATIONS],
    ['with generation zero', { expectedGenerations: { mirel: 0, tavra: null } }, GENERATIONS],
    ['for another membership', { expectedGenerations: { mirel: 2, tavra: null } }, MISMATCH],
    ['for no membership where there is one', { expectedGenerations: { mirel: null, tavra: null } }, MISMATCH],
  ])('%s', (_about, changes, answer) => {
    expect(refusal(() => start(changes))).toBe(answer)
  })

  it('while one of the applications is deleting', () => {
    const suspended = { app: 'mirel', generation: 1, state: 'suspended', operationId: 'op', at: 1 } as const
    accounts.store.changeMembership(session.accountId, suspended)
    expect(refusal(() => start())).toBe('409 deletion_pending: a deletion is already pending')
    // Only the applications that the action deletes from are checked, so the suspended membership
    // in `mirel` does not block `tavra`.
    expect(start({ action: 'tavra-data-delete', confirmApps: ['tavra'] })).toHaveProperty('loginId')
  })

  it('more often than a sign-in', () => {
    // Ten starts are allowed, as with sign-ins, and the eleventh is refused.
    for (let count = 0; count < 10; count++) start()
    expect(refusal(() => start())).toContain('429 rate_limited')
  })
})

it('takes a proof once, within two minutes, and only from the session that started it', () => {
  const own = prove()
  const other = accounts.sessionOf(accounts.signIn(EMAIL))
  expect(refusal(() => finish(own, other))).toBe(AGAIN)
  // A malformed body is refused before the proof is looked up, so `own` can still be used two
  // lines below.
  expect(refusal(() => finish({ ...own, more: 1 }))).toBe('invalid deletion request')
  expect(refusal(() => finish(null))).toBe('invalid deletion request')
  expect(refusal(() => finish(own))).toBe('accepted')
  expect(refusal(() => finish(own))).toBe(AGAIN)

  const wrong = prove({}, 'wrong')
  expect(refusal(() => finish(wrong))).toBe('401 invalid_proof: password proof failed')
  // The second answer differs because the failed attempt has ended the proof.
  expect(refusal(() => finish(wrong))).toBe(AGAIN)

  const late = prove()
  accounts.clock.advance(2 * 60_000)
  expect(refusal(() => finish(late))).toBe(AGAIN)
})

it('can be finished again when the intent could not be signed', () => {
  const proof = prove()
  const failing = () => {
    throw new Error('no key')
  }
  expect(() => finish(proof, session, failing)).toThrow('no key')
  // The proof is ended before the intent is signed. An error that is not a refusal undoes that, so
  // the same proof is accepted here.
  expect(refusal(() => finish(proof))).toBe('accepted')
})

it('asks for the authenticator where there is one, and takes no recovery code for it', () => {
  const { service, clock } = accounts
  const { secret } = service.twoStepSetup(session)
  const code = () => new TOTP({ secret }).generate({ timestamp: clock.now() })
  const { recoveryCodes } = service.twoStepConfirm(session, { code: code() })
  expect(start().secondFactorRequired).toBe(true)

  const FAILED = '401 invalid_second_factor: second factor failed'
  // In turn: no code, a recovery code, a valid code after a space, and a valid code as a number.
  // Only the exact string is accepted.
  for (const secondFactorCode of [undefined, recoveryCodes[0], ` ${code()}`, Number(code())]) {
    const proof = { ...prove(), ...(secondFactorCode !== undefined && { secondFactorCode }) }
    expect(refusal(() => finish(proof))).toBe(FAILED)
    // A failed second step also uses up the proof, so the right code comes too late. The loop
    // makes four starts, six in the whole test, which stays below the limit of ten.
    expect(refusal(() => finish({ ...proof, secondFactorCode: code() }))).toBe(AGAIN)
  }
  expect(refusal(() => finish({ ...prove(), secondFactorCode: code() }))).toBe('accepted')
})
