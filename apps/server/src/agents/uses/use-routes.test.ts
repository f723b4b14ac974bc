/*
 * Sends uses, results and the stop over HTTP to a running server, and compares status and body
 * with what each caller may learn. Most tests share one server and account, so each makes its own
 * agents and grants. The helpers build a request from the stored grant, and a result is reported
 * under the handle that the use returned. The last test stops all agents of the shared account, so
 * agents made earlier no longer work after it.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startTestServer } from '../../../test/test-server.ts'
import { type Agent, startAgentServer } from '../test/agent-server.ts'
import { aGrant, anApproval } from '../test/records.ts'
import { sendWhileRevoked } from '../test/send-while-revoked.ts'
import { aUseOf } from './test/ada-with-agents.ts'

const USE = '/api/agent/v1/use'
const SUCCEEDED = { version: 1, status: 'succeeded' }

let server: Awaited<ReturnType<typeof startAgentServer>>
beforeAll(async () => {
  server = await startAgentServer()
})
afterAll(() => server.stop())

/**
 * Reads the grant anew on each call, because a use changes it and a request with the old revision
 * gets a 409.
 */
const grantOf = ({ grantId }: Agent) => server.store.getAgentGrant(server.accountId, grantId)!
const use = (agent: Agent, over: object = {}) =>
  server.send(agent.credential, 'POST', USE, aUseOf(grantOf(agent), over))
/**
 * Takes any bearer, so that a test can report as another agent, as the owner or with a broken
 * credential.
 */
const report = (bearer: string, handle: string, body: unknown = SUCCEEDED) =>
  server.send(bearer, 'POST', `${USE}/${handle}/result`, body)
const eventsOf = ({ agentId }: Agent) => server.store.listAgentAudit(server.accountId, { agent: agentId })

/**
 * Refusals of the caller carry no `version`, unlike those that `refusal` builds for uses and
 * results.
 */
const wrongCaller = {
  status: 403,
  body: { error: 'forbidden_principal', message: "this credential can't use this route" },
}
const unauthorised = { status: 401, body: { error: 'unauthorised', message: 'unauthorised' } }
/**
 * The message repeats the error code unless a row gives its own.
 */
const refusal = (status: number, error: string, message = error) => ({ status, body: { version: 1, error, message } })

// Making a use needs a live credential; reporting its result only needs to show who made it. So
// the revoked agent gets a 401 for a new use and a 201 for its result, and the receipt says that
// it came after the revocation.
it('an agent uses a login and reports how it went, also after its credential is revoked', async () => {
  const agent = server.anAgent()
  const { status, body } = await use(agent)
  // `grantOf` runs after the use has been answered, so the answer must hold the grant as the use
  // has left it.
  expect([status, body]).toEqual([200, expect.objectContaining({ version: 1, useOrdinal: 1, grant: grantOf(agent) })])

  agent.revoke()
  expect(await use(agent)).toEqual(unauthorised)
  expect(await report(agent.credential, body.handle)).toMatchObject({
    status: 201,
    body: { version: 1, receipt: { status: 'succeeded', afterRevocation: true, signed: false } },
  })
  // A result is final: the second report is refused, even with the same content.
  expect(await report(agent.credential, body.handle)).toEqual(refusal(409, 'result_already_recorded'))
})

describe('a refused use', () => {
  // Each row gives the change to the grant, the change to the request, and the answer. The last
  // two rows both break a rule of the body, but the forbidden operation is answered in the form of
  // a refused use, and the wrong version as an invalid request without `version`.
  it.each<[string, Partial<AccessGrant>, object, unknown]>([
    ['of a login outside the grant', {}, { targetId: 'login-2' }, refusal(403, 'use_refused', 'grant unavailable')],
    [
      'that the owner has to approve',
      { approvalMode: 'per_use' },
      {},
      refusal(403, 'use_refused', 'grant unavailable'),
    ],
    [
      'of a grant that has changed',
      {},
      { expectedRevision: 9 },
      refusal(409, 'revision_conflict', 'the grant changed'),
    ],
    ['for another purpose', {}, { purpose: 'Buy' }, refusal(403, 'use_refused', 'purpose mismatch')],
    [
      'that would show the secret',
      {},
      { operation: 'REVEAL' },
      refusal(400, 'operation_not_allowed', 'agents can only USE a credential'),
    ],
    [
      'in another version',
      {},
      { version: 2 },
      { status: 400, body: { error: 'invalid_request', message: 'version must be 1' } },
    ],
  ])('%s', async (_about, over, asked, expected) => {
    const { agentId, credential } = server.anAgent()
    const grant = aGrant({ id: randomUUID(), ownerUserId: server.accountId, agentId, ...over })
    server.store.putAgentGrant(server.accountId, grant)
    // `aUseOf` copies purpose and revision from the grant, so what a row changes is the only
    // reason for its refusal.
    expect(await server.send(credential, 'POST', USE, aUseOf(grant, asked))).toEqual(expected)
  })

  // The same grant that gets "grant unavailable" in the table above. With the header, the answer
  // gives the reason instead, and has no `version`.
  it('names the approval that it needs only to agents that know approvals', async () => {
    const { agentId, credential } = server.anAgent()
    const grant = aGrant({ id: randomUUID(), ownerUserId: server.accountId, agentId, approvalMode: 'per_use' })
    server.store.putAgentGrant(server.accountId, grant)
    const headers = { authorization: `Bearer ${credential}`, 'x-orvane-tavra-approval-contract': '2' }
    const answer = await fetch(server.url + USE, { method: 'POST', headers, body: JSON.stringify(aUseOf(grant)) })
    expect([answer.status, await answer.json()]).toEqual([403, { error: 'approval_required', reason: 'grant_per_use' }])
  })

  // The agent sees an ordinary 401, while the log keeps the cause. The match also demands that
  // this is the agent's only event.
  it('is logged when the credential was revoked while the request was arriving', async () => {
    const agent = server.anAgent()
    expect((await sendWhileRevoked(server, agent, USE, aUseOf(grantOf(agent)))).status).toBe(401)
    expect(eventsOf(agent)).toMatchObject([{ detail: 'credential_not_live' }])
  })
})

describe('a result', () => {
  // Another agent gets the same 404 as for a handle that doesn't exist, so it can't learn that
  // this one does.
  it('is taken from the agent that made the use, and from nobody else', async () => {
    const agent = server.anAgent()
    const { handle } = (await use(agent)).body
    expect(await report(server.anAgent().credential, handle)).toEqual(refusal(404, 'not_found'))
    expect(await report(server.sessionToken, handle)).toEqual(wrongCaller)
    expect(await report(`${agent.credential}A`, handle)).toEqual(unauthorised)

    // The credential is right, but the header names another user, and that alone gets the request
    // refused.
    const headers = { authorization: `Bearer ${agent.credential}`, 'x-orvane-tavra-user': 'eve' }
    const request = { method: 'POST', headers, body: JSON.stringify(SUCCEEDED) }
    expect((await fetch(`${server.url}${USE}/${handle}/result`, request)).status).toBe(401)
    // The one event is that of the use; the refused reports have added none.
    expect(eventsOf(agent)).toHaveLength(1)
  })

  // The order of the checks shows in the answers. With 42 characters the handle is impossible, and
  // the 404 comes before the invalid status is looked at. With 43 the body is checked first, which
  // gives a 400, and only a valid body leads to the search that finds nothing.
  it('under no possible handle is not found, whatever it says', async () => {
    const { credential } = server.anAgent()
    expect(await report(credential, 'A'.repeat(42), { status: 5 })).toEqual(refusal(404, 'not_found'))
    expect(await report(credential, 'A'.repeat(43), { status: 5 })).toMatchObject({ status: 400 })
    expect(await report(credential, 'A'.repeat(43))).toEqual(refusal(404, 'not_found'))
  })
})

// `SUCCEEDED` isn't a valid use, so the 403 on the first path also shows that the caller is judged
// before the body. The stop route doesn't exist here at all.
it('without accounts there are no agents, and people can neither use nor stop anything', async () => {
  const { send, stop } = await startTestServer()
  for (const path of [USE, `${USE}/handle/result`]) {
    expect(await send('POST', path, { body: SUCCEEDED })).toMatchObject(wrongCaller)
  }
  expect(await send('POST', '/api/agent/v1/stop-all')).toMatchObject({ status: 404 })
  await stop()
})

// In each row another limit is the tightest. For the money, ten uses at 100 cents cost 1000, and
// an eleventh would make 1100, above 1099. The other two rows reach 10 by the grant's own count
// and by the agent's rate.
it.each([
  ['of one grant', 1, { maxUses: 10 }, {}],
  ['by one agent in a minute', 50, {}, { agentUsesPerMinute: 10 }],
  ['for the money of a day', 50, { spendPerUseCents: 100, unmetered: undefined }, { dailySpendLimitCents: 1099 }],
])('50 uses at once against a limit of 10 end as 10 uses %s', async (_about, grantCount, over, limits) => {
  const { store, accountId } = server
  const wide = { version: 1, dailySpendLimitCents: 5000, agentUsesPerMinute: 10_000 }
  store.accountGrantCaps.setLimits(accountId, { ...wide, ...limits })
  const { agentId, credential } = server.anAgent()
  const aNewGrant = () => aGrant({ id: randomUUID(), ownerUserId: accountId, agentId, ...over })
  // With one grant all 50 uses compete for it; with 50 grants each is used once, so only the limit
  // that they share can stop them.
  const grantIds = Array.from({ length: grantCount }, () => store.putAgentGrant(accountId, aNewGrant()).record.id)

  // A 409 only says that the revision was out of date, so the use is tried again with the grant as
  // it is now. This ends, because a grant that is used up no longer changes.
  async function useOnce(grantId: string): Promise<number> {
    const grant = store.getAgentGrant(accountId, grantId)!
    const { status } = await server.send(credential, 'POST', USE, aUseOf(grant))
    // Another use has changed the grant in between.
    return status === 409 ? useOnce(grantId) : status
  }
  // All requests are started before any is awaited; one after another, they would not test the
  // race.
  const uses = Array.from({ length: 50 }, (_, number) => useOnce(grantIds[number % grantCount]!))
  const answers = await Promise.all(uses)
  expect(answers.filter((status) => status === 200)).toHaveLength(10)
  // The stored counts are checked apart from the answers, to find a use that was counted but
  // refused, or answered but not counted.
  const counts = grantIds.map((id) => store.getAgentGrant(accountId, id)!.usedCount)
  expect(counts.reduce((sum, count) => sum + count)).toBe(10)
})

it('after “Stop all agents” nothing works that worked before, but a result still arrives', async () => {
  const agents = [server.anAgent(), server.anAgent()]
  const [agent] = agents as [Agent]
  // The handle is taken before the stop, for the report at the end.
  const { handle } = (await use(agent)).body
  const { grantId, agentId } = agents[1]!
  const approval = anApproval({ id: randomUUID(), ownerUserId: server.accountId, agentId, grantId })
  server.store.requestAgentApproval(server.accountId, approval)

  // Only the owner's session may stop agents; an agent can't do it even with a live credential.
  expect(await server.send(agent.credential, 'POST', '/api/agent/v1/stop-all')).toEqual(wrongCaller)
  const stopped = await server.send(server.sessionToken, 'POST', '/api/agent/v1/stop-all', { version: 1 })
  // Earlier tests have left agents and grants in this account, so only the kind of the counts is
  // checked here.
  expect(stopped).toEqual({
    status: 200,
    body: { version: 1, revoked: expect.any(Number), denied: expect.any(Number), credentials: expect.any(Number) },
  })
  for (const { credential } of agents) {
    expect(await server.send(credential, 'GET', '/api/agent/grants')).toEqual(unauthorised)
  }
  // Looks at the whole account, so what the earlier tests left must have ended too.
  expect(server.store.listAgentGrants(server.accountId).filter(({ status }) => status === 'active')).toEqual([])
  expect(server.store.listAgentApprovals(server.accountId, 'pending')).toEqual([])
  // The use was reserved before the stop, so its result is still recorded, although the credential
  // can no longer do anything else tried here.
  expect(await report(agent.credential, handle)).toMatchObject({
    status: 201,
    body: { receipt: { afterRevocation: true } },
  })
})
