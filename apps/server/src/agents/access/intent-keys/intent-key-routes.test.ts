/*
 * Tests the key and signed-only routes over HTTP, with one server shared by the tests of the first
 * block. An agent's credential registers keys, and the owner lists and decides them through an old
 * or a fresh session, since some answers depend on how recently the owner signed in. Because all
 * these tests use the same account, each makes its own agents and looks only at their keys. The
 * last tests cover a server with signed uses off, one with the development token, and the key id
 * by itself.
 */
import { generateKeyPairSync } from 'node:crypto'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startTestServer } from '../../../../test/test-server.ts'
import { type Agent, startAgentServer } from '../../test/agent-server.ts'
import { AgentIntentKeys } from './agent-intent-keys.ts'
import { intentKeyId } from './intent-public-key.ts'

const KEYS = '/api/agent/v2/keys'
const SIGNED_ONLY = '/api/agent/v2/signed-only'
const DAY_MS = 24 * 60 * 60_000

const aKey = () => generateKeyPairSync('ed25519').publicKey.export({ format: 'jwk' })
const invalid = (message: string) => ({ status: 400, body: { error: 'invalid_request', message } })
const reauth = (message: string) => ({ status: 401, body: { error: 'reauth_required', message } })
const wrongCaller = { status: 403, body: { error: 'forbidden_principal', message: expect.any(String) } }

describe('while signed uses are on', () => {
  let server: Awaited<ReturnType<typeof startAgentServer>>
  let sessions: ReturnType<typeof server.anOldAndAFreshSession>
  beforeAll(async () => {
    server = await startAgentServer({ useIntentV2: { enabled: true, audience: 'https://vault.example' } })
    sessions = server.anOldAndAFreshSession()
  })
  afterAll(() => server.stop())

  // A key left out becomes a new one, but null is sent as it is, since a default parameter stands
  // in only for undefined. The case of the null key below relies on this.
  const register = ({ credential }: Agent, publicKeyJwk: unknown = aKey()) =>
    server.send(credential, 'POST', KEYS, { version: 2, publicKeyJwk })
  const decide = (session: string, kid: string, decision: unknown) =>
    server.send(session, 'PUT', `${KEYS}/${kid}`, { version: 2, decision })
  // The list gives the owner ids and states but not the keys themselves, so the active one is read
  // straight from the server's database.
  const activeKeyOf = ({ agentUid }: Agent) =>
    new AgentIntentKeys(server.store.db).activeKey(server.accountId, agentUid)

  /** Returns the states of the agent's keys as the owner sees them, by their ids. */
  async function statesOf({ agentId, agentUid }: Agent) {
    const { body } = await server.send(sessions.old, 'GET', KEYS)
    // The list covers the whole account, and so holds the keys of agents from other tests too.
    const own = body.records.filter((record: { agentUid: string }) => record.agentUid === agentUid)
    for (const record of own) {
      // An install's first key counts as decided at the moment it is registered, so only a waiting
      // key has no time here.
      const decidedAt = record.status === 'pending' ? null : expect.stringMatching(/Z$/)
      const { kid, status } = record
      expect(record).toEqual({ kid, agentId, agentUid, status, createdAt: expect.stringMatching(/Z$/), decidedAt })
    }
    return Object.fromEntries(own.map(({ kid, status }: Record<string, string>) => [kid, status]))
  }

  it('an install can’t fill the owner’s list with keys', async () => {
    const agent = server.anAgent()
    // The first key becomes active and each later one denies the one waiting before it. Denied
    // keys count towards the 20 as well, so replacing a waiting key again and again doesn't get
    // round the limit.
    for (let key = 1; key <= 20; key++) expect((await register(agent)).status).toBe(201)
    expect(await register(agent)).toEqual({ status: 429, body: { version: 2, error: 'rate_limited' } })
    expect(Object.keys(await statesOf(agent))).toHaveLength(20)
    expect((await register(server.anAgent())).status).toBe(201)

    // The keys were registered while the clock was a year ahead.
    server.store.db.exec(`UPDATE tavra_agent_intent_keys SET created_at = created_at + ${365 * DAY_MS}`)
    // The count also has an upper bound, a day after now. The moved keys lie beyond it, so the
    // count is 0. Without that bound the install would stay locked out for about a year.
    expect((await register(agent)).status).toBe(201)
  })

  it('an install’s first key works at once, and a later one when the owner has approved it', async () => {
    const agent = server.anAgent()
    const [firstKey, thirdKey] = [aKey(), aKey()]
    const first = await register(agent, firstKey)
    expect(first).toEqual({ status: 201, body: { version: 2, kid: expect.any(String), status: 'active' } })
    const second = await register(agent)
    // Registering the third key denies the second, which was still waiting, so the owner has only
    // one to decide.
    const third = await register(agent, thirdKey)
    const [one, two, three] = [first.body.kid, second.body.kid, third.body.kid]
    expect(await statesOf(agent)).toEqual({ [one]: 'active', [two]: 'denied', [three]: 'pending' })
    expect(activeKeyOf(agent)).toEqual(firstKey)

    // The session is checked before the key is touched, so the key still waits and the same
    // approval succeeds with the fresh session.
    expect(await decide(sessions.old, three, 'approve')).toEqual(reauth('sign in again to approve a new agent key'))
    expect(await decide(sessions.fresh, three, 'approve')).toEqual({
      status: 200,
      body: { version: 2, kid: three, status: 'active' },
    })
    expect(await statesOf(agent)).toEqual({ [one]: 'retired', [two]: 'denied', [three]: 'active' })
    expect(activeKeyOf(agent)).toEqual(thirdKey)

    const gone = { status: 404, body: { version: 2, error: 'not_found' } }
    // A decision is final: only a waiting key can be decided, and one already active is answered
    // like one that doesn't exist.
    expect(await decide(sessions.fresh, three, 'deny')).toEqual(gone)
    // 43 characters fit the pattern of the route, so this id gets as far as the lookup and fails
    // there.
    expect(await decide(sessions.fresh, 'A'.repeat(43), 'deny')).toEqual(gone)
  })

  it('an owner denies a key without signing in again, and the current one stays', async () => {
    const agent = server.anAgent()
    const { kid: current } = (await register(agent)).body
    const { kid } = (await register(agent)).body
    expect((await decide(sessions.old, kid, 'deny')).body).toEqual({ version: 2, kid, status: 'denied' })
    expect(await statesOf(agent)).toEqual({ [current]: 'active', [kid]: 'denied' })
  })

  it('a key is never registered twice in an account, and a refused one leaves the waiting key alone', async () => {
    const [agent, other] = [server.anAgent(), server.anAgent()]
    const key = aKey()
    await register(agent, key)
    const { kid } = (await register(agent)).body
    const reused = { status: 409, body: { version: 2, error: 'key_reused' } }
    // The second answer shows that the kid is taken for the whole account, not just for the
    // install that registered it. Both refusals come before the step that denies waiting keys,
    // which is why the waiting one survives.
    expect([await register(agent, key), await register(other, key)]).toEqual([reused, reused])
    expect(await statesOf(agent)).toMatchObject({ [kid]: 'pending' })
  })

  const key = aKey()
  // The last character has two spare bits, which are zero. With one of them set, it stands for the same bytes.
  const otherWriting = key.x?.replace(/.$/, (last) => String.fromCharCode(last.charCodeAt(0) + 1))
  const badKey = 'publicKeyJwk must be a public Ed25519 JWK'
  it.each<[string, unknown]>([
    ['with its private half', generateKeyPairSync('ed25519').privateKey.export({ format: 'jwk' })],
    ['with an algorithm', { ...key, alg: 'EdDSA' }],
    ['of another kind', { ...key, kty: 'EC' }],
    ['of another curve', { ...key, crv: 'X25519' }],
    ['written in another way', { ...key, x: otherWriting }],
    ['that is too short', { ...key, x: 'AAAA' }],
    ['that is null', null],
  ])('a key %s is refused', async (_which, publicKeyJwk) => {
    expect(await register(server.anAgent(), publicKeyJwk)).toEqual(invalid(badKey))
  })

  it.each(['null', '[]', '{}', '{"version":1,"publicKeyJwk":{},"decision":"deny","signedOnly":true}'])(
    'the body %s changes nothing',
    async (body) => {
      const { credential } = server.anAgent()
      const { old } = sessions
      expect(await server.send(credential, 'POST', KEYS, body)).toEqual(invalid('invalid key registration'))
      // The id belongs to no key, yet the answer is 400 and not 404, because the body is checked
      // before the key is looked up.
      expect(await server.send(old, 'PUT', `${KEYS}/${'A'.repeat(43)}`, body)).toEqual(invalid('invalid key decision'))
      expect(await server.send(old, 'PUT', SIGNED_ONLY, body)).toEqual(invalid('invalid signed-only setting'))
    },
  )

  it('neither does a body of another version', async () => {
    // Apart from the version these bodies have exactly the members expected, so it is the version
    // alone that gets them refused.
    const [one, key] = [{ version: 1 }, { publicKeyJwk: aKey() }]
    const { credential } = server.anAgent()
    expect(await server.send(credential, 'POST', KEYS, { ...one, ...key })).toEqual(invalid('invalid key registration'))
    const decided = (body: object) => server.send(sessions.fresh, 'PUT', `${KEYS}/${'A'.repeat(43)}`, body)
    expect(await decided({ version: 1, decision: 'deny' })).toEqual(invalid('invalid key decision'))
    expect(await decided({ version: 2, decision: 'later' })).toEqual(invalid('invalid key decision'))
    const setting = invalid('invalid signed-only setting')
    expect(await server.send(sessions.old, 'PUT', SIGNED_ONLY, { ...one, signedOnly: true })).toEqual(setting)
    // The number 1 is refused although the setting is stored as 1, since only a real boolean is
    // accepted.
    expect(await server.send(sessions.old, 'PUT', SIGNED_ONLY, { version: 2, signedOnly: 1 })).toEqual(setting)
  })

  it('an owner accepts only signed uses at any time, and unsigned ones after signing in again', async () => {
    const set = (session: string, signedOnly: boolean) =>
      server.send(session, 'PUT', SIGNED_ONLY, { version: 2, signedOnly })
    const is = (signedOnly: boolean) => ({ status: 200, body: { version: 2, signedOnly } })
    expect(await server.send(sessions.old, 'GET', SIGNED_ONLY)).toEqual(is(false))
    expect(await set(sessions.old, true)).toEqual(is(true))
    // Only the step that loosens the rule needs a fresh session. The refusal comes before anything
    // is saved, so the setting read next is still true.
    expect(await set(sessions.old, false)).toEqual(reauth('sign in again to allow unsigned agent requests'))
    expect(await server.send(sessions.old, 'GET', SIGNED_ONLY)).toEqual(is(true))
    expect(await set(sessions.fresh, false)).toEqual(is(false))
  })

  it('only agents register keys, and only people see and decide them', async () => {
    const { credential } = server.anAgent()
    // The empty body would be refused with 400, so the 403 shows that the caller is judged before
    // the body.
    expect(await server.send(sessions.fresh, 'POST', KEYS, {})).toEqual(wrongCaller)
    expect(await server.send(credential, 'GET', KEYS)).toEqual(wrongCaller)
    expect(await server.send(credential, 'PUT', SIGNED_ONLY, {})).toEqual(wrongCaller)
  })
})

it('while signed uses are off, every path of theirs says so to whoever may call it', async () => {
  const server = await startAgentServer()
  const off = {
    status: 404,
    body: { version: 1, error: 'intent_v2_disabled', message: 'signed USE intents are not enabled' },
  }
  const { credential } = server.anAgent()
  expect(await server.send(credential, 'POST', KEYS, {})).toEqual(off)
  // An agent may not list keys in any case, and learns that rather than that the feature is off.
  expect(await server.send(credential, 'GET', KEYS)).toEqual(wrongCaller)
  expect(await server.send(server.sessionToken, 'GET', SIGNED_ONLY)).toEqual(off)
  // No route has this path. The answer therefore covers everything below the prefix, not just the
  // routes in the table.
  expect(await server.send(server.sessionToken, 'DELETE', '/api/agent/v2/anything')).toEqual(off)
  expect((await server.send('nobody', 'GET', SIGNED_ONLY)).status).toBe(401)
  await server.stop()
})

it('with the development token there are no signed uses', async () => {
  const server = await startTestServer()
  // Here the path is simply unknown, unlike above, where the answer names the feature that is off.
  expect(await server.send('GET', SIGNED_ONLY)).toMatchObject({ status: 404, body: { error: 'not_found' } })
  await server.stop()
})

it('the id of a key is its thumbprint of RFC 7638, as RFC 8037 gives an example of it', () => {
  const x = '11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo'
  // The members are passed in another order than the thumbprint needs. intentKeyId writes them as
  // crv, kty, x itself, so the caller's order doesn't change the id.
  expect(intentKeyId({ kty: 'OKP', crv: 'Ed25519', x })).toBe('kPrK_qmxVWaYVA9wwBF6Iuo3vVzz7TxHCTwXBygrS4k')
})
