/*
 * Checks the receipt routes through a started server: who sees which receipts and in what order,
 * what an agent's view leaves out, and which posted records are refused. Most cases share one
 * server without a receipt signer, so their receipts pile up in one account. The first case
 * compares the owner's whole list and has to run before another one stores a receipt there. Cases
 * that need a signer start their own server and stop it themselves.
 */
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { startTestServer } from '../../../../test/test-server.ts'
import { type Agent, startAgentServer } from '../../test/agent-server.ts'
import { aUseOf } from '../../uses/test/ada-with-agents.ts'
import { aSigner } from './test/sample-receipts.ts'

const RECEIPTS = '/api/agent/receipts'

let server: Awaited<ReturnType<typeof startAgentServer>>
beforeAll(async () => {
  server = await startAgentServer()
})
afterAll(() => server.stop())

/**
 * Reads `server` at the time of the call, since it is only set once `beforeAll` has run.
 */
const asOwner = (method: string, path: string, body?: unknown) => server.send(server.sessionToken, method, path, body)
const invalid = (message: string) => ({ status: 400, body: { error: 'invalid_request', message } })

/** A receipt as older clients write it. */
const aReceiptOf = ({ agentId, grantId }: Pick<Agent, 'agentId' | 'grantId'>, over = {}) => ({
  kind: 'vaultExecutionReceipt',
  version: 1,
  id: crypto.randomUUID(),
  grantId,
  grantRevision: 1,
  ownerUserId: server.accountId,
  agentId,
  actorId: agentId,
  runId: 'run-1',
  traceId: 'run-1',
  operation: 'USE',
  targetType: 'item',
  targetId: 'login-1',
  purpose: 'Read the invoices',
  status: 'succeeded',
  plaintextDisclosed: false,
  createdAt: '2026-01-15T12:00:00.000Z',
  ...over,
})

it('shows the owner every receipt, and each install only its own', async () => {
  const earlier = server.anAgent()
  earlier.revoke()
  // A second install under the same agent name. The name alone can't tell the two apart, only the
  // install to which a grant is bound.
  const later = server.anAgent(earlier.agentId)
  for (const agent of [earlier, later]) {
    // Without a binding, a grant for which `grantBoundTo` gives null or undefined counts as the
    // caller's own, and the later install could be shown the earlier one's receipt.
    server.agentCredentials.bindGrant(server.accountId, agent.grantId, agent.agentUid)
  }
  const agents = [earlier, server.anAgent(), later]
  for (const agent of agents) await asOwner('POST', RECEIPTS, { record: aReceiptOf(agent) })

  const grantsSeenBy = async (bearer: string, path = RECEIPTS) =>
    (await server.send(bearer, 'GET', path)).body.records.map(({ grantId }: Agent) => grantId)
  // The three receipts have the same `createdAt`, so the order in which they were stored decides:
  // posted as earlier, other, later, they are listed as later, other, earlier.
  const newestFirst = agents.map(({ grantId }) => grantId).reverse()
  expect(await grantsSeenBy(server.sessionToken)).toEqual(newestFirst)
  expect(await grantsSeenBy(server.sessionToken, `${RECEIPTS}?limit=2`)).toEqual(newestFirst.slice(0, 2))
  expect(await grantsSeenBy(server.sessionToken, `${RECEIPTS}?limit=`)).toEqual(newestFirst)
  // The name matches two receipts, but the grant of one is bound to the earlier install, so it is
  // left out.
  expect(await grantsSeenBy(later.credential)).toEqual([later.grantId])

  // However much other agents do, an agent still finds its own.
  const busy = server.anAgent()
  // This becomes the newest receipt of the account. If the limit were applied before the receipts
  // of others are left out, the next request would find nothing.
  await asOwner('POST', RECEIPTS, { record: aReceiptOf(busy) })
  expect(await grantsSeenBy(later.credential, `${RECEIPTS}?limit=1`)).toEqual([later.grantId])
})

it('tells an agent nothing by which it could count what others do', async () => {
  const signing = await startAgentServer({}, { receiptSigner: aSigner() })
  // Stops the server also when an expectation fails.
  onTestFinished(() => signing.stop())
  const grantOf = ({ grantId }: Agent) => signing.store.getAgentGrant(signing.accountId, grantId)!
  const post = async ({ credential }: Agent, path: string, body: object) =>
    (await signing.send(credential, 'POST', `/api/agent/v1/${path}`, body)).body
  const use = (agent: Agent): Promise<{ handle: string }> => post(agent, 'use', aUseOf(grantOf(agent)))
  const report = (agent: Agent, { handle }: { handle: string }) =>
    post(agent, `use/${handle}/result`, { version: 1, status: 'succeeded' })

  const earlier = signing.anAgent()
  // Begun before the install is revoked and reported at the very end, so that its receipt becomes
  // the newest one under the shared name.
  const unfinished = await use(earlier)
  earlier.revoke()
  const agent = signing.anAgent(earlier.agentId)
  const asked = { version: 1, parentGrantId: agent.grantId, expectedRevision: 1, runId: 'run-1' }
  // Delegating writes a receipt too, and it takes the first place in the chain. The report of the
  // agent's use takes the second, and that of the earlier install the third.
  const delegated = await post(agent, 'delegate', { ...asked, childAgentUid: signing.anAgent().agentUid })
  const reported = await report(agent, await use(agent))
  await report(earlier, unfinished)

  const { records } = (await signing.send(signing.sessionToken, 'GET', RECEIPTS)).body
  expect(records.map(({ sequence }: { sequence: number }) => sequence)).toEqual([3, 2, 1])
  // Takes off the members that place a receipt in the account's chain. An agent that saw sequence
  // 1 and later 7 would know that five others were written in between. The newest record, of the
  // earlier install, is skipped.
  const [, ofUse, ofDelegation] = records.map(
    ({ sequence, previousDigest, attestation, ...seen }: Record<string, unknown>) => seen,
  )
  expect([reported.receipt, delegated.receipt]).toEqual([ofUse, ofDelegation])
  // The newest receipt under its name is that of the earlier install.
  expect((await signing.send(agent.credential, 'GET', `${RECEIPTS}?limit=1`)).body.records).toEqual([ofUse])
  // The audit log follows the same rule: with a limit of 1 it gives the entry of the agent's own
  // use, not that of the earlier install's later report.
  const { body: log } = await signing.send(agent.credential, 'GET', '/api/agent/audit?limit=1')
  expect(log.records).toMatchObject([{ receiptId: ofUse.id }])
})

it('takes a receipt of an older client once, and never one that looks signed', async () => {
  const agent = server.anAgent()
  const record = aReceiptOf(agent)
  expect(await asOwner('POST', RECEIPTS, { record })).toEqual({ status: 200, body: { record } })
  // The id is what makes the second post a conflict. A repeated post is therefore not answered
  // like the first, even with the very same record.
  expect(await asOwner('POST', RECEIPTS, { record })).toEqual({
    status: 409,
    body: { error: 'revision_conflict', currentRevision: 0 },
  })
  const signed = { record: aReceiptOf(agent, { signed: true }) }
  expect(await asOwner('POST', RECEIPTS, signed)).toEqual(invalid('unexpected record fields: signed'))
  // The same record gives the owner a 409, but an agent's credential gets a 403, because the route
  // is for people only.
  expect(await server.send(agent.credential, 'POST', RECEIPTS, { record })).toMatchObject({ status: 403 })
})

// Three of these are no plain object and the last has no `record`. Each way the validator gets
// undefined, hence the one message.
it.each(['null', '[]', '"text"', '{}'])('refuses a body of %s', async (body) => {
  expect(await asOwner('POST', RECEIPTS, body)).toEqual(invalid('receipt must be an object'))
})

it('tells everybody the key with which receipts are checked', async () => {
  const receiptSigner = aSigner()
  const signing = await startTestServer({ receiptSigner })
  const answer = await signing.send('GET', '/api/agent/v1/receipt-keys', { as: null })
  // Stopped before the expectation, so that a wrong answer doesn't leave the server running.
  await signing.stop()
  expect(answer).toMatchObject({ status: 200, body: { version: 1, keys: [receiptSigner.publicKeyInfo] } })

  // Without a signer the answer is still a 200 with an empty list, not an error.
  const unsigned = await server.send('', 'GET', '/api/agent/v1/receipt-keys')
  expect(unsigned).toEqual({ status: 200, body: { version: 1, keys: [] } })
})
