/*
 * Sends delegations over HTTP to a running server and checks the status and body of each answer.
 * One server, started with a signer for receipts, serves the whole suite, so each test makes its
 * own agents, and each agent comes with a grant. A request is built from two agents, and a test
 * changes only the fields that matter to it.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { aSigner } from '../../evidence/receipts/test/sample-receipts.ts'
import { type Agent, startAgentServer } from '../../test/agent-server.ts'
import { aUseOf } from '../test/ada-with-agents.ts'

const DELEGATE = '/api/agent/v1/delegate'

let server: Awaited<ReturnType<typeof startAgentServer>>
beforeAll(async () => {
  server = await startAgentServer({}, { receiptSigner: aSigner() })
})
afterAll(() => server.stop())

/**
 * Revision 1 is that of a grant which nobody has changed yet. A test that changes the grant first
 * has to pass the new revision in `over`.
 */
const aRequest = ({ grantId }: Agent, { agentUid }: Agent, over: object = {}) => ({
  version: 1,
  parentGrantId: grantId,
  expectedRevision: 1,
  childAgentUid: agentUid,
  runId: 'run-1',
  ...over,
})

const delegate = (from: Agent, to: Agent, over: object = {}) =>
  server.send(from.credential, 'POST', DELEGATE, aRequest(from, to, over))

it('an agent hands a part of its grant to another agent, which uses it', async () => {
  const [lead, helper] = [server.anAgent(), server.anAgent()]
  const { status, body } = await delegate(lead, helper)
  expect([status, Object.keys(body)]).toEqual([201, ['status', 'grant', 'receipt']])
  expect(body).toMatchObject({ status: 'delegated', grant: { agentId: helper.agentId }, receipt: { signed: true } })

  const use = aUseOf(body.grant)
  // The child grant belongs to the helper alone. The lead can't use it, though it was the one to
  // hand it on.
  expect(await server.send(lead.credential, 'POST', '/api/agent/v1/use', use)).toMatchObject({ status: 403 })
  expect(await server.send(helper.credential, 'POST', '/api/agent/v1/use', use)).toMatchObject({ status: 200 })
})

it.each<[string, object, number, object]>([
  ['in another form', { version: 2 }, 400, { error: 'invalid_request', message: 'invalid delegation request' }],
  ['of a grant that has changed', { expectedRevision: 7 }, 409, { error: 'revision_conflict', currentRevision: 1 }],
  ['of no grant', { parentGrantId: 'nothing' }, 403, { error: 'forbidden' }],
  ['to nobody', { childAgentUid: 'agt_nobody' }, 403, { error: 'forbidden' }],
  ['of more than it has', { maxUses: 6 }, 409, { version: 1, error: 'consent_required' }],
])('an agent is refused a delegation %s', async (_about, over, status, body) => {
  // The whole answer is compared, so a refusal that told the agent more than this would fail too.
  expect(await delegate(server.anAgent(), server.anAgent(), over)).toEqual({ status, body })
})

it('an agent can’t delegate to itself, and a person not at all', async () => {
  const agent = server.anAgent()
  const toItself = { version: 1, error: 'distinct_subagent_required' }
  expect(await delegate(agent, agent)).toEqual({ status: 403, body: toItself })
  // The request itself is in order, so the refusal can only be due to the person's session.
  const asPerson = await server.send(server.sessionToken, 'POST', DELEGATE, aRequest(agent, server.anAgent()))
  expect(asPerson).toMatchObject({ status: 403, body: { error: 'forbidden_principal' } })
})

it('twenty delegations at once of a grant with one use left make one use', async () => {
  const [lead, helper] = [server.anAgent(), server.anAgent()]
  const grant = server.store.getAgentGrant(server.accountId, lead.grantId)!
  // The last argument is the revision that this write replaces. The grant then stands at 2, which
  // the delegations must name.
  server.store.putAgentGrant(server.accountId, { ...grant, maxUses: 1, revision: 2 }, 1)
  const answers = await Promise.all(Array.from({ length: 20 }, () => delegate(lead, helper, { expectedRevision: 2 })))
  expect(answers.map(({ status }) => status)).toEqual(Array(20).fill(201))
  const uses = answers.map(({ body }) =>
    server.send(helper.credential, 'POST', '/api/agent/v1/use', aUseOf(body.grant)),
  )
  const statuses = (await Promise.all(uses)).map(({ status }) => status)
  // Handing on spends nothing, so all twenty children exist, each with a use of its own on paper.
  // The one use left in the lead's grant decides, and 19 uses fail.
  expect(statuses.filter((status) => status === 200)).toHaveLength(1)
  expect(server.store.getAgentGrant(server.accountId, lead.grantId)).toMatchObject({ usedCount: 1 })
})
