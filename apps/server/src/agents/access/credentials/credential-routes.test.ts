/*
 * Drives the credential routes over HTTP against one running server, which shares its account
 * store and clock with the account service. Before each test the clock moves on and two new
 * accounts sign up, so no test sees another's credentials. Requests to that server go through
 * `send`, which reduces an answer to its status and body, and `anAgentOf` gets its credentials
 * from the issuing route itself. The tests then check who may use which route, how fresh a session
 * has to be, and how a credential ends.
 */
import { generateKeyPairSync } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../../../test/test-server.ts'
import { anAccountService } from '../../../accounts/test/an-account-service.ts'

const CREDENTIALS = '/api/agent/v1/credentials'
const SELF_REVOKE = '/api/agent/v1/self-revoke'
/**
 * Names no expiry, so the default lifetime applies. The expiry test relies on that.
 */
const asked = { version: 1, agentId: 'worker', label: 'Laptop', channel: 'cli' }

/**
 * A revoked credential and one that names another account get this same answer, so it doesn't tell
 * which of the two was wrong.
 */
const unauthorised = { status: 401, body: { error: 'unauthorised', message: 'unauthorised' } }
const notFound = { status: 404, body: { error: 'not_found' } }
const wrongCaller = {
  status: 403,
  body: { error: 'forbidden_principal', message: "this credential can't use this route" },
}

const accounts = anAccountService()
let server: TestServer
let ada: { sessionToken: string; accountId: string }
let eve: { sessionToken: string; accountId: string }
beforeAll(async () => {
  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
  const auth = { mode: 'accounts', accounts: accounts.service } as const
  const privacyPassIssuer = { issuerName: 'vault.example', privateKey, cap: 1 }
  server = await startTestServer({ store: accounts.store, auth, privacyPassIssuer })
})
beforeEach(async () => {
  // The clock is never turned back. Signing up has to come after this step: a session an hour old
  // is no longer fresh, and `anAgentOf` would be refused.
  accounts.clock.advance(60 * 60_000)
  ada = await accounts.signUp(`${crypto.randomUUID()}@example.org`)
  eve = await accounts.signUp(`${crypto.randomUUID()}@example.org`)
})
afterAll(async () => {
  accounts.service.close()
  await server.stop()
})

async function send(bearer: string, method: string, path: string, body?: unknown, headers = {}) {
  const proof = { authorization: `Bearer ${bearer}`, ...headers }
  const answer = await server.send(method, path, { as: null, headers: proof, body })
  return { status: answer.status, body: answer.body }
}

/**
 * Needs a session that is still fresh, so call it before moving the clock on.
 */
async function anAgentOf({ sessionToken }: typeof ada) {
  const { body } = await send(sessionToken, 'POST', CREDENTIALS, asked)
  return { credential: body.credential as string, record: body.record }
}

it('an owner gives an agent a credential, sees it and takes it back', async () => {
  const issued = await send(ada.sessionToken, 'POST', CREDENTIALS, asked)
  expect(issued).toEqual({
    status: 201,
    body: { version: 1, credential: expect.stringMatching(/^ota_/), record: expect.anything() },
  })
  const { credential, record } = issued.body
  // Read before the credential is first presented, because `authenticate` changes `lastUsedAt` and
  // the record would differ from the issued one.
  expect(await send(ada.sessionToken, 'GET', CREDENTIALS)).toEqual({
    status: 200,
    body: { version: 1, records: [record] },
  })
  const revoke = `${CREDENTIALS}/${record.credentialId}/revoke`
  expect(await send(credential, 'POST', revoke)).toEqual(wrongCaller)
  // Eve gets the answer for an id that doesn't exist, so she can't learn that Ada has this
  // credential.
  expect(await send(eve.sessionToken, 'POST', revoke)).toEqual(notFound)
  expect(await send(ada.sessionToken, 'POST', revoke)).toMatchObject({
    status: 200,
    body: { version: 1, record: { credentialId: record.credentialId, status: 'revoked' } },
  })
  expect(await send(credential, 'POST', SELF_REVOKE)).toEqual(unauthorised)
})

it('an agent gives its own credential back, and no other one', async () => {
  // Both are for the name "worker", so they belong to one install. The last step shows that giving
  // back one leaves the other working.
  const [agent, other] = [await anAgentOf(ada), await anAgentOf(ada)]
  expect(await send(agent.credential, 'POST', SELF_REVOKE)).toEqual({
    status: 200,
    body: { version: 1, revoked: true },
  })
  expect(await send(agent.credential, 'POST', SELF_REVOKE)).toEqual(unauthorised)
  expect(await send(ada.sessionToken, 'POST', SELF_REVOKE)).toEqual(wrongCaller)
  expect(await send(other.credential, 'POST', SELF_REVOKE)).toMatchObject({ status: 200 })
})

// The first case also has an empty `agentId`, which shows that the version is checked before the
// other fields. The last one passes that check and fails on its channel.
it.each([
  ['another version', { ...asked, version: 2, agentId: '' }, 'version must be 1'],
  ['nothing', null, 'version must be 1'],
  ['a list', [asked], 'version must be 1'],
  ['a text', '"worker"', 'version must be 1'],
  ['no channel', { ...asked, channel: null }, 'channel must be one of cli, mcp, extension'],
])('a request for a credential with %s is refused', async (_about, body, message) => {
  const refused = { status: 400, body: { error: 'invalid_request', message } }
  expect(await send(ada.sessionToken, 'POST', CREDENTIALS, body)).toEqual(refused)
})

it('only somebody who has just signed in gives credentials or takes them back', async () => {
  const { record } = await anAgentOf(ada)
  // Long enough for the session to lose its freshness, but not to end: the list below still
  // answers.
  accounts.clock.advance(11 * 60_000)
  // Leaves out the message, which differs between creating and revoking.
  const stale = { status: 401, body: { error: 'reauth_required' } }
  expect(await send(ada.sessionToken, 'POST', CREDENTIALS, asked)).toMatchObject(stale)
  expect(await send(ada.sessionToken, 'POST', `${CREDENTIALS}/${record.credentialId}/revoke`)).toMatchObject(stale)
  expect(await send(ada.sessionToken, 'GET', CREDENTIALS)).toMatchObject({ status: 200 })
})

describe('an agent', () => {
  it.each([
    ['GET', CREDENTIALS],
    ['POST', CREDENTIALS],
    ['GET', '/api/sync'],
    ['GET', '/api/key-bundle'],
    ['PUT', '/api/items/login'],
    ['GET', '/api/auth/session'],
    ['POST', '/api/auth/logout'],
    ['GET', '/api/nothing'],
  ])("can't use %s %s", async (method, path) => {
    const { credential } = await anAgentOf(ada)
    // The body is a valid request for a credential, so a refused POST to that route is about the
    // caller and not the input.
    expect(await send(credential, method, path, method === 'GET' ? undefined : asked)).toEqual(wrongCaller)
  })

  it("can't use a route that looks for a person by itself", async () => {
    const { credential } = await anAgentOf(ada)
    // Differs from the message in `wrongCaller`, because here the route itself turns the agent
    // away.
    const message = "agent credentials can't use this route"
    expect(await send(credential, 'POST', '/api/privacy-pass/token-request')).toEqual({
      status: 403,
      body: { error: 'forbidden_principal', message },
    })
  })

  it('is refused when it names another account, even where agents are refused anyway', async () => {
    const { credential } = await anAgentOf(ada)
    const [asAda, asEve] = [ada, eve].map(({ accountId }) => ({ 'x-orvane-tavra-user': accountId }))
    // Gets 401 where the same agent would otherwise get 403, so the named account is checked
    // before the kind of caller.
    expect(await send(credential, 'GET', '/api/sync', undefined, asEve)).toEqual(unauthorised)
    expect(await send(credential, 'POST', SELF_REVOKE, undefined, asEve)).toEqual(unauthorised)
    // Succeeds only because the refused attempt before it revoked nothing.
    expect(await send(credential, 'POST', SELF_REVOKE, undefined, asAda)).toMatchObject({ status: 200 })
  })

  it('learns that its credential has expired', async () => {
    const { credential } = await anAgentOf(ada)
    // Exactly the default 30 days, or 2,592,000,000 ms. At the moment of `expires_at` a credential
    // has already stopped working.
    accounts.clock.advance(30 * 24 * 60 * 60_000)
    expect(await send(credential, 'POST', SELF_REVOKE)).toEqual({
      status: 401,
      body: { error: 'credential_expired', message: 'this agent credential has expired' },
    })
  })
})

it('a server without accounts has no agents', async () => {
  const plain = await startTestServer()
  // This answer doesn't pass through `send` above and can hold more fields, so only a part of it
  // is compared.
  for (const method of ['GET', 'POST']) expect(await plain.send(method, CREDENTIALS)).toMatchObject(notFound)
  await plain.stop()
})
