/*
 * Requests go to one running server, from the owner with the session token or from agents with
 * their credentials, and the tests check what the audit routes answer. They all write to the same
 * account's log, which isn't cleared in between. So the first test, which expects the owner's
 * whole log to be three events, has to run before those that add more. Later ones keep apart by
 * new agents or by agent ids of their own.
 */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type Agent, startAgentServer } from '../../test/agent-server.ts'

const AUDIT = '/api/agent/audit'
const A_USE = {
  version: 1,
  expectedRevision: 1,
  runId: 'run-1',
  operation: 'USE',
  targetType: 'item',
  purpose: 'Read the invoices',
}

let server: Awaited<ReturnType<typeof startAgentServer>>
beforeAll(async () => {
  server = await startAgentServer()
})
afterAll(() => server.stop())

const asOwner = (method: string, path: string, body?: unknown) => server.send(server.sessionToken, method, path, body)
const invalid = (message: string) => ({ status: 400, body: { error: 'invalid_request', message } })

/** An event as older clients write it. */
const anEvent = (over = {}) => ({
  kind: 'vaultAuditEvent',
  version: 1,
  id: crypto.randomUUID(),
  grantId: 'grant-1',
  ownerUserId: server.accountId,
  agentId: 'bot',
  actorId: 'bot',
  runId: 'run-1',
  traceId: 'run-1',
  operation: 'USE',
  targetType: 'item',
  targetId: 'login-1',
  purpose: 'Read the invoices',
  eventType: 'execution.started',
  status: 'running',
  createdAt: '2026-01-15T12:00:00.000Z',
  ...over,
})

it('shows the owner every event, and each install only its own', async () => {
  const earlier = server.anAgent()
  const other = server.anAgent()
  const ask = (agent: typeof earlier) =>
    server.send(agent.credential, 'POST', '/api/agent/approvals', { record: server.aRequestOf(agent) })
  await ask(earlier)
  await ask(other)
  earlier.revoke()
  // The new install has the agent id of the revoked one, so a filter by agent alone would show it
  // the earlier event too.
  const later = server.anAgent(earlier.agentId)
  await ask(later)

  const seenBy = async (bearer: string, filter = '') =>
    (await server.send(bearer, 'GET', `${AUDIT}${filter}`)).body.records
  const grantsSeenBy = async (bearer: string) =>
    (await seenBy(bearer)).map(({ grantId }: { grantId: string }) => grantId)
  expect(await grantsSeenBy(server.sessionToken)).toEqual([later.grantId, other.grantId, earlier.grantId])
  expect(await grantsSeenBy(later.credential)).toEqual([later.grantId])
  expect(await grantsSeenBy(other.credential)).toEqual([other.grantId])

  // What wasn't refused, the agent reads as the owner does.
  const own = [(await seenBy(server.sessionToken))[0]]
  expect(await seenBy(later.credential)).toEqual(own)
  expect(await seenBy(later.credential, `?agent=${later.agentId}`)).toEqual(own)
  expect(await seenBy(later.credential, `?agent=${other.agentId}`)).toEqual([])
})

it('tells an agent neither what others do nor which grants there are', async () => {
  const agent = server.anAgent()
  const other = server.anAgent()
  const unbound = server.anAgent()
  const former = server.anAgent()
  // `former` calls with its grant before it is revoked and `unbound` never does, so the guesses
  // below cover both cases.
  await server.send(former.credential, 'GET', `/api/agent/grants/${former.grantId}`)
  former.revoke()
  const namesake = server.anAgent(former.agentId)
  const use = ({ credential }: Agent, grantId: string, targetId = 'login-1') =>
    server.send(credential, 'POST', '/api/agent/v1/use', { ...A_USE, grantId, targetId })
  expect((await use(other, other.grantId)).status).toBe(200)

  const seenBy = async ({ credential }: Agent, limit: number) =>
    (await server.send(credential, 'GET', `${AUDIT}?limit=${limit}`)).body.records
  const guesses = ['missing', other.grantId, unbound.grantId, former.grantId]
  for (const guesser of [agent, namesake]) {
    for (const guess of guesses) await use(guesser, guess)
    // A reason would tell a login that the owner forbids from one that isn't there.
    await use(guesser, guesser.grantId, 'login-2')
    const seen = await seenBy(guesser, 100)
    // Five tries give five events, whatever grant they named. If one were missing, the guesser
    // would learn that its grant belongs to someone else.
    expect(seen.map(({ grantId }: Agent) => grantId)).toEqual([...guesses, guesser.grantId].reverse())
    // The fields left out here differ with each event or were chosen by the guesser. A difference
    // in what remains would tell one guess from another.
    const alike = seen.map(({ id, grantId, targetId, createdAt, ...event }: VaultAuditEvent) => event)
    expect(alike).toEqual(alike.map(() => alike[0]))
  }

  const before = await seenBy(agent, 1)
  expect(before).toHaveLength(1)
  // If the limit of 1 counted this event before leaving it out, the agent would get an empty list
  // and could tell that another had been at work.
  await use(other, other.grantId)
  expect(await seenBy(agent, 1)).toEqual(before)
})

it('takes an event of an older client once, without what only the server may say', async () => {
  const record = anEvent({ agentId: 'older' })
  expect(await asOwner('POST', AUDIT, { record })).toEqual({ status: 200, body: { record } })
  expect(await asOwner('POST', AUDIT, { record })).toEqual({
    status: 409,
    body: { error: 'revision_conflict', currentRevision: 0 },
  })
  const named = await asOwner('POST', AUDIT, { record: anEvent({ agentUid: 'agt_1' }) })
  expect(named).toEqual(invalid('unexpected record fields: agentUid'))
  const { body } = await asOwner('GET', `${AUDIT}?agent=older`)
  // The repeated request has left no second event. The record names no channel, so reading it adds
  // null.
  expect(body).toEqual({ records: [{ ...record, channel: null }] })
})

it.each(['null', '[]', '"text"', '{}'])('refuses a body of %s', async (body) => {
  // A body that is no object, or an object without `record`, gives an undefined record, so all
  // four end in the same message.
  expect(await asOwner('POST', AUDIT, body)).toEqual(invalid('audit event must be an object'))
})

it.each([
  ['agent=a%20b', 'agent must be an opaque id'],
  ['agentUid=', 'agentUid must be an opaque id'],
  ['channel=web', 'invalid audit channel'],
  ['result=done', 'invalid audit result'],
  ['from=yesterday', 'from must be an ISO date'],
  ['from=2026-01-15T12:00:00', 'from must be an ISO date'],
  ['to=2026-13-01', 'to must be an ISO date'],
  ['from=2026-01-16&to=2026-01-15', 'audit from must not be after to'],
  ['limit=0', 'audit limit must be between 1 and 500'],
  ['limit=501', 'audit limit must be between 1 and 500'],
  ['limit=1.5', 'audit limit must be between 1 and 500'],
])('refuses the filter %s', async (filter, message) => {
  // An empty `agentUid` is checked, not taken as absent. A time without a zone fails the pattern,
  // while month 13 fits it and is caught by `Date.parse`.
  expect(await asOwner('GET', `${AUDIT}?${filter}`)).toEqual(invalid(message))
})

it.each([
  ['agent=dated&limit=1', ['2026-03-02T00:00:00.000Z']],
  ['agent=dated&channel=machine', []],
  // A date alone is its first moment in UTC.
  ['agent=dated&to=2026-03-01', ['2026-03-01T00:00:00.000Z']],
  ['agent=dated&from=2026-03-01&to=2026-03-01', ['2026-03-01T00:00:00.000Z']],
  ['agent=dated&result=running&from=2026-03-02T10:00:00%2B10:00', ['2026-03-02T00:00:00.000Z']],
])('filters by %s', async (filter, times) => {
  for (const createdAt of ['2026-03-01T00:00:00.000Z', '2026-03-01T12:00:00.000Z', '2026-03-02T00:00:00.000Z']) {
    // Each case sends the same three ids. After the first case they are refused as duplicates,
    // which isn't checked here, so the log keeps three 'dated' events.
    await asOwner('POST', AUDIT, { record: anEvent({ id: `at-${createdAt}`, agentId: 'dated', createdAt }) })
  }
  const { body } = await asOwner('GET', `${AUDIT}?${filter}`)
  // In the last case, 10:00 at +10:00 is midnight UTC on 2 March, the very time of the newest
  // event. The plus is sent as %2B, since a bare one in a query is read as a space.
  expect(body.records.map(({ createdAt }: { createdAt: string }) => createdAt)).toEqual(times)
})
