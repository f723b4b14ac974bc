/*
 * Runs two-step sign-in against a real account server whose clock the tests move. Both tests share
 * one app and run in order: the first leaves a fresh session, so the second can set up two-step
 * sign-in without a password prompt.
 */
import { generateTotp } from '@orvane-tavra/web-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import type { App } from '../app.ts'
import { aNetwork, aWebVault, PASSWORD } from '../test/a-web-vault.ts'
import { confirmTwoStep, isTwoStepOn, setUpTwoStep, turnOffTwoStep } from './two-step-settings.ts'

const network = aNetwork()
let server: Awaited<ReturnType<typeof startAccountServer>>
let app: App

beforeAll(async () => {
  server = await startAccountServer()
  const ada = await aWebVault(server)
  await ada.signUp('ada@example.org')
  app = ada.app
})
afterAll(() => server.stop())

it('asks for the vault password when the sign-in is too old to set up two-step sign-in', async () => {
  // A session may change credentials for 10 minutes, so 11 make it too old.
  server.clock.advance(11 * 60_000)
  const earlier = app.api.token
  const setup = setUpTwoStep(app)
  // The prompt opens only after the server has said that the session is too old, hence the
  // polling.
  await expect.poll(() => app.passwordPrompt.requestId).not.toBeNull()
  app.passwordPrompt.settle(app.passwordPrompt.requestId, PASSWORD)
  expect(await setup).toHaveProperty('secret')
  expect(app.api.token).not.toBe(earlier)
})

const codeOf = (secret: string) => generateTotp(secret, { timestamp: server.clock.now() }).token

it('turns two-step sign-in on and off, and tells a refused code from a lost answer', async () => {
  const { secret } = await setUpTwoStep(app)
  const code = codeOf(secret)
  // Keeps the wrong code wrong even if the right one happens to be 000000.
  const wrong = code === '000000' ? '000001' : '000000'
  await expect(confirmTwoStep(app, wrong)).rejects.toThrow('that code is incorrect')
  expect(await isTwoStepOn(app)).toBe(false)

  network.loseAnswers((path) => path.endsWith('/two-step/confirm'))
  // The server has turned it on, but the recovery codes went with the answer. The status request
  // still gets through, so the result is null and not an error.
  expect(await confirmTwoStep(app, code)).toBeNull()
  network.mend()
  expect(await isTwoStepOn(app)).toBe(true)

  // Moves on to a later time step, so that turning it off doesn't repeat the code that turned it
  // on.
  server.clock.advance(60_000)
  await turnOffTwoStep(app, codeOf(secret))
  const again = await setUpTwoStep(app)
  expect(await confirmTwoStep(app, codeOf(again.secret))).toHaveLength(10)
})
