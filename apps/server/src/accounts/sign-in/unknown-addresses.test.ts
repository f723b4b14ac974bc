/*
 * Checks that answers don't give away whether an address has an account. Each test starts with one
 * account, for `KNOWN`, and compares what the service returns, how many rows it writes and how
 * many mails it sends. The client messages are made once and used throughout, so a difference
 * between two answers can't come from the request.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { proving, registering } from '../../../test/opaque-client.ts'
import { query } from '../../database/query.ts'
import { anAccountService, refusal } from '../test/an-account-service.ts'

const KNOWN = 'ada@example.org'
const UNKNOWN = 'eve@example.org'
const KINDS = ['password', 'recovery'] as const
const WRONG_CODE = '400 invalid_code: that code is wrong or has expired'
const UNAUTHORISED = '401 unauthorised: unauthorised'

const { startLoginRequest } = proving('guess')
const guess = { code: '000000', registrationRequest: registering('guess').registrationRequest }
/**
 * Has the form of a login proof but proves nothing, so `loginFinish` gets as far as its 401
 * refusal.
 */
const finishLoginRequest = 'A'.repeat(86)

let accounts: ReturnType<typeof anAccountService>
beforeEach(async () => {
  accounts = anAccountService()
  await accounts.signUp(KNOWN)
})
afterEach(() => accounts.close())

/** Returns the part of the answer that is the same whenever the same is asked. */
function constantAnswer(email: string, kind: string): string {
  const { loginResponse } = accounts.service.loginStart({ email, kind, startLoginRequest })
  // The offsets count bytes: the first 32 become 64 hex digits. The rest of an OPAQUE login
  // response contains fresh random values and can't be compared.
  return Buffer.from(loginResponse, 'base64url').toString('hex', 0, 32)
}

/**
 * Returns what a request answers, how many rows it writes and how many mails it sends. Writing takes most of an answer's
 * time, so different numbers of writes would tell two addresses apart.
 */
async function workOf(request: () => unknown) {
  // SQLite counts the changed rows since the connection was opened, so only the difference between
  // two readings means something.
  const rowsWritten = () => query<{ rows: number }>(accounts.db, 'SELECT total_changes() AS rows').get()!.rows
  const before = [rowsWritten(), accounts.outbox.messages.length] as const
  const answer = await request()
  return [answer, rowsWritten() - before[0], accounts.outbox.messages.length - before[1]]
}

it('an address with an account and one without are answered alike, with equal work', async () => {
  const { service } = accounts
  async function stepsFor(email: string) {
    // Begun outside the measured steps, so that the last step has a login to fail.
    const { loginId } = service.loginStart({ email, startLoginRequest })
    return [
      await workOf(() => service.signupStart({ email })),
      await workOf(() => refusal(() => service.signupRegister({ email, ...guess }))),
      await workOf(() => Object.keys(service.loginStart({ email, startLoginRequest }))),
      await workOf(() => refusal(() => service.loginFinish({ loginId, finishLoginRequest }))),
    ]
  }

  const steps = await stepsFor(UNKNOWN)
  // Compares the exact numbers of rows for both addresses. The list below can therefore leave two
  // of them open with `expect.any(Number)`.
  expect(await stepsFor(KNOWN)).toEqual(steps)
  expect(steps).toEqual([
    [{ ok: true }, expect.any(Number), 1],
    [WRONG_CODE, 2, 0],
    [['loginId', 'loginResponse'], expect.any(Number), 0],
    [UNAUTHORISED, 1, 0],
  ])
})

it('no two addresses or credentials get the same answer, whatever stands in the address', () => {
  const endings = ['', '#', '#recovery', '##recovery', '#recovery#recovery', '#password']
  const asked = [KNOWN, UNKNOWN].flatMap((email) => endings.map((ending) => email + ending))
  const answers = asked.flatMap((email) => KINDS.map((kind) => constantAnswer(email, kind)))
  expect(new Set(answers).size).toBe(asked.length * KINDS.length)
})

it('who asks the same again does not notice that somebody has signed up or deleted their account since', async () => {
  const answers = () => KINDS.map((kind) => constantAnswer(UNKNOWN, kind))
  const first = answers()
  const { accountId } = await accounts.signUp(UNKNOWN)
  expect(answers()).toEqual(first)
  accounts.service.deleteAccount(accountId)
  expect(answers()).toEqual(first)
  await accounts.signUp(UNKNOWN, 'another password')
  expect(answers()).toEqual(first)
  // Proves that the last sign-up really took effect, so the equal answers above don't come from a
  // missing account.
  expect(accounts.signIn(UNKNOWN, 'another password')).toHaveProperty('sessionToken')
})

it('a refusal writes something also where nothing is left to refuse, since it would come much sooner otherwise', async () => {
  const { service } = accounts
  const { accountId } = await accounts.signUp(UNKNOWN)
  const { loginId } = service.loginStart({ email: UNKNOWN, startLoginRequest })
  // The login was begun while the account existed, so its finish now finds no account to refuse.
  service.deleteAccount(accountId)
  const finish = () => refusal(() => service.loginFinish({ loginId, finishLoginRequest }))
  expect(await workOf(finish)).toEqual([UNAUTHORISED, 1, 0])
  const guessAt = () => refusal(() => service.signupRegister({ email: 'nobody@example.org', ...guess }))
  // No code was ever asked for here, so one row is written. A wrong guess against a stored code
  // writes two, as the first test shows.
  expect(await workOf(guessAt)).toEqual([WRONG_CODE, 1, 0])
})
