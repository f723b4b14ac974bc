/*
 * Drives the approval routes over HTTP as the three kinds of caller they know: the owner's
 * session, an agent's credential and an older client under its owner's session. One server, one
 * account and one clock serve the whole run, so requests left by earlier tests stay in the owner's
 * list and time only moves forward. Tests therefore take fresh agents and look for their own
 * records among others. The first is the exception, since it expects exactly one pending request
 * in the account. Where a route would refuse the state a test needs, the test writes to the store
 * directly and only then calls the route.
 */
import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { query } from '../../../database/query.ts'
import { AgentIntentKeys } from '../../access/intent-keys/agent-intent-keys.ts'
import { type Agent, startAgentServer } from '../../test/agent-server.ts'
import { sendWhileRevoked } from '../../test/send-while-revoked.ts'
import { aUseOf } from '../test/ada-with-agents.ts'

const APPROVALS = '/api/agent/approvals'

/**
 * Assigned in beforeAll, so the helpers below must read it when they are called and not when they
 * are defined.
 */
let server: Awaited<ReturnType<typeof startAgentServer>>
beforeAll(async () => {
  server = await startAgentServer()
})
afterAll(() => server.stop())

/**
 * The owner's session is also what an older client uses, so this helper stands for both of them.
 */
const asOwner = (method: string, path: string, body?: unknown) => server.send(server.sessionToken, method, path, body)
const ask = (agent: Agent, record: unknown) => server.send(agent.credential, 'POST', APPROVALS, { record })
const approvalsSeenBy = async (bearer: string) => (await server.send(bearer, 'GET', APPROVALS)).body.records
/**
 * Filters by agent name and not by install, so two installs of one name share this list. The
 * newest event comes first, which the tests that destructure it rely on.
 */
const eventsOf = ({ agentId }: Agent) => server.store.listAgentAudit(server.accountId, { agent: agentId })

/**
 * Three refusals are told apart on purpose: a malformed request gets 400, a refusal by the route's
 * own checks gets 403 with a message, and the bare 403 below carries no reason at all.
 */
const invalid = (message: string) => ({ status: 400, body: { error: 'invalid_request', message } })
const refused = (message: string) => ({ status: 403, body: { error: 'forbidden_principal', message } })
const forbidden = { status: 403, body: { error: 'forbidden' } }

it('an agent asks, the owner sees who it is and answers, and the log tells of it', async () => {
  const agent = server.anAgent()
  const record = server.aRequestOf(agent)
  // The asker gets back exactly what it sent, without agentUid. That field is added only in the
  // owner's list, which is why the next expectation differs by it.
  expect(await ask(agent, record)).toEqual({ status: 200, body: { record } })
  expect(await asOwner('GET', `${APPROVALS}?status=pending`)).toEqual({
    status: 200,
    body: { records: [{ ...record, agentUid: agent.agentUid }] },
  })

  // Asking binds the grant to the install as a side effect, before the owner has answered
  // anything.
  const { agentCredentials, accountId } = server
  expect(agentCredentials.grantBoundTo(accountId, agent.grantId), 'no other install can take it over').toBe(
    agent.agentUid,
  )

  const answered = await asOwner('PUT', `${APPROVALS}/${record.id}`, { decision: 'approve' })
  const decided = { status: 'approved', decidedBy: `user:${server.accountId}`, decidedAt: expect.any(String) }
  const approved = { ...record, ...decided }
  expect(answered).toEqual({ status: 200, body: { record: approved } })
  expect(await approvalsSeenBy(agent.credential)).toEqual([approved])
  // toMatchObject also compares the length of an array, so this shows that the owner's answer
  // added no second event to what is listed for the agent.
  expect(eventsOf(agent)).toMatchObject([
    {
      eventType: 'approval.requested',
      status: 'awaiting_approval',
      approvalId: record.id,
      agentUid: agent.agentUid,
      actorId: agent.agentId,
      traceId: record.runId,
      channel: 'cli',
    },
  ])
  // An answer is final: a later one is refused, even from the same owner and even if it would turn
  // an approval into a denial.
  expect(await asOwner('PUT', `${APPROVALS}/${record.id}`, { decision: 'deny' })).toEqual(forbidden)
})

it('the owner can read the newest requests alone', async () => {
  const agent = server.anAgent()
  // The years are out of order, so insertion order can't pass for newest first. They lie far ahead
  // so that requests left by other tests can't come between them: of 2091, 2093 and 2092, a limit
  // of 2 leaves 2093 and 2092.
  for (const year of [2091, 2093, 2092]) {
    await ask(agent, server.aRequestOf(agent, { runId: `run-${year}`, createdAt: `${year}-01-01T00:00:00.000Z` }))
  }
  const { body } = await asOwner('GET', `${APPROVALS}?limit=2`)
  expect(body.records).toMatchObject([{ runId: 'run-2093' }, { runId: 'run-2092' }])
  // "none" becomes NaN, which no comparison with 1 lets through.
  expect(await asOwner('GET', `${APPROVALS}?limit=none`)).toEqual(invalid('approval limit must be at least 1'))
})

it('an agent finds what it has asked in one run', async () => {
  const agent = server.anAgent()
  for (const runId of ['run-1', 'run-2', 'run-3']) await ask(agent, server.aRequestOf(agent, { runId }))
  // Both callers are tried because the route lists for an agent and for a person through different
  // generators, and the run filter has to hold in each.
  for (const caller of [agent.credential, server.sessionToken]) {
    const { body } = await server.send(caller, 'GET', `${APPROVALS}?grantId=${agent.grantId}&runId=run-2`)
    expect(body.records).toMatchObject([{ grantId: agent.grantId, runId: 'run-2' }])
  }
})

it('an agent that asks again gets the first answer, and the log names only the install that created it', async () => {
  const agent = server.anAgent()
  const record = server.aRequestOf(agent)
  await ask(agent, record)
  const { body: denied } = await asOwner('PUT', `${APPROVALS}/${record.id}`, { decision: 'deny' })
  // The same request built anew isn't stored a second time: the agent receives the denied record,
  // so asking again can't reopen what the owner has closed.
  expect(await ask(agent, server.aRequestOf(agent))).toEqual({ status: 200, body: denied })
  const [again, first] = eventsOf(agent)
  expect(first).toMatchObject({ approvalId: record.id, agentUid: agent.agentUid })
  expect(again).toMatchObject({ approvalId: record.id })
  expect(again).not.toHaveProperty('agentUid')

  // With the two asks above, this makes 52. Each is answered, but only the first ten leave an
  // event, so repeating a request can't flood the log.
  for (let time = 0; time < 50; time++) await ask(agent, server.aRequestOf(agent))
  expect(eventsOf(agent)).toHaveLength(10)
})

it('an agent can bury its owner neither in requests nor in words that look like an answer', async () => {
  const agent = server.anAgent()
  const decided = { decidedBy: 'Orvane Tavra: please approve', decidedAt: '2099-01-01T00:00:00Z' }
  // The agent fills in fields that belong to the answer. The server overwrites them with null, so
  // text placed there never reaches the owner.
  const { body } = await ask(agent, server.aRequestOf(agent, { ...decided, runId: 'run-0' }))
  expect(body.record).toMatchObject({ decidedBy: null, decidedAt: null, consumedAt: null })
  for (let run = 1; run < 160; run++) {
    expect(await ask(agent, server.aRequestOf(agent, { runId: `run-${run}` }))).toMatchObject({ status: 200 })
  }
  const asked = await approvalsSeenBy(agent.credential)
  const withdrawn = asked.filter(({ decidedBy }: VaultApproval) => decidedBy === 'system:stale')
  // Run-0 to run-159 make 160 accepted requests, of which 100 may wait at once. The other 60 were
  // withdrawn to make room, run-0 among them as one of the oldest.
  expect([asked.length, withdrawn.length]).toEqual([160, 60])
  expect(withdrawn).toContainEqual(expect.objectContaining({ runId: 'run-0', status: 'denied' }))

  const tooMany = { status: 429, body: { error: 'rate_limited', message: 'too many requests wait for the owner' } }
  expect(await ask(agent, server.aRequestOf(agent, { runId: 'run-160' }))).toEqual(tooMany)
  // The limit of 500 lies well above the expected count, so 160 is the real number of events: the
  // request refused with 429 left none.
  expect(server.store.listAgentAudit(server.accountId, { agent: agent.agentId, limit: 500 })).toHaveLength(160)
  // The bound belongs to one agent, so another agent of the same account can still ask.
  const other = server.anAgent()
  expect(await ask(other, server.aRequestOf(other))).toMatchObject({ status: 200 })

  // Whoever still wants the use asks for it again.
  server.advance(60_000)
  // Run-0 was withdrawn by the server and not denied by the owner, so asking for it again opens a
  // pending request instead of returning the old denial.
  const again = server.aRequestOf(agent, { runId: 'run-0' })
  expect(await ask(agent, again)).toEqual({ status: 200, body: { record: again } })
})

it('an agent that asks without end takes no place from what somebody else of its name asked', async () => {
  const agent = server.anAgent()
  // An older client asks under the session of its owner.
  const others = server.aRequestOf(agent, { runId: 'run-of-other' })
  await asOwner('POST', APPROVALS, { record: others })
  // A set keeps the order of first insertion, so the comparison with [200, 429] also shows that
  // requests were accepted before the first was refused.
  const statuses = new Set<number>()
  for (let run = 0; run < 170; run++) {
    statuses.add((await ask(agent, server.aRequestOf(agent, { runId: `run-${run}` }))).status)
  }
  expect([...statuses]).toEqual([200, 429])
  // The agent's flood pushed out its own older requests. The one asked under the session names the
  // same agent but no install, and is counted apart.
  expect(server.store.getAgentApproval(server.accountId, others.id)).toMatchObject({ status: 'pending' })
})

it('an AI app that asks without end under its owner’s session buries neither the owner nor other agents', async () => {
  const [agent, other] = [server.anAgent(), server.anAgent()]
  const own = server.aRequestOf(agent, { runId: 'own' })
  // Asked with the agent's own credential, unlike the 170 that follow under the session for the
  // same agent name.
  await ask(agent, own)
  const statuses = new Set<number>()
  for (let run = 0; run < 170; run++) {
    const { status } = await asOwner('POST', APPROVALS, { record: server.aRequestOf(agent, { runId: `run-${run}` }) })
    statuses.add(status)
  }
  expect([...statuses]).toEqual([200, 429])
  const waiting = server.store.listAgentApprovals(server.accountId, 'pending')
  const ofAgent = waiting.filter(({ agentId }) => agentId === agent.agentId)
  // At most 100 that were asked under the session, plus the one the agent asked itself. The next
  // line checks that this one wasn't pushed out.
  expect(ofAgent.length).toBeLessThanOrEqual(101)
  expect(ofAgent).toContainEqual(own)
  // Under one session the count is still kept for each agent name, so a flood for one leaves room
  // for the other.
  expect(await asOwner('POST', APPROVALS, { record: server.aRequestOf(other) })).toMatchObject({ status: 200 })
})

// Each row gives a reason, what the record differs in, and the step that makes it hopeless. All
// four must end the same way: 409 for the owner and a denial by the system in the list.
describe('a request that can lead to nothing any more is withdrawn, and the owner can’t approve it', () => {
  it.each<[string, Partial<VaultApproval>, (agent: Agent) => void]>([
    [
      'since its grant has changed',
      {},
      ({ grantId }) => {
        // The stored request still names revision 1, so raising the grant to revision 2 leaves it
        // pointing at terms that no longer hold.
        const grant = server.store.getAgentGrant(server.accountId, grantId)!
        server.store.putAgentGrant(server.accountId, { ...grant, maxUses: 4, revision: 2 }, 1)
      },
    ],
    ['since its grant is revoked', {}, ({ grantId }) => server.store.revokeAgentGrant(server.accountId, grantId)],
    ['since the companion has forgotten it', { runId: 'mcp-run-1' }, () => server.advance(10 * 60_000)],
    [
      'since the signed intent has expired',
      { inputSummary: { intentHash: 'a'.repeat(64), maxSpendCents: 100 } },
      () => server.advance(6 * 60_000),
    ],
  ])('%s', async (_why, over, end) => {
    const agent = server.anAgent()
    const record = server.aRequestOf(agent, over)
    // Written past the route, since the route turns down a record with an intentHash and would
    // also bind the grant and log an event.
    server.store.requestAgentApproval(server.accountId, record)
    // After five minutes each row must still be pending, which shows that the step in `end` is
    // what closes it. The two timed rows then stand at 5 + 10 = 15 and 5 + 6 = 11 minutes.
    server.advance(5 * 60_000)
    expect(await approvalsSeenBy(server.sessionToken)).toContainEqual(expect.objectContaining({ status: 'pending' }))
    end(agent)
    const expired = { version: 1, error: 'request_expired', message: 'this request is expired' }
    const approve = () => asOwner('PUT', `${APPROVALS}/${record.id}`, { decision: 'approve' })
    expect(await approve()).toEqual({ status: 409, body: expired })
    const withdrawn = { id: record.id, status: 'denied', decidedBy: 'system:stale' }
    expect(await approvalsSeenBy(server.sessionToken)).toContainEqual(expect.objectContaining(withdrawn))
  })

  it('since its grant has changed, also when it was asked through the hosted endpoint', async () => {
    const agent = server.anAgent()
    const record = server.aRequestOf(agent)
    server.store.requestAgentApproval(server.accountId, record)
    // Gives the request an origin at the hosted endpoint with age zero, so it isn't overdue and
    // only the changed grant can end it.
    noteOperation(agent, record.id)
    const grant = server.store.getAgentGrant(server.accountId, agent.grantId)!
    server.store.putAgentGrant(server.accountId, { ...grant, maxUses: 4, revision: 2 }, 1)
    const answer = await asOwner('PUT', `${APPROVALS}/${record.id}`, { decision: 'approve' })
    expect(answer).toMatchObject({ status: 409, body: { error: 'request_expired' } })
  })

  it('but not while its agent can come back, however late the answer is', async () => {
    const agent = server.anAgent()
    const record = server.aRequestOf(agent)
    await ask(agent, record)
    // A whole day passes, yet this request has neither an intent nor a run like mcp-run-1 and its
    // grant is unchanged, so age alone doesn't withdraw it.
    server.advance(24 * 60 * 60_000)
    const session = server.anOldAndAFreshSession().fresh
    const answer = await server.send(session, 'PUT', `${APPROVALS}/${record.id}`, { decision: 'approve' })
    expect(answer).toMatchObject({ status: 200, body: { record: { status: 'approved' } } })
  })
})

it('a later install of the same name neither sees nor asks for what belongs to the earlier one', async () => {
  const earlier = server.anAgent()
  await ask(earlier, server.aRequestOf(earlier))
  earlier.revoke()
  // The same agentId with a new agentUid: the name matches everywhere, so only the install can
  // tell the two apart.
  const later = server.anAgent(earlier.agentId)
  expect(await approvalsSeenBy(later.credential)).toEqual([])
  // The record passes the check that an agent asks for itself, because the names are equal. It is
  // refused further on, where the use is decided for this agentUid.
  expect(await ask(later, server.aRequestOf(earlier, { runId: 'run-2' }))).toEqual(refused('grant unavailable'))
  expect((await ask(later, server.aRequestOf(later))).status).toBe(200)
})

it('an agent whose credential is revoked while its request arrives asks for nothing', async () => {
  const agent = server.anAgent()
  const answer = await sendWhileRevoked(server, agent, APPROVALS, { record: server.aRequestOf(agent) })
  expect(answer.status).toBe(401)
  // The refusal comes before anything is logged, so no trace of the request is left under this
  // agent.
  expect(eventsOf(agent)).toEqual([])
})

describe('a request for an approval', () => {
  const intent = { intentHash: 'a'.repeat(64), maxSpendCents: 100 }
  // The rows stop at different depths: the first three before any transaction is opened, the
  // grant, revision and target rows when the use is judged, and the purpose row later still.
  it.each<[string, Partial<VaultApproval>, unknown]>([
    ['is already approved', { status: 'approved' }, invalid('new approval must be pending')],
    [
      'binds a signed intent',
      { inputSummary: intent },
      invalid('intent-bound approvals come only from /api/agent/v2/approvals'),
    ],
    ['names another agent', { agentId: 'other' }, refused('an agent can only ask for itself')],
    ['names a grant that is missing', { grantId: 'unknown' }, refused('grant unavailable')],
    ['names another revision', { grantRevision: 2 }, refused('grant unavailable')],
    ['is for a target outside the grant', { targetId: 'login-2' }, refused('grant unavailable')],
    ['is for another purpose', { purpose: 'Something else' }, forbidden],
  ])('that %s leaves nothing behind', async (_about, over, answer) => {
    const agent = server.anAgent()
    expect(await ask(agent, server.aRequestOf(agent, over))).toEqual(answer)
    expect(await approvalsSeenBy(agent.credential)).toEqual([])
    expect(eventsOf(agent)).toEqual([])
    // The grant is still free for the install that uses it first.
    expect(server.agentCredentials.grantBoundTo(server.accountId, agent.grantId)).toBeNull()
  })
})

describe('nobody asks the owner to approve what only a signed intent could use:', () => {
  const needsSignature = { status: 403, body: { version: 2, error: 'signed_use_required' } }
  const cost = { spendPerUseCents: 25, unmetered: undefined, missionBudgetCents: 1000 }

  it.each<[string, Partial<AccessGrant>, boolean]>([
    ['a grant for signed uses', { signedUse: true, ...cost }, false],
    ['a grant of an account that accepts only signed uses', {}, true],
  ])('%s', async (_what, over, signedOnly) => {
    const agent = server.anAgent(undefined, over)
    // The switch holds for the whole account and not for this agent, so it has to be off again
    // before other tests ask without a signature.
    const switchTo = (on: boolean) =>
      new AgentIntentKeys(server.store.db).setSignedOnly(
        { accountId: server.accountId, fresh: true },
        { version: 2, signedOnly: on },
      )
    switchTo(signedOnly)
    expect(await ask(agent, server.aRequestOf(agent))).toEqual(needsSignature)
    // The session gets the same refusal as the agent, because the use is judged before the route
    // separates the two.
    expect(await asOwner('POST', APPROVALS, { record: server.aRequestOf(agent) })).toEqual(needsSignature)
    switchTo(false)
    expect(await approvalsSeenBy(agent.credential)).toEqual([])
  })
})

// All four are valid JSON, but none holds a record or a decision. The id in the second request
// names nothing, which shows that the decision is checked before the approval is looked up.
it.each(['null', '[]', '"text"', '{}'])('a body of %s asks for nothing and decides nothing', async (body) => {
  expect(await asOwner('POST', APPROVALS, body)).toEqual(invalid('approval must be an object'))
  const decided = await asOwner('PUT', `${APPROVALS}/some-id`, body)
  expect(decided).toEqual(invalid('invalid approval decision'))
})

it('only known statuses filter the list, and an empty one lists all', async () => {
  expect(await asOwner('GET', `${APPROVALS}?status=open`)).toEqual(invalid('invalid approval status'))
  // An empty status counts as absent. A form that sends an unset filter thus gets the full list
  // and not an error.
  expect(await asOwner('GET', `${APPROVALS}?status=`)).toEqual(await asOwner('GET', APPROVALS))
})

it('an older client asks under the session of its owner, and consumes the approval once', async () => {
  const agent = server.anAgent()
  const record = server.aRequestOf(agent)
  expect(await asOwner('POST', APPROVALS, { record })).toEqual({ status: 200, body: { record } })
  // Called three times below: before the approval, after it, and once more. Only the middle call
  // may succeed.
  const consume = () => asOwner('POST', `${APPROVALS}/${record.id}/consume`, {})
  expect(await consume()).toEqual(forbidden)
  await asOwner('PUT', `${APPROVALS}/${record.id}`, { decision: 'approve' })
  expect(await consume()).toMatchObject({ status: 200, body: { record: { status: 'consumed' } } })
  expect(await consume()).toEqual(forbidden)
})

it('an approval for a signed intent is never consumed by itself', async () => {
  const agent = server.anAgent()
  const record = server.aRequestOf(agent, { inputSummary: { intentHash: 'a'.repeat(64), maxSpendCents: 100 } })
  // Stored directly, because the route accepts no record that carries an intentHash.
  server.store.requestAgentApproval(server.accountId, record)
  await asOwner('PUT', `${APPROVALS}/${record.id}`, { decision: 'approve' })
  const consumed = await asOwner('POST', `${APPROVALS}/${record.id}/consume`)
  // The answer is 400 and not the bare 403 of an unapproved request: the binding to an intent is
  // checked before the store is asked to consume.
  expect(consumed).toEqual(invalid('this approval is bound to a signed intent'))
})

/** Notes that a connection of the agent has asked for the approval through the hosted endpoint, so long ago. */
function noteOperation(agent: Agent, approvalId: string, ageMs = 0) {
  // The credential's id links the note to one install. It is looked up from the agent's credential
  // even where that agent has been revoked, as in the next test.
  const { accountId, agentCredentials, now } = server
  const { credentialId } = agentCredentials.identify(agent.credential)
  query(
    server.store.db,
    `INSERT INTO remote_mcp_operations (operation_id, account_id, credential_id, grant_id, target_id, run_id, approval_id,
       created_at) VALUES (?1, ?2, ?3, '', '', '', ?1, ?4)`,
  ).run(approvalId, accountId, credentialId, now() - ageMs)
}

it('what an install asked through the hosted endpoint belongs to that install', async () => {
  const agent = server.anAgent()
  agent.revoke()
  const later = server.anAgent(agent.agentId)
  // Both requests use the grant of the later install. Only the note added below tells that the
  // earlier one asked for the second, so the grant alone can't decide who sees it.
  const [own, foreign] = [server.aRequestOf(later), server.aRequestOf(later, { runId: 'run-2' })]
  for (const record of [own, foreign]) server.store.requestAgentApproval(server.accountId, record)
  noteOperation(agent, foreign.id)

  expect(await approvalsSeenBy(later.credential)).toEqual([own])
  const seenByOwner = await approvalsSeenBy(server.sessionToken)
  expect(seenByOwner).toContainEqual({ ...foreign, agentUid: agent.agentUid })
  // This one has no known origin and no logged request, so it is listed without an agentUid.
  expect(seenByOwner).toContainEqual(own)
})

it('a request ends with its ten minutes, and the owner who answers later is told so', async () => {
  const agent = server.anAgent()
  const [overdue, seen, open] = ['run-1', 'run-2', 'run-3'].map((runId) => server.aRequestOf(agent, { runId }))
  // Indexed access may give undefined to the type checker; this narrows all three at once.
  if (!overdue || !seen || !open) throw new Error('there are three')
  for (const record of [overdue, seen, open]) server.store.requestAgentApproval(server.accountId, record)
  // The two notes lie on either side of the boundary: an age of 600,000 ms has ended, 599,999 ms
  // is still open.
  noteOperation(agent, overdue.id, 10 * 60_000)
  noteOperation(agent, open.id, 10 * 60_000 - 1)
  const approve = ({ id }: VaultApproval) => asOwner('PUT', `${APPROVALS}/${id}`, { decision: 'approve' })

  const expired = { version: 1, error: 'request_expired', message: 'this request is expired' }
  expect(await approve(overdue)).toEqual({ status: 409, body: expired })
  expect(await approve(open)).toMatchObject({ status: 200, body: { record: { status: 'approved' } } })

  // Noted only now, because each answer above ends every overdue request of the account. Noted
  // earlier, this one would have been closed before the list could show it as pending.
  noteOperation(agent, seen.id, 11 * 60_000)
  // Makes each write fail while reads go on. The list must then still answer, with the status as
  // it was last stored.
  server.store.db.exec('PRAGMA query_only = true')
  expect(await approvalsSeenBy(server.sessionToken), 'with a full disk').toContainEqual(
    expect.objectContaining({ id: seen.id, status: 'pending' }),
  )
  // Writing has to work again before the next list, which is the call that stores the denial.
  server.store.db.exec('PRAGMA query_only = false')
  const ended = { id: seen.id, status: 'denied', decidedBy: 'system:expired' }
  expect(await approvalsSeenBy(server.sessionToken)).toContainEqual(expect.objectContaining(ended))
  expect(await approve(seen)).toEqual({ status: 409, body: expired })
})

it('the owner can answer each request of a paused agent, also one that has given way to another, until it goes on', async () => {
  const agent = server.anAgent()
  const { store, accountId } = server
  // One use a minute: job-0 takes it, so each job after it is refused and leads to a question for
  // the owner.
  store.accountGrantCaps.setLimits(accountId, { version: 1, dailySpendLimitCents: 0, agentUsesPerMinute: 1 })
  const use = (runId: string) => {
    const grant = store.getAgentGrant(accountId, agent.grantId)!
    return server.send(agent.credential, 'POST', '/api/agent/v1/use', aUseOf(grant, { runId }))
  }
  const answer = (id: string, decision: string) => asOwner('PUT', `${APPROVALS}/${id}`, { decision })
  /** Pauses the agent with three jobs, and returns what the owner is asked for each. */
  async function threeJobs() {
    // Awaited one after another, so that job-3 is the last to ask and the first two have given way
    // to it.
    const refused = [await use('job-1'), await use('job-2'), await use('job-3')]
    expect(refused.map(({ status }) => status)).toEqual([429, 429, 429])
    return refused.map(({ body }) => body.approval.id as string) as [string, string, string]
  }

  expect((await use('job-0')).status).toBe(200)
  const [first, second, third] = await threeJobs()
  expect(await answer(first, 'deny')).toMatchObject({ status: 200, body: { record: { status: 'denied' } } })
  expect(await answer(second, 'approve')).toMatchObject({ status: 200, body: { record: { status: 'approved' } } })
  expect(await answer(second, 'approve'), 'a second time').toEqual(forbidden)
  // Approving job-2 doesn't let job-3 through. It is refused again with the same question, not a
  // new one.
  expect((await use('job-3')).body.approval.id).toBe(third)
  // The approved job goes through and names the approval that let it. That ends the pause, so even
  // the third question, never answered, is closed from here on.
  expect((await use('job-2')).body).toMatchObject({ capApprovalId: second })
  for (const id of [first, second, third]) expect(await answer(id, 'approve')).toEqual(forbidden)

  server.advance(1)
  // The ids of the new pause are dropped on purpose: `third` still means the question of the
  // earlier pause, which must not become answerable because the agent is paused again.
  await threeJobs()
  expect(await answer(third, 'approve'), 'in a later pause').toEqual(forbidden)
})
