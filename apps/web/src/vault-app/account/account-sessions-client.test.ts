/*
 * Checks AccountSessionsClient in two ways. The first test talks to a running account server, on
 * which one person has two sessions, and needs the setup to have made them in order. The table
 * after it uses no server: it hands the client ready answers and checks which message and status
 * the error carries.
 */
import { AccountClient, type IssuedSession } from '@orvane-tavra/web-core/accounts'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { AccountSessionsClient } from './account-sessions-client.ts'

const person = { email: 'ada@example.org', password: 'correct horse battery staple' }

let server: Awaited<ReturnType<typeof startAccountServer>>
let client: AccountSessionsClient
let here: IssuedSession

beforeAll(async () => {
  server = await startAccountServer()
  // The added slash checks that the client cuts it off, since its paths begin with one themselves.
  client = new AccountSessionsClient({ baseUrl: `${server.url}/` })
  const accounts = new AccountClient({ baseUrl: server.url })
  await accounts.startSignup(person.email)
  here = await accounts.finishSignup({ ...person, code: (await accounts.devCode(person.email)) ?? '' })
  // Signing up gave the session in `here`; this login adds a second one, which the first test
  // ends.
  await accounts.login(person)
})
afterAll(() => server.stop())

it('lists the sessions of the account and ends one of them', async () => {
  const { sessions } = await client.list(here.sessionToken)
  // The asking session comes first, so sessions[1] is the other one and ending it leaves `here`
  // usable.
  expect(sessions.map(({ current }) => current)).toEqual([true, false])
  await client.revoke(here.sessionToken, sessions[1]!.id)
  expect((await client.list(here.sessionToken)).sessions).toEqual([sessions[0]])

  const unknown = client.revoke(here.sessionToken, 'a'.repeat(32))
  await expect(unknown).rejects.toMatchObject({ name: 'AccountSessionsError', status: 404, code: 'not_found' })
})

it.each([
  ['the message of a refusal', 401, '{"error":"reauth_required","message":"sign in again"}', 'sign in again'],
  ['its code where it has no message', 429, '{"error":"rate_limited"}', 'rate_limited'],
  ['the status where there is no JSON', 502, '<h1>Bad gateway</h1>', 'HTTP 502'],
  [
    'that an answer of something in between is no success',
    200,
    '<h1>Sign in to the wifi</h1>',
    "The server's answer could not be read.",
  ],
])('tells %s', async (_what, status, body, message) => {
  // The last row has status 200 and still must be rejected, because HTML gives no readable answer.
  const somewhere = new AccountSessionsClient({ baseUrl: '', fetchImpl: async () => new Response(body, { status }) })
  await expect(somewhere.revoke('token', 'id')).rejects.toMatchObject({ message, status })
})
