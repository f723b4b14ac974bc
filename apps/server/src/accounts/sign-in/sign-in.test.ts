import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { proving } from '../../../test/opaque-client.ts'
import { anAccountService, PASSWORD, refusal } from '../test/an-account-service.ts'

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

function started(email = EMAIL, password = PASSWORD, kind?: string) {
  const { startLoginRequest, finishFor } = proving(password)
  const answer = accounts.service.loginStart({ email, startLoginRequest, kind })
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
    expect(finishing({ ...spent.finish, finishLoginRequest: 'A'.repeat(86) })).toBe(UNAUTHORISED)
    expect(finishing(spent.finish)).toBe(UNAUTHORISED)

    const late = started()
    accounts.clock.advance(2 * 60_000)
    expect(finishing(late.finish)).toBe(UNAUTHORISED)
  })

  it.each([
    ['an unknown kind', { kind: 'passkey' }, 'invalid sign-in kind'],
    ['a request of the wrong form', { startLoginRequest: 'a b' }, 'startLoginRequest is not a valid OPAQUE message'],
    ['a request that can not be read', { startLoginRequest: 'A'.repeat(43) }, 'startLoginRequest is not a valid'],
  ])('refuses %s as invalid', (_about, change, message) => {
    const body = { email: EMAIL, startLoginRequest: proving('').startLoginRequest, ...change }
    expect(() => accounts.service.loginStart(body)).toThrow(message)
  })
})
