import { afterAll, beforeAll, expect, it } from 'vitest'
import { proving, registering } from '../../../test/opaque-client.ts'
import { query } from '../../database/query.ts'
import { anAccountService, refusal } from '../test/an-account-service.ts'

const KNOWN = 'ada@example.org'
const UNKNOWN = 'eve@example.org'

let accounts: ReturnType<typeof anAccountService>
beforeAll(async () => {
  accounts = anAccountService()
  await accounts.signUp(KNOWN)
})
afterAll(() => accounts.close())

/**
 * Returns what each step answers, how many rows it writes and how many mails it sends. Writing takes most of an
 * answer's time, so different numbers of writes would tell the two addresses apart.
 */
async function stepsFor(email: string) {
  const { service, db, outbox } = accounts
  const rowsWritten = () => query<{ rows: number }>(db, 'SELECT total_changes() AS rows').get()!.rows
  const steps: unknown[] = []
  async function step(work: () => unknown) {
    const before = [rowsWritten(), outbox.messages.length] as const
    const answer = await work()
    steps.push([answer, rowsWritten() - before[0], outbox.messages.length - before[1]])
  }

  const guess = { email, code: '000000', registrationRequest: registering('guess').registrationRequest }
  await step(() => service.signupStart({ email }))
  await step(() => refusal(() => service.signupRegister(guess)))
  const { startLoginRequest } = proving('guess')
  const { loginId } = service.loginStart({ email, startLoginRequest })
  await step(() => Object.keys(service.loginStart({ email, startLoginRequest })))
  await step(() => refusal(() => service.loginFinish({ loginId, finishLoginRequest: 'A'.repeat(86) })))
  return steps
}

it('an address with an account and one without are answered alike, with equal work', async () => {
  const steps = await stepsFor(UNKNOWN)
  expect(await stepsFor(KNOWN)).toEqual(steps)
  expect(steps).toEqual([
    [{ ok: true }, expect.any(Number), 1],
    ['400 invalid_code: that code is wrong or has expired', 1, 0],
    [['loginId', 'loginResponse'], expect.any(Number), 0],
    ['401 unauthorised: unauthorised', 1, 0],
  ])
})
