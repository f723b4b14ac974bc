/*
 * Runs the calls of the consent page against a real test server, from the client's registration to
 * the address that takes the owner's answer back. The tests share one server, one signed-up vault
 * and one registered client, so what one test does to the session or the clock carries over to the
 * next. A hook signs the owner in again where a test has ended in the sign-in.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { submitSignIn } from '../entry/sign-in-flow.ts'
import { aNetwork, aWebVault, PASSWORD } from '../test/a-web-vault.ts'
import { consentCalls } from './consent-requests.ts'

const EMAIL = 'ada@example.org'
const REDIRECT = 'https://app.example/callback'

const network = aNetwork()
let server: Awaited<ReturnType<typeof startAccountServer>>
let vault: Awaited<ReturnType<typeof aWebVault>>
let request: Record<string, string>

beforeAll(async () => {
  server = await startAccountServer({ TAVRA_REMOTE_MCP: '1', PUBLIC_ORIGIN: 'https://vault.example' })
  vault = await aWebVault(server)
  await vault.signUp(EMAIL)
  const about = { client_name: 'Claude', redirect_uris: [REDIRECT] }
  const { body } = await server.send('POST', '/oauth/register', { as: null, body: about })
  request = {
    client_id: body.client_id,
    redirect_uri: REDIRECT,
    response_type: 'code',
    code_challenge_method: 'S256',
    code_challenge: 'c'.repeat(43),
    state: 'of the client',
    // Whoever sends the owner here writes the address, but never the owner's decision.
    decision: 'approve',
  }
})
afterAll(() => server.stop())

// The cases that end the session leave the vault at the sign-in. An open vault is left as it is.
beforeEach(async () => {
  if (vault.state().place.view === 'signin') await submitSignIn(vault.app, { email: EMAIL, password: PASSWORD })
})

const approve = () => consentCalls(vault.app).approve(request, 'claude-orvane-tavra')
const parametersOf = ({ redirectTo }: { redirectTo?: unknown }) =>
  Object.fromEntries(new URL(String(redirectTo)).searchParams)

it("says who asks, and brings the owner's answer back to the client", async () => {
  const calls = consentCalls(vault.app)
  expect(await calls.describeClient(request)).toMatchObject({ clientName: 'Claude', redirectHost: 'app.example' })
  // The request still says `approve` here. `deny` spreads it first and sets its own decision after
  // that, so the client gets `access_denied`.
  expect(parametersOf(await calls.deny(request))).toMatchObject({ error: 'access_denied', state: request.state })
  const answer = { code: expect.any(String), state: request.state, iss: 'https://vault.example' }
  // `toEqual` allows no further parameters in the address. `iss` is the `PUBLIC_ORIGIN` that the
  // server was started with.
  expect(parametersOf(await approve())).toEqual(answer)
  expect(await calls.listAgentCredentials()).toMatchObject([{ agentId: 'claude-orvane-tavra' }])
})

it('asks for the vault password when the sign-in is too old to connect an app', async () => {
  server.clock.advance(11 * 60_000)
  // Not awaited yet: `approve` first waits for the password, which this test gives further down.
  // Awaiting it here would never end.
  const approved = approve()
  const { passwordPrompt } = vault.app
  await expect.poll(() => passwordPrompt.requestId).not.toBeNull()
  passwordPrompt.settle(passwordPrompt.requestId, PASSWORD)
  expect(parametersOf(await approved)).toHaveProperty('code')
})

it.each([
  ['approve', approve],
  ['deny', () => consentCalls(vault.app).deny(request)],
])('ends in the sign-in when the session has ended: %s', async (_decision, decide) => {
  const accounts = await vault.app.loadAccounts()
  // Ends the session on the server only. The page still holds its token and learns of the end from
  // the 401 to its next request.
  await accounts.logout(vault.app.api.token!)
  // The 401 calls `onUnauthorised`, which locks the vault before the error is passed on. So the
  // caller hears of the lock and not of the refusal.
  await expect(decide()).rejects.toThrow('vault is locked')
  expect(vault.shown()).toBe('signin: You were signed out. Sign in again to continue.')
})

it("leaves the owner signed in when the server doesn't know the client", async () => {
  const unknown = { ...request, client_id: 'otc_unknown' }
  const { describeClient, deny } = consentCalls(vault.app)
  // This is a 401 too, but its code is `unauthorized_client`, which `signOutIfRefused` leaves
  // alone. `describeClient` doesn't go through that check at all.
  for (const refused of [describeClient(unknown), deny(unknown)]) {
    await expect(refused).rejects.toMatchObject({ status: 401, message: 'Unknown client' })
  }
  expect(vault.shown()).toBe('unlocked')
})

it("says so when the server can't be reached", async () => {
  network.cut((path) => path.startsWith('/oauth/'))
  await expect(consentCalls(vault.app).describeClient(request)).rejects.toThrow("The server can't be reached.")
  network.mend()
})
