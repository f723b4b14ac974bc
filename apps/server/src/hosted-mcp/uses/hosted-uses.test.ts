/*
 * Follows uses through the hosted endpoint from the agent's first call to its receipt, with a real
 * store and a clock that the tests move. A use takes several calls: the first asks the owner, the
 * next after the approval counts the use and lays a fill ready for the browser, and one after the
 * browser's report returns the result. The groups of tests check what is refused before the owner
 * is asked, what an agent is told, how often the owner is asked, and that one approval leads to
 * one use. The helpers at the top act on the account that beforeEach makes anew.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { PassportRow } from '@orvane-tavra/passport-spec'
import { HOSTED_REFUSALS } from '@orvane-tavra/tavra-mcp/hosted-refusals'
import { waitsForOwner } from '@orvane-tavra/tavra-mcp/tools'
import { beforeEach, describe, expect, it } from 'vitest'
import { fresh } from '../../agents/access/passports/test/ada-and-her-agent.ts'
import { denyIfStale } from '../../agents/uses/approvals/stale-approvals.ts'
import { ADA } from '../../agents/uses/test/ada-with-agents.ts'
import { limitGrowth } from '../../database/daily-growth.ts'
import { query } from '../../database/query.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import { adaWithConnections } from './test/ada-with-connections.ts'

const MINUTE_MS = 60_000

let ada: ReturnType<typeof adaWithConnections>
let claude: AgentPrincipal
beforeEach(() => {
  ada = adaWithConnections()
  claude = ada.aConnection()
})

/**
 * Builds the text that ada.call returns for a refusal. An empty second argument adds nothing, not
 * even the space, so the result can be compared exactly.
 */
const refusal = (code: keyof typeof HOSTED_REFUSALS, more = '') =>
  `${code}: ${HOSTED_REFUSALS[code]}${more && ` ${more}`}`
const DENIED = refusal('ACCESS_DENIED', 'The account owner denied this use.')

/**
 * SQL takes no table name as a bound parameter, so the name is put into the text.
 */
const countRows = (table: string) =>
  query<{ count: number }>(ada.store.db, `SELECT count(*) AS count FROM ${table}`).get()?.count
const pendingApprovals = () => ada.store.listAgentApprovals('ada', 'pending')
const usedCount = (grantId: string) => ada.store.getAgentGrant('ada', grantId)?.usedCount

it('a grant that the owner gave unasked belongs to the install that first asks for a use of it', async () => {
  const { id: grantId } = ada.giveGrant({ allowedHosts: ['example.com'] })
  // The grant names hosts but came without a request, so the agent has to name the site itself.
  await ada.begin(claude, { grantId, site: 'https://example.com' })
  expect(ada.credentials.grantBoundTo('ada', grantId)).toBe(claude.agentUid)
})

it('an agent whose account has stored too much is told to wait, and then goes on where it was', async () => {
  const { requestId } = ada.giveAccess(claude)
  const { operationHandle, approvalId } = await ada.begin(claude, { requestId })
  ada.decide(approvalId)
  // With a limit of 0 both a new use and the one that the owner has approved are refused. The
  // approval isn't lost by that.
  limitGrowth(ada.store.db, 0)
  const TOO_MUCH = 'RATE_LIMITED: Credentials were used too often. Wait a few minutes, then retry.'
  expect(await ada.call(claude, { requestId })).toBe(TOO_MUCH)
  expect(await ada.call(claude, { operationHandle })).toBe(TOO_MUCH)

  // A limit of 1 lets the approved use go on. Then the limit is 0 again, and the browser's report
  // and the agent's last call still have to work, because a use that has begun must be able to
  // end.
  limitGrowth(ada.store.db, 1)
  await ada.call(claude, { operationHandle })
  limitGrowth(ada.store.db, 0)
  ada.fillAll()
  expect(await ada.call(claude, { operationHandle })).toMatchObject({ status: 'succeeded' })
})

/** A use that Ada has approved and that waits for her browser. */
async function reserved(input: { grantId: string; itemId?: string; site?: string }, by = claude) {
  const { operationHandle, approvalId } = await ada.begin(by, input)
  ada.decide(approvalId)
  // This second call consumes the approval. Its answer isn't checked, so the handle comes back
  // also when the use was paused here, which some tests rely on.
  await ada.call(by, { operationHandle })
  return operationHandle
}

it('the owner approves a use, their browser fills in the login, and the agent gets a receipt', async () => {
  const { requestId, grantId } = ada.giveAccess(claude)
  const asked = await ada.call(claude, { requestId })
  const [approval] = pendingApprovals()
  // The clock stands at 12:00, and an operation has ten minutes, so the handle expires at 12:10.
  expect(asked).toEqual({
    status: 'awaiting_approval',
    operationHandle: expect.stringMatching(/^[0-9a-f-]{36}$/),
    handleExpiresAt: '2027-01-01T12:10:00.000Z',
    approval: {
      id: approval?.id,
      grantId,
      grantRevision: 1,
      runId: expect.any(String),
      operation: 'USE',
      targetType: 'item',
      targetId: 'login-1',
      purpose: 'Read the invoices',
      inputSummary: {},
      status: 'pending',
      createdAt: '2027-01-01T12:00:00.000Z',
      decidedAt: null,
    },
  })
  if (typeof asked === 'string' || asked.status !== 'awaiting_approval') throw new Error('the agent should wait')
  expect(waitsForOwner(asked)).toBe(true)
  const { operationHandle } = asked
  // Calling again before the owner has answered changes nothing: the agent gets the same approval
  // and no second question is put.
  expect(await ada.call(claude, { operationHandle })).toEqual(asked)

  ada.decide(asked.approval.id)
  const forBrowser = await ada.call(claude, { operationHandle })
  expect(forBrowser).toMatchObject({
    status: 'awaiting_approval',
    approval: { id: operationHandle, status: 'pending' },
  })
  // Both stages have the status awaiting_approval. In the second the approval's id is the
  // operation handle, and waitsForOwner must say false, since the owner has nothing left to
  // decide.
  expect(waitsForOwner(forBrowser as typeof asked)).toBe(false)
  // The use is counted as soon as it is laid ready for the browser, not when the login is filled
  // in.
  expect(usedCount(grantId)).toBe(1)

  const [fill, ...others] = ada.fillAll()
  expect(others).toEqual([])
  expect(fill).toEqual({
    handle: expect.stringMatching(/^[A-Za-z0-9_-]{43}$/),
    agentId: 'bot',
    grantId,
    runId: asked.approval.runId,
    targetType: 'item',
    targetId: 'login-1',
    purpose: 'Read the invoices',
    authorisedHost: 'example.com',
    createdAt: '2027-01-01T12:00:00.000Z',
  })
  const filled = await ada.call(claude, { operationHandle })
  const receipt = { grantId, runId: asked.approval.runId, status: 'succeeded', error: null, useOrdinal: 1 }
  expect(filled).toMatchObject({
    status: 'succeeded',
    output: { used: true, kind: 'login', status: 'filled' },
    receipt: { ...receipt, approvalId: approval?.id },
  })
  // A finished use can be read again with the same handle, and its answer stays the same.
  expect(await ada.call(claude, { operationHandle })).toEqual(filled)

  // The operation began at 12:00 and is over at exactly 12:10, although it succeeded.
  ada.clock.advance(10 * MINUTE_MS)
  expect(await ada.call(claude, { operationHandle })).toBe(refusal('OPERATION_EXPIRED'))
})

describe('what nobody could fill in is refused before the owner is asked:', () => {
  const elsewhere = refusal('HOST_NOT_ALLOWED')
  // The first four grants give no single host: none is named, or two are, or only a wildcard. The
  // last two name one host, for which authorisedHost alone would give an answer, so there the site
  // that the agent names has to cause the refusal.
  it.each<[string, Partial<AccessGrant>, object?]>([
    ['a grant that the owner gave unasked', {}],
    ['a whole vault', { target: { type: 'vault', id: 'home' } }, { itemId: 'login-1' }],
    ['one of several hosts', { allowedHosts: ['a.example', 'b.example'] }, { site: 'a.example' }],
    ['a wildcard', { allowedHosts: ['*.example.com'] }, { site: 'a.example.com' }],
    ['a site outside the grant', { allowedHosts: ['example.com'] }, { site: 'https://example.org' }],
    [
      'a host that the origins leave out',
      { allowedHosts: ['a.example'], allowedOrigins: ['https://b.example'] },
      { site: 'a.example' },
    ],
  ])('%s', async (_about, over, input = {}) => {
    const { id: grantId } = ada.giveGrant(over)
    expect(await ada.call(claude, { grantId, ...input })).toBe(elsewhere)
    // A refusal must leave no trace: no question to the owner and no stored operation.
    expect([pendingApprovals(), countRows('remote_mcp_operations')]).toEqual([[], 0])
  })

  it('a grant for hosts without a site, which the agent then knows to name', async () => {
    const { id: grantId } = ada.giveGrant({ allowedHosts: ['example.com'] })
    // The host is clear from the grant, yet the agent has to name the site. The refusal says so,
    // which lets the same grant work on the next call.
    expect(await ada.call(claude, { grantId })).toBe(
      `${elsewhere} You named no site, and this grant is for certain ones. Call again with site, the address where you want to sign in, such as https://example.com.`,
    )
    expect([pendingApprovals(), countRows('remote_mcp_operations')]).toEqual([[], 0])
    expect(await ada.call(claude, { grantId, site: 'https://example.com' })).toMatchObject({
      status: 'awaiting_approval',
    })
  })

  it('a site that the owner was asked about, but that isn’t among the origins of the grant', async () => {
    const { requestId } = ada.giveAccess(claude, { allowedOrigins: ['https://example.org'] })
    expect(await ada.call(claude, { requestId })).toBe(elsewhere)
    const allowed = ada.giveAccess(claude, { allowedOrigins: ['https://example.com'] })
    expect(await ada.call(claude, allowed)).toMatchObject({ status: 'awaiting_approval' })
  })

  it('another site than the one for which the owner gave the grant', async () => {
    // The grant allows two hosts, but the owner was asked about example.com. The approved site
    // goes before the list of hosts, so example.org is refused although the grant names it.
    const { grantId } = ada.giveAccess(claude, { allowedHosts: ['example.com', 'example.org'] })
    expect(await ada.call(claude, { grantId, site: 'example.org' })).toBe(elsewhere)
    expect(await ada.call(claude, { grantId, site: 'example.com' })).toMatchObject({ status: 'awaiting_approval' })
  })

  it('a purpose that no use may have', async () => {
    // The limit is 200 characters: 201 are refused before the owner is asked, and exactly 200 go
    // all the way to a fill.
    const { grantId } = ada.giveAccess(claude, { purpose: 'x'.repeat(201) })
    const shorter =
      "This grant can't be used, because its purpose is longer than 200 characters. " +
      'The account owner has to approve a new grant with a shorter purpose.'
    expect(await ada.call(claude, { grantId })).toBe(refusal('ACCESS_DENIED', shorter))
    expect(pendingApprovals()).toEqual([])
    await reserved(ada.giveAccess(claude, { purpose: 'x'.repeat(200) }))
    expect(ada.fillAll()).toHaveLength(1)
  })

  it('everything of an account that accepts only signed uses', async () => {
    const { grantId } = ada.giveAccess(claude)
    ada.store.db.exec("INSERT INTO tavra_use_intent_settings VALUES ('ada', 1)")
    // This code has no text of its own among the refusals, so the code stands in for the message
    // as well.
    expect(await ada.call(claude, { grantId })).toBe('signed_use_required: signed_use_required')
    expect(pendingApprovals()).toEqual([])
  })
})

describe('an agent learns what is wrong with', () => {
  it.each<[string, Partial<AccessGrant>, string]>([
    ['an expired grant', { expiresAt: '2027-01-01T12:00:01.000Z' }, refusal('GRANT_EXPIRED')],
    ['a used-up grant', { maxUses: 1, usedCount: 1 }, refusal('GRANT_EXHAUSTED')],
    ['the grant of another agent', { agentId: 'other' }, refusal('ACCESS_DENIED')],
  ])('%s', async (_about, over, expected) => {
    // No site is named, which the grant would need if it could still be used.
    const { id: grantId } = ada.giveGrant({ allowedHosts: ['example.com'], ...over, usedCount: 0 })
    // The grant is saved with a count of 0, as that stands last in the object above, and the count
    // of 1 is then written straight into the stored record.
    if (over.usedCount) {
      ada.store.db.exec(`UPDATE vault_access_grants SET record_json = json_set(record_json, '$.usedCount', 1)`)
    }
    // The clock now stands at exactly 12:00:01, the moment at which the first grant expires. That
    // moment already counts as expired.
    ada.clock.advance(1000)
    expect(await ada.call(claude, { grantId })).toBe(expected)
    expect(countRows('remote_mcp_operations')).toBe(0)
  })

  it('a grant that is revoked, before or after the use', async () => {
    const { grantId } = ada.giveAccess(claude)
    const operationHandle = await reserved({ grantId })
    ada.fillAll()
    ada.store.revokeAgentGrant('ada', grantId)
    // The use has succeeded, but its handle no longer gives the result: the revocation comes
    // first, for a finished use as for a new one.
    expect(await ada.call(claude, { operationHandle })).toBe(refusal('GRANT_REVOKED'))
    expect(await ada.call(claude, { grantId })).toBe(refusal('GRANT_REVOKED'))
  })

  it('what it names', async () => {
    const unasked = 'You have no access grant yet. Call tavra_request_access to ask for one.'
    expect(await ada.call(claude, {})).toBe(refusal('ACCESS_DENIED', unasked))
    // A grant that doesn't exist gets the plain refusal, the same as the grant of another agent
    // above.
    expect(await ada.call(claude, { grantId: 'unknown' })).toBe(refusal('ACCESS_DENIED'))
    const unknown = refusal('ACCESS_DENIED', 'That request is unknown to this agent.')
    expect(await ada.call(claude, { requestId: 'unknown' })).toBe(unknown)
    const { id: grantId } = ada.giveGrant({ target: { type: 'vault', id: 'home' } })
    // A grant for a whole vault doesn't say which login is meant, so the agent has to. A grant for
    // one item accepts no other item, as the last check shows.
    expect(await ada.call(claude, { grantId })).toBe('INVALID_INPUT: itemId is required for this grant')
    const { grantId: itemGrant } = ada.giveAccess(claude)
    expect(await ada.call(claude, { grantId: itemGrant, itemId: 'login-2' })).toBe(refusal('ACCESS_DENIED'))
  })

  it('its request for access', async () => {
    const ask = () => ada.accessRequests.create(claude, { site: 'example.com', purpose: 'Read the invoices' })
    const { requestId } = ask()
    expect(await ada.call(claude, { requestId })).toBe(refusal('REQUEST_PENDING'))
    // Another connection of the same agent is told that the request is unknown, not that it
    // belongs to someone else.
    expect(await ada.call(ada.aConnection(), { requestId })).toContain('That request is unknown to this agent.')
    // A request that nobody has answered is over after exactly fifteen minutes.
    ada.clock.advance(15 * MINUTE_MS)
    expect(await ada.call(claude, { requestId })).toBe(refusal('REQUEST_EXPIRED'))
    const { requestId: denied } = ask()
    ada.accessRequests.deny('ada', denied)
    expect(await ada.call(claude, { requestId: denied })).toContain('The account owner denied that request.')
  })

  it('a fill, by what the browser reports', async () => {
    const { grantId } = ada.giveAccess(claude)
    // Each call makes a new use under the same grant, lets the browser report the given error and
    // returns what the agent is told.
    const failed = async (errorCode: string) => {
      const operationHandle = await reserved({ grantId })
      ada.fillAll({ status: 'failed', errorCode })
      return ada.call(claude, { operationHandle })
    }
    // Here the agent also learns the site, so that it knows which tab has to be open.
    const noTab = refusal('NO_MATCHING_TAB', 'The site is https://example.com.')
    expect(await failed('target_unavailable')).toBe(noTab)
    expect(await failed('host_not_allowed')).toBe(refusal('HOST_NOT_ALLOWED'))
    // An error code without a refusal of its own ends as USE_FAILED.
    expect(await failed('user_cancelled')).toMatch(/^USE_FAILED: Orvane Tavra could not fill the login\. Ask/)
  })
})

describe('each use is told its own result', () => {
  it('although several uses of one run stand side by side', async () => {
    const lead = ada.anAgent('lead').principal
    const parent = ada.giveGrant({ agentId: 'lead', allowedHosts: ['example.com'] })
    // Both uses stand under one grant and one run, so neither the grant nor the run can tell their
    // receipts apart.
    const start = { grantId: ada.handOn(lead, parent.id, claude, { maxUses: 2 }), site: 'example.com' }
    const first = await reserved(start)
    // The first fill is taken before the second use is laid ready. That way each fill is known to
    // belong to its use.
    const [firstFill] = ada.fills.take('ada')
    const second = await reserved(start)
    const [secondFill] = ada.fills.take('ada')
    expect([firstFill?.runId, secondFill?.runId]).toEqual(['run-1', 'run-1'])

    const report = (fill: typeof firstFill, result: object) =>
      ada.fills.report('ada', String(fill?.handle), { version: 1, ...result })
    report(firstFill, { status: 'failed', errorCode: 'timeout' })
    // The successful receipt is a millisecond newer. A look-up of the latest receipt of the run
    // would give it to the first use too, which failed.
    ada.clock.advance(1)
    report(secondFill, { status: 'succeeded' })
    expect(await ada.call(claude, { operationHandle: first })).toMatch(/^USE_FAILED/)
    const succeeded = { status: 'succeeded', receipt: { useOrdinal: 2 } }
    expect(await ada.call(claude, { operationHandle: second })).toMatchObject(succeeded)
  })

  it('although a hundred others have ended since', async () => {
    const operationHandle = await reserved(ada.giveAccess(claude))
    ada.fillAll()
    ada.clock.advance(1)
    const createdAt = new Date(ada.clock.now()).toISOString()
    const other = { kind: 'vaultExecutionReceipt', grantId: 'other', ownerUserId: 'ada', agentId: 'bot' } as const
    // The count runs from 0 to 100, which makes 101 receipts, all newer than the one of the use. A
    // search through the latest hundred would miss it.
    for (let count = 0; count <= 100; count++) {
      const receipt = { ...other, id: `receipt-${count}`, runId: 'run-1', status: 'failed', createdAt } as const
      ada.store.saveAgentReceipt('ada', receipt)
    }
    expect(await ada.call(claude, { operationHandle })).toMatchObject({ status: 'succeeded' })
  })
})

describe('the owner', () => {
  it('says no once, whatever becomes of the grant', async () => {
    const { grantId } = ada.giveAccess(claude)
    const { operationHandle, approvalId } = await ada.begin(claude, { grantId })
    const other = await ada.begin(claude, { grantId })
    ada.decide(approvalId, 'deny')
    // The other use is approved and goes on, which counts a use and so changes the grant. The
    // denied one must still get the owner's no and must not lead to a new question because of that
    // change.
    ada.decide(other.approvalId)
    await ada.call(claude, other)
    expect(await ada.call(claude, { operationHandle })).toBe(DENIED)
    expect([pendingApprovals(), usedCount(grantId)]).toEqual([[], 1])
  })

  it('is asked again when the grant has changed since they were asked', async () => {
    const { grantId } = ada.giveAccess(claude)
    const waiting = await ada.begin(claude, { grantId })
    // The three operations stand for three states when the grant changes: still waiting, approved
    // but not yet used, and already denied by the system.
    const approved = await ada.begin(claude, { grantId })
    ada.decide(approved.approvalId)
    const withdrawn = await ada.begin(claude, { grantId })
    const grant = ada.store.getAgentGrant('ada', grantId)!
    // The last argument is the revision that the store is expected to hold, and the grant moves
    // from 1 to 2.
    ada.store.putAgentGrant('ada', { ...grant, maxUses: 4, revision: 2 }, 1)
    // This denial comes from the system and not from the owner, so unlike a real no it leads to a
    // new question.
    denyIfStale(ada.store, 'ada', withdrawn.approvalId, ada.clock.now())

    for (const { operationHandle, approvalId } of [waiting, approved, withdrawn]) {
      const again = await ada.call(claude, { operationHandle })
      expect(again).toMatchObject({ approval: { grantRevision: 2, status: 'pending' } })
      // The agent keeps its handle, but the answer to a question about revision 1 must not serve
      // for revision 2.
      expect(again).not.toMatchObject({ approval: { id: approvalId } })
    }
    const stale = ada.store.getAgentApproval('ada', waiting.approvalId)
    expect(stale).toMatchObject({ status: 'denied', decidedBy: 'system:stale' })
    // Each operation has one new question, the old ones wait no longer, and no use was counted for
    // the approval of the old revision.
    expect([pendingApprovals().length, usedCount(grantId)]).toEqual([3, 0])
  })

  it('lets an agent go on that was too fast', async () => {
    ada.store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 0, agentUsesPerMinute: 1 })
    const { grantId } = ada.giveAccess(claude)
    await reserved({ grantId })
    const paused = async () => {
      // Only one use a minute is allowed. With the first use at 0 seconds, the first two pauses
      // come at 20 and 40 seconds. The third comes at 60 seconds, which is 20 after the use that
      // the owner let go on.
      ada.clock.advance(20_000)
      const { operationHandle, approvalId } = await ada.begin(claude, { grantId })
      ada.decide(approvalId)
      const answer = await ada.call(claude, { operationHandle })
      if (typeof answer === 'string' || answer.status === 'succeeded') throw new Error('the agent should be paused')
      expect(waitsForOwner(answer)).toBe(true)
      // The approval of the use itself is already given. This is a second question, whether the
      // agent may go on in spite of its speed.
      expect(answer.approval.id).not.toBe(approvalId)
      // The same question comes back on a repeated call, so an impatient agent doesn't pile up new
      // ones.
      expect(await ada.call(claude, { operationHandle })).toEqual(answer)
      return { operationHandle, stepUpId: answer.approval.id }
    }
    const first = await paused()
    await paused()
    // The question about this use gave way to the one about the next, and comes back with its job.
    expect(await ada.call(claude, first)).toMatchObject({ approval: { id: first.stepUpId } })
    expect(pendingApprovals()).toMatchObject([{ id: first.stepUpId }])

    ada.decide(first.stepUpId)
    expect(await ada.call(claude, first)).toMatchObject({ approval: { id: first.operationHandle } })
    expect(usedCount(grantId)).toBe(2)
    const third = await paused()
    // A no to the question about speed ends the use, although the owner had approved the use
    // itself.
    ada.decide(third.stepUpId, 'deny')
    expect(await ada.call(claude, third)).toBe(DENIED)
  })

  it('lets an agent that was too fast go on with all its approved uses by one answer', async () => {
    ada.store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 0, agentUsesPerMinute: 1 })
    const grants = ['one', 'two', 'three'].map((name) => ada.giveAccess(claude, {}, `https://${name}.example`))
    // This use takes up the one that the minute allows. The two below are approved as well, but
    // are paused and share a single question.
    await reserved({ grantId: grants[0]!.grantId })
    const first = await reserved({ grantId: grants[1]!.grantId })
    const second = await reserved({ grantId: grants[2]!.grantId })
    const [stepUp, ...others] = pendingApprovals()
    expect(others).toEqual([])

    ada.decide(stepUp!.id)
    // The later use goes first, to show that the answer isn't tied to the order of the uses or to
    // the one that put the question.
    for (const operationHandle of [second, first]) {
      expect(await ada.call(claude, { operationHandle })).toMatchObject({ approval: { id: operationHandle } })
      // The minute gives the limit of one use room again, while both operations stay within their
      // ten minutes.
      ada.clock.advance(MINUTE_MS)
    }
  })

  it('is asked anew about an agent that was too fast once its grant has changed', async () => {
    ada.store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 0, agentUsesPerMinute: 1 })
    const { grantId } = ada.giveAccess(claude)
    await reserved({ grantId })
    // The owner has approved this use, but it is paused, so the one pending approval is the
    // question about speed.
    const operationHandle = await reserved({ grantId })
    const [before] = pendingApprovals()
    const grant = ada.store.getAgentGrant('ada', grantId)!
    // The first use has already raised the revision from 1 to 2, so the change expects 2 and makes
    // it 3.
    ada.store.putAgentGrant('ada', { ...grant, maxUses: 4, revision: 3 }, 2)

    await ada.call(claude, { operationHandle })
    // The old question about speed may still be in the list, so it is left out to find the new one
    // about the use.
    const [use] = pendingApprovals().filter(({ id }) => id !== before?.id)
    ada.decide(use!.id)
    const answer = await ada.call(claude, { operationHandle })
    const [now, ...others] = pendingApprovals()
    expect(answer).toMatchObject({ approval: { id: now?.id, grantRevision: 3 } })
    // After the second approval only the new question about speed is left, and it names revision
    // 3. The one about the earlier revision must be gone.
    expect(others).toEqual([])
  })

  it('hears nothing of an agent that has spent enough', async () => {
    // The grant gets a price for each use and is no longer unmetered, so the limit on spending
    // applies to it. Unlike the limit on speed, this one leads to a refusal and to no question.
    const { grantId } = ada.giveAccess(claude, { spendPerUseCents: 5001, unmetered: undefined })
    const { operationHandle, approvalId } = await ada.begin(claude, { grantId })
    ada.decide(approvalId)
    expect(await ada.call(claude, { operationHandle })).toBe(refusal('SPEND_CAP_REACHED'))
  })

  it('finds their record whole after an agent has tried a refused use without end', async () => {
    const { grantId } = ada.giveAccess(claude, { spendPerUseCents: 5001, unmetered: undefined })
    const { operationHandle, approvalId } = await ada.begin(claude, { grantId })
    ada.decide(approvalId)
    const again = () => ada.call(claude, { operationHandle })
    // The first three tries give the real reason, and each leaves one receipt and one audit event.
    // From the fourth on the agent is only told to slow down, and nothing more is written, so a
    // hundred tries leave three rows in each table.
    for (let count = 1; count <= 3; count++) expect(await again()).toBe(refusal('SPEND_CAP_REACHED'))
    for (let count = 4; count <= 100; count++)
      expect(await again()).toMatch(/^RATE_LIMITED: This use was refused several times/)
    expect([countRows('vault_agent_receipts'), countRows('vault_agent_audit')]).toEqual([3, 3])

    // The agent's other uses go on.
    await reserved(ada.giveAccess(claude))
    expect(ada.fillAll()).toHaveLength(1)
    // The new limit equals the price of one use, which is enough. With a minute gone by as well,
    // the same handle goes on without another approval.
    ada.store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 5001, agentUsesPerMinute: 30 })
    ada.clock.advance(MINUTE_MS)
    expect(await again()).toMatchObject({ approval: { id: operationHandle } })
  })
})

describe('one use stays one', () => {
  it('when an agent calls twice at once', async () => {
    const { grantId } = ada.giveAccess(claude)
    const { operationHandle, approvalId } = await ada.begin(claude, { grantId })
    ada.decide(approvalId)
    // None of the calls is awaited before the next begins, so all three meet the same approved
    // operation.
    const calls = [1, 2, 3].map(() => ada.call(claude, { operationHandle }))
    for (const answer of await Promise.all(calls)) expect(answer).toMatchObject({ approval: { id: operationHandle } })
    expect([usedCount(grantId), ada.fillAll().length]).toEqual([1, 1])
  })

  it('when another process gets ahead', async () => {
    const { grantId } = ada.giveAccess(claude)
    const { operationHandle, approvalId } = await ada.begin(claude, { grantId })
    ada.decide(approvalId)
    const { uses } = ada
    // This object inherits everything from the real uses except use, which runs twice. The first
    // run plays the other process, and the second is the call that comes too late and finds the
    // approval consumed.
    const late = Object.create(uses, {
      use: {
        value: (...use: Parameters<typeof uses.use>) => {
          uses.use(...use)
          return uses.use(...use)
        },
      },
    })
    const answer = await ada.call(claude, { operationHandle }, ada.usesWith(late))
    // The late call must find the use that is already there and answer as if it had made it,
    // without a second count, row or fill and without a denial in the audit.
    expect(answer).toMatchObject({ approval: { id: operationHandle } })
    expect([usedCount(grantId), countRows('v1_agent_uses'), ada.fillAll().length]).toEqual([1, 1, 1])
    expect(ada.store.listAgentAudit('ada', { result: 'denied' })).toEqual([])
    expect(await ada.call(claude, { operationHandle })).toMatchObject({ status: 'succeeded' })
  })

  it('when two browsers look at once, of which only one gets the fill', async () => {
    const { grantId } = ada.giveAccess(claude)
    await reserved({ grantId })
    const [fill] = ada.fills.take('ada')
    // Taking a fill hands it out for good, so the second browser finds nothing.
    expect(ada.fills.take('ada')).toEqual([])
    const report = (accountId: string) =>
      ada.fills.report(accountId, String(fill?.handle), { version: 1, status: 'succeeded' })
    const unknown = expect.objectContaining({ code: 'not_found', status: 404 })
    // A handle is looked up together with the account, so the right handle under another account
    // is as unknown as a wrong one. After the report it is unknown to its own account too.
    expect(() => report('bob')).toThrow(unknown)
    expect(report('ada')).toMatchObject({ status: 'succeeded', agentId: 'bot' })
    expect(() => report('ada')).toThrow(unknown)
  })
})

it('a use waits for the owner’s browser for days, and still gets its receipt', async () => {
  const [{ grantId }, other] = [ada.giveAccess(claude), ada.giveAccess(claude)]
  await reserved({ grantId })
  ada.clock.advance(3 * 24 * 60 * MINUTE_MS)
  // The operation of the first use is long over, and beginning another use can clear such old ones
  // away. The fill and the receipt must not depend on it.
  await ada.begin(claude, other)
  expect(ada.fillAll({ status: 'failed', errorCode: 'timeout' })).toMatchObject([{ grantId }])
  expect(ada.store.listAgentReceipts('ada')).toMatchObject([{ grantId, status: 'failed', error: 'timeout' }])
})

describe('a login that waits to be filled in', () => {
  // The base version is the one that the rules have before the change: 0 for the first save and 1
  // for the next.
  const saveRules = (rows: PassportRow[], baseVersion: number) =>
    ada.passports.save(fresh, claude.agentUid, { version: 1, rows, baseVersion })
  const never = { targetType: 'item', targetId: 'login-1', operation: 'USE', mode: 'never' } as const
  // Looking is also taking: a fill that this returns isn't handed out again, so the tests call it
  // only where they mean to use it up.
  const pendingGrants = () => ada.fills.take('ada').map(({ grantId }) => grantId)

  /** A use of a grant that was handed on. No grant of its lineage has a use left after it. */
  async function waiting() {
    const lead = ada.anAgent('lead').principal
    // The grant at the top has a single use, which goes to the child. After it the whole lineage
    // is used up, but the fill must still be valid.
    const above = ada.giveGrant({ agentId: 'lead', allowedHosts: ['example.com'], maxUses: 1 })
    const grantId = ada.handOn(lead, above.id, claude)
    await reserved({ grantId, site: 'https://example.com' })
    return { lead, grantId }
  }

  it.each<[string, (use: Awaited<ReturnType<typeof waiting>>) => unknown]>([
    ['the owner has forbidden the login', () => saveRules([never], 0)],
    ['the owner has disconnected the agent', () => ada.credentials.revoke(ADA, claude.credentialId)],
    [
      'the agent that handed the grant on is disconnected',
      ({ lead }) => ada.credentials.revoke(ADA, lead.credentialId),
    ],
    ['the grant is revoked', ({ grantId }) => ada.store.revokeAgentGrant('ada', grantId)],
    ['the grant is over', () => ada.clock.advance(60 * MINUTE_MS)],
    [
      'the account accepts only signed uses',
      () => ada.store.db.exec("INSERT INTO tavra_use_intent_settings VALUES ('ada', 1)"),
    ],
  ])('isn’t handed out once %s', async (_why, end) => {
    // The use is approved and ready before anything ends, so the check has to happen when the
    // browser comes and not only when the use is made.
    end(await waiting())
    expect(pendingGrants()).toEqual([])
  })

  it('is handed out although its use was the last, also when the owner has forbidden it for a while', async () => {
    const { grantId } = await waiting()
    saveRules([never], 0)
    // A fill that is held back isn't taken. It stays where it is and can be handed out once the
    // rule is gone, as the last line shows.
    expect(pendingGrants()).toEqual([])
    saveRules([], 1)
    expect(pendingGrants()).toEqual([grantId])
  })

  it('is found behind any number of others that may not be filled in', async () => {
    const other = ada.aConnection('other')
    const { grantId } = ada.giveAccess(claude, { maxUses: 100 })
    const { grantId: othersGrant } = ada.giveAccess(other, { maxUses: 100 })
    for (let count = 1; count <= 42; count++) {
      // Six seconds apart makes ten uses a minute, below the twelve that an agent may begin.
      ada.clock.advance(6_000)
      // The first 21 uses are claude's, and the 21 newer ones belong to the other agent.
      await (count <= 21 ? reserved({ grantId }) : reserved({ grantId: othersGrant }, other))
    }
    ada.credentials.revoke(ADA, other.credentialId)
    const fills = ada.fills.take('ada')
    // One call hands out at most 20 fills. The 21 newest are forbidden by now and must not take up
    // that room, or claude's would never be reached.
    expect(fills.map((fill) => fill.grantId)).toEqual(Array(20).fill(grantId))
    const times = fills.map(({ createdAt }) => createdAt)
    // The newest comes first. These timestamps all have the same form, so sorting them as text
    // sorts them by time.
    expect(times).toEqual(times.toSorted().reverse())
    // The second call gets the one that was left of claude's 21.
    expect(pendingGrants()).toEqual([grantId])
  })
})

it('a handle is no use to another connection of the same agent', async () => {
  const { grantId } = ada.giveAccess(claude)
  const { operationHandle } = await ada.begin(claude, { grantId })
  const other = ada.aConnection()
  // Both connections belong to one install, so it is the connection and not the install that a
  // handle and this grant are bound to.
  expect(other.agentUid).toBe(claude.agentUid)
  expect(await ada.call(other, { operationHandle })).toBe(refusal('ACCESS_DENIED'))
  expect(await ada.call(other, { grantId })).toBe(refusal('ACCESS_DENIED'))
})

describe('an agent that begins uses without end', () => {
  const oneMore = (grantId: string, by = claude) => ada.call(by, { grantId })
  const TOO_FAST = 'RATE_LIMITED: Too many uses within a minute. Wait a minute, then retry.'

  it('is slowed down, and then has to wait for the owner', async () => {
    const { grantId } = ada.giveAccess(claude)
    for (let count = 1; count <= 20; count++) {
      expect(await oneMore(grantId)).toMatchObject({ status: 'awaiting_approval' })
      // After the twelfth use one more is tried and refused as too fast. Then a minute passes, and
      // the loop goes on to twenty.
      if (count !== 12) continue
      expect(await oneMore(grantId)).toBe(TOO_FAST)
      ada.clock.advance(MINUTE_MS)
    }
    // The clock isn't the reason this time: 20 questions wait for the owner, and that is as many
    // as one agent may have.
    expect(await oneMore(grantId)).toMatch(/^RATE_LIMITED: Too many uses wait for the account owner\./)
    expect(pendingApprovals()).toHaveLength(20)

    ada.clock.advance(10 * MINUTE_MS)
    expect(await oneMore(grantId)).toMatchObject({ status: 'awaiting_approval' })
    // All the earlier operations have had their ten minutes, so their questions are denied by the
    // system and make room for this one.
    expect(pendingApprovals()).toHaveLength(1)
    expect(ada.store.listAgentApprovals('ada', 'denied')[0]?.decidedBy).toBe('system:expired')
    // A day and a millisecond later, beginning a use leaves only its own operation in the table.
    ada.clock.advance(24 * 60 * MINUTE_MS + 1)
    await ada.begin(claude, { grantId })
    expect(countRows('remote_mcp_operations')).toBe(1)
  })

  it('has to wait also when it goes on with a use that the owner isn’t asked about any more', async () => {
    const { grantId } = ada.giveAccess(claude)
    const { operationHandle, approvalId } = await ada.begin(claude, { grantId })
    // A withdrawal by the system means that the operation needs a new question when it goes on.
    ada.store.withdrawAgentApprovals('ada', [approvalId], 'system:stale')
    for (let count = 1; count <= 20; count++) {
      // With six seconds between them the twenty uses stay below the limit per minute and take two
      // minutes, so the first operation isn't over yet.
      ada.clock.advance(6_000)
      await ada.begin(claude, { grantId })
    }
    // Going on would put a twenty-first question, so an old handle is no way round the limit.
    expect(await ada.call(claude, { operationHandle })).toMatch(/^RATE_LIMITED: Too many uses wait/)
    expect(pendingApprovals()).toHaveLength(20)
  })

  it('has to wait only for what the owner hasn’t answered', async () => {
    const { grantId } = ada.giveAccess(claude)
    for (let count = 1; count <= 20; count++) {
      // Five seconds apart is exactly twelve uses a minute. When the thirteenth begins at 65
      // seconds, the first, from 5 seconds, is a full minute old and no longer counts.
      ada.clock.advance(5_000)
      ada.decide((await ada.begin(claude, { grantId })).approvalId, count % 2 ? 'approve' : 'deny')
    }
    ada.clock.advance(5_000)
    // Approved and denied questions alike no longer wait, so twenty of them don't hold up the
    // next.
    expect(await oneMore(grantId)).toMatchObject({ status: 'awaiting_approval' })
  })

  it('leaves room for the owner’s other agents, and for what it can use', async () => {
    const { id: unusable } = ada.giveGrant()
    // Thirty refused uses are more than the limit of twelve a minute, yet none of them counts: the
    // twelve below all begin, and only the thirteenth is too fast.
    for (let count = 1; count <= 30; count++) expect(await oneMore(unusable)).toBe(refusal('HOST_NOT_ALLOWED'))
    const { grantId } = ada.giveAccess(claude)
    for (let count = 1; count <= 12; count++) await ada.begin(claude, { grantId })
    expect(await oneMore(grantId)).toBe(TOO_FAST)
    const other = ada.aConnection('other')
    // The limit holds for each agent by itself, so another agent of the same account can begin
    // while claude has to wait.
    await ada.begin(other, ada.giveAccess(other))
  })
})
