/*
 * Sends signed uses and requests for their approval over HTTP to a real server. Most tests share
 * one server and account, but each makes its own agent, key, grant and intent, so they don't use
 * up each other's. The tests of the setting itself start servers of their own.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startAgentServer } from '../../test/agent-server.ts'
import { aGrant } from '../../test/records.ts'
import { AUDIENCE, anIntentFor, anIntentKey } from './test/an-intent-key.ts'

const USE = '/api/agent/v2/use'
const APPROVALS = '/api/agent/v2/approvals'

let server: Awaited<ReturnType<typeof startAgentServer>>
beforeAll(async () => {
  server = await startAgentServer({ useIntentV2: { enabled: true, audience: AUDIENCE } })
})
afterAll(() => server.stop())

/** An agent that has registered its key, and a grant for signed uses. */
async function aSigningAgent(over: Partial<AccessGrant> = {}) {
  const { agentId, credential } = server.anAgent()
  const key = anIntentKey()
  const { publicKeyJwk } = key
  // The server needs the public key before it can check anything that this agent signs.
  await server.send(credential, 'POST', '/api/agent/v2/keys', { version: 2, publicKeyJwk })
  // At 25 cents a use, a budget of 1000 has room for 40, so it isn't the budget that turns away
  // any of the 20 requests sent at once below.
  const cost = { spendPerUseCents: 25, unmetered: undefined, signedUse: true, missionBudgetCents: 1000 } as const
  // Overrides come last, so a test can change any field, such as the approval mode.
  const grant = aGrant({ id: randomUUID(), ownerUserId: server.accountId, agentId, ...cost, ...over })
  server.store.putAgentGrant(server.accountId, grant)

  // Made from the same grant that was stored, and by the server's clock, so that the two agree on
  // revision and time.
  const intent = key.signIntent(anIntentFor(grant, server.now()))
  const send = (path: string, body: unknown) => server.send(credential, 'POST', path, body)
  return { credential, intent, send }
}

/**
 * Refusals of a signed use carry a version, while an invalid request is answered without one.
 */
const refusal = (status: number, error: string, message = error) => ({ status, body: { version: 1, error, message } })
const invalid = (message: string) => ({ status: 400, body: { error: 'invalid_request', message } })
const wrongCaller = { status: 403, body: { error: 'forbidden_principal', message: expect.any(String) } }

it('an agent signs a use, the owner approves it, and the agent sends the same intent again', async () => {
  const { credential, intent, send } = await aSigningAgent({ approvalMode: 'per_use' })
  // Without the contract header the agent gets only the general refusal. The same request with the
  // header, sent by fetch below, learns that approval is needed and why.
  expect(await send(USE, { version: 2, intent })).toEqual(refusal(403, 'use_refused', 'grant unavailable'))
  const headers = { authorization: `Bearer ${credential}`, 'x-orvane-tavra-approval-contract': '2' }
  const body = JSON.stringify({ version: 2, intent })
  const answer = await fetch(server.url + USE, { method: 'POST', headers, body })
  expect([answer.status, await answer.json()]).toEqual([403, { error: 'approval_required', reason: 'grant_per_use' }])

  const asked = await send(APPROVALS, { version: 2, intent })
  expect(asked).toEqual({ status: 201, body: { record: expect.objectContaining({ status: 'pending' }) } })
  const { id: approvalId } = asked.body.record
  // The owner decides with a session token, as the agent's credential stands for the agent alone.
  await server.send(server.sessionToken, 'PUT', `/api/agent/approvals/${approvalId}`, { decision: 'approve' })
  // The intent still works after two refusals, so a refused attempt doesn't use it up. The hash in
  // the answer must equal the one that the owner saw in the approval.
  expect(await send(USE, { version: 2, intent, approvalId })).toEqual({
    status: 200,
    body: {
      version: 2,
      handle: expect.any(String),
      grant: expect.objectContaining({ usedCount: 1 }),
      useOrdinal: 1,
      approvalConsumed: true,
      capApprovalConsumed: false,
      capApprovalId: null,
      intentHash: asked.body.record.inputSummary.intentHash,
    },
  })
})

it('of 20 requests with one intent, one makes a use', async () => {
  const { intent, send } = await aSigningAgent()
  // The requests are started together, without waiting for one another, so they compete for the
  // same intent.
  const answers = await Promise.all(Array.from({ length: 20 }, () => send(USE, { version: 2, intent })))
  expect(answers.filter(({ status }) => status === 200)).toHaveLength(1)
  const used = refusal(409, 'intent_already_used', 'this signed intent was already used')
  // The other 19 must all be told that the intent was used, and none may fail in another way.
  expect(answers.filter(({ status }) => status !== 200)).toEqual(Array(19).fill(used))
})

describe('a request', () => {
  it.each([
    null,
    [],
    'text',
    {},
    { version: 1, intent: 'a' },
    { version: 2, intent: 5 },
    { version: 2, intent: 'a', runId: 'run-1' },
  ])('can’t be %j', async (body) => {
    const { send } = await aSigningAgent()
    // Both routes refuse the same bodies, each with its own message. The last body is refused for
    // its extra field.
    expect(await send(USE, JSON.stringify(body))).toEqual(invalid('invalid signed use request'))
    expect(await send(APPROVALS, JSON.stringify(body))).toEqual(invalid('invalid signed approval request'))
  })

  it('cites an approval by its id, and only for a use', async () => {
    const { intent, send } = await aSigningAgent()
    // The intent 'a' is no sound intent either, so this also shows that the approval id is checked
    // first.
    expect(await send(USE, { version: 2, intent: 'a', approvalId: 5 })).toEqual(
      invalid('approvalId must be an opaque id'),
    )
    // For a use, null means that no approval is cited. A request for approval may not have the
    // field at all, even as null.
    const cited = { version: 2, intent, approvalId: null }
    expect(await send(APPROVALS, cited)).toEqual(invalid('invalid signed approval request'))
    expect(await send(USE, cited)).toMatchObject({ status: 200 })
  })

  it('with an intent that isn’t sound is told why', async () => {
    const { intent, send } = await aSigningAgent()
    // The signature stands at the end, so replacing the last eight characters spoils it and leaves
    // the payload as it was.
    const body = { version: 2, intent: `${intent.slice(0, -8)}AAAAAAAA` }
    const unsound = refusal(403, 'bad_signature', 'the intent signature is invalid')
    expect([await send(USE, body), await send(APPROVALS, body)]).toEqual([unsound, unsound])
  })

  it('is for agents alone, also while signed uses are off', async () => {
    const without = await startAgentServer()
    const off = refusal(404, 'intent_v2_disabled', 'signed USE intents are not enabled')
    // The empty body would be invalid too, so these answers show the order of the checks: first
    // the kind of caller, then the setting, and only then the body.
    for (const path of [USE, APPROVALS]) {
      expect(await server.send(server.sessionToken, 'POST', path, {})).toEqual(wrongCaller)
      expect(await without.send(without.sessionToken, 'POST', path, {})).toEqual(wrongCaller)
      expect(await without.send(without.anAgent().credential, 'POST', path, {})).toEqual(off)
    }
    // The hook at the top stops only the shared server.
    await without.stop()
  })
})

it('a server doesn’t start with half a setting', async () => {
  // An audience may be null only while signed uses are off.
  const half = { enabled: true, audience: null }
  await expect(startAgentServer({ useIntentV2: half })).rejects.toThrow('useIntentV2 must be { enabled, audience }')
})
