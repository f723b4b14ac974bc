/*
 * Sends requests to the limit routes of a running server and compares whole answers, refusals
 * included. One server and its two sessions, an old and a fresh one, serve all tests but the last,
 * so limits stored by one test are what the next is measured against. The order counts: the first
 * test expects the starting limits of 5000 cents and 30 uses, and leaves 5000 and 31.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer } from '../../../../test/test-server.ts'
import { startAgentServer } from '../../test/agent-server.ts'

const LIMITS = '/api/agent/v1/account-limits'
const common = { version: 1, currency: 'AUD', dayTimeZone: 'Australia/Perth' }
/**
 * Both values are `unknown` so that a test can also send what isn't a number.
 */
const limits = (dailySpendLimitCents: unknown, agentUsesPerMinute: unknown) => {
  return { version: 1, dailySpendLimitCents, agentUsesPerMinute }
}

const reauth = {
  status: 401,
  body: { error: 'reauth_required', message: 'sign in again to raise account limits' },
}
const invalid = (message: string) => ({ status: 400, body: { error: 'invalid_request', message } })
const stored = (dailySpendLimitCents: number, agentUsesPerMinute: number) => {
  return { status: 200, body: { ...common, dailySpendLimitCents, agentUsesPerMinute } }
}

let server: Awaited<ReturnType<typeof startAgentServer>>
let sessions: ReturnType<typeof server.anOldAndAFreshSession>
beforeAll(async () => {
  server = await startAgentServer()
  sessions = server.anOldAndAFreshSession()
})
afterAll(() => server.stop())

it('an owner lowers the limits at any time, and raises either of them only after signing in again', async () => {
  const change = (session: string, body: unknown) => server.send(session, 'PUT', LIMITS, body)
  const { old, fresh } = sessions
  expect(await server.send(old, 'GET', LIMITS)).toEqual(stored(5000, 30))
  expect(await change(old, limits(4999, 30))).toEqual(stored(4999, 30))
  // A raise is measured against what is stored now: 5000 was the limit at the start, but is above
  // the 4999 just set.
  expect(await change(old, limits(5000, 30))).toEqual(reauth)
  // One raised value is enough: spend falls from 4999 to 0, yet 31 uses exceed 30.
  expect(await change(old, limits(0, 31))).toEqual(reauth)
  expect(await change(fresh, limits(5000, 31))).toEqual(stored(5000, 31))
  expect(await server.send(old, 'GET', LIMITS)).toEqual(stored(5000, 31))
})

it('a limit that is raised and wrong is refused for the session first', async () => {
  // Only the spend is above its current limit, and it is beyond the permitted maximum too.
  const body = limits(9_000_000_000, 1)
  expect(await server.send(sessions.old, 'PUT', LIMITS, body)).toEqual(reauth)
  expect(await server.send(sessions.fresh, 'PUT', LIMITS, body)).toEqual(
    invalid('spend must be whole AUD cents between 0 and 1000000000'),
  )
})

it.each([
  ['null', 'invalid account grant limits'],
  ['[]', 'invalid account grant limits'],
  ['7', 'invalid account grant limits'],
  // Compared as it is, this object would throw.
  [JSON.stringify(limits({ valueOf: 1, toString: 1 }, 1)), 'spend must be whole AUD cents between 0 and 1000000000'],
])('the body %s is refused', async (body, message) => {
  // None of these bodies holds a number above a current limit, so the old session gets as far as
  // validation.
  expect(await server.send(sessions.old, 'PUT', LIMITS, body)).toEqual(invalid(message))
})

it('agents neither read nor set the limits', async () => {
  const { credential } = server.anAgent()
  for (const method of ['GET', 'PUT']) expect((await server.send(credential, method, LIMITS)).status).toBe(403)
})

it('with the development token, limits can only be lowered', async () => {
  // A server of its own, whose limits the earlier tests haven't changed.
  const developed = await startTestServer()
  expect(await developed.send('PUT', LIMITS, { body: limits(100, 30) })).toMatchObject(stored(100, 30))
  expect(await developed.send('PUT', LIMITS, { body: limits(101, 30) })).toMatchObject(reauth)
  await developed.stop()
})
