/** What an owner and an agent go through together, with the real client against the whole server. */

import { type AccessGrant, approvalInputDigest, createGrant } from '@orvane-tavra/agent-broker'
import { ApiRequestError, OrvaneTavraApi } from '@orvane-tavra/web-core'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { cpuMsOf } from '../../../../packages/local-agents/test/cpu-time.ts'
import { apiRoutes } from '../api/api-routes.ts'
import { query } from '../database/query.ts'
import { pathValues } from '../http/routes.ts'
import { startAgentServer } from './test/agent-server.ts'

/**
 * All tests here share this server and its one account, so grants and agents of earlier tests are
 * still there. That is why each test names its agents differently.
 */
let server: Awaited<ReturnType<typeof startAgentServer>>
let owner: OrvaneTavraApi
beforeAll(async () => {
  server = await startAgentServer()
  owner = clientOf(server.sessionToken)
})
afterAll(() => server.stop())

/**
 * Reads `server` only when called, so it must not run before `beforeAll` has started the server.
 */
const clientOf = (token: string) => new OrvaneTavraApi({ baseUrl: server.url, token, userId: server.accountId })

async function anAgent(agentId: string) {
  const { credential, record } = await owner.issueAgentCredential({ agentId, label: 'Laptop', channel: 'mcp' })
  return { client: clientOf(credential), credential, ...record }
}

/**
 * The word "invoices" in the purpose is a marker: the route tests below search refusals for it to
 * see whether a grant has leaked. `over` is spread last and so wins over the defaults.
 */
function grantFor(agentId: string, over: Partial<AccessGrant> = {}): AccessGrant {
  const target = { type: 'item', id: 'login-1' } as const
  const asked = { id: crypto.randomUUID(), ownerUserId: server.accountId, agentId, target, maxUses: 3 }
  return { ...createGrant({ ...asked, operations: ['USE'], purpose: 'Read the invoices' }), unmetered: true, ...over }
}

it('an owner names an agent, gives it a grant and decides what it asks, and the log tells the story without a secret', async () => {
  const first = await anAgent('reader')
  const grant = grantFor('reader')
  await owner.putAgentGrant(grant)

  // The owner renews the credential. For an hour both work, so that the agent can change over.
  const asked = { agentId: 'reader', label: 'Laptop', channel: 'mcp', overlapHours: 1 } as const
  // `replaces` makes this a renewal and not a second install: the `agentUid` stays the same, so
  // what belongs to the install carries over to the new credential.
  const renewed = await owner.issueAgentCredential({ ...asked, replaces: first.credentialId })
  const agent = clientOf(renewed.credential)
  expect(renewed.record.agentUid).toBe(first.agentUid)

  // The replaced credential still has to work here, since its hour of overlap has only begun.
  expect(await first.client.listAgentGrants()).toMatchObject([{ id: grant.id, effectiveMode: 'ask' }])
  const seen = (await agent.getAgentGrant(grant.id))!
  expect(seen).toMatchObject({ accessDecision: 'ask', accessReason: 'grant_per_use', approvalMode: 'per_use' })

  // The revision comes from the grant as the server returned it, not from the local copy, because
  // an approval only fits the revision that it names. The digest has to be that of the same empty
  // `inputSummary`.
  const { record: approval } = await agent.requestAgentApproval({
    kind: 'vaultApproval',
    id: crypto.randomUUID(),
    grantId: grant.id,
    grantRevision: seen.revision,
    ownerUserId: server.accountId,
    agentId: 'reader',
    runId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: 'login-1',
    purpose: grant.purpose,
    inputSummary: {},
    inputDigest: await approvalInputDigest({}),
    status: 'pending',
    createdAt: new Date().toISOString(),
    decidedAt: null,
    consumedAt: null,
    decidedBy: null,
  })
  expect(await owner.listAgentApprovals('pending')).toMatchObject([{ id: approval.id, agentUid: first.agentUid }])
  await owner.decideAgentApproval(approval.id, 'approve')
  expect(await agent.listAgentApprovals()).toMatchObject([{ id: approval.id, status: 'approved' }])
  expect(await owner.listAgentPassportAccess(first.agentUid!)).toMatchObject([
    { target: { type: 'item', id: 'login-1' }, grantIds: [grant.id], decision: 'ask' },
  ])

  const log = await owner.listAgentAudit()
  expect(log).toMatchObject([
    { eventType: 'approval.requested', approvalId: approval.id, agentUid: first.agentUid, channel: 'mcp' },
  ])
  for (const secret of [first.credential, renewed.credential, server.sessionToken]) {
    // Only the last 43 characters are searched for, so a secret that was recorded without its
    // beginning would be found too.
    expect(JSON.stringify([log, await owner.listAgentCredentials()])).not.toContain(secret.slice(-43))
  }
})

// The 300,000 inserted rows are bindings without a grant. The lists must neither slow down because
// of them nor return them.
it('no list takes long because of grants that have made room for others', async () => {
  const { client, agentId, agentUid, credential } = await anAgent('delegator')
  const grant = grantFor(agentId)
  await owner.putAgentGrant(grant)
  await client.getAgentGrant(grant.id)
  // Whose they were stays known, since the log and the receipts still name them.
  query(
    server.store.db,
    `WITH RECURSIVE former (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM former WHERE n < 300000)
     INSERT INTO v1_agent_grant_bindings (account_id, grant_id, agent_uid, bound_at)
     SELECT ?, 'former-' || n, ?, 0 FROM former`,
  ).run(server.accountId, agentUid!)

  // Set inside the measured function, so that the result of the timed read can be checked
  // afterwards.
  let bindings: Record<string, string> = {}
  async function readLists() {
    for (const list of ['grants', 'approvals', 'receipts', 'audit']) {
      expect(await server.send(credential, 'GET', `/api/agent/${list}`)).toMatchObject({ status: 200 })
    }
    bindings = (await owner.listAgentGrantsWithBindings()).bindings
  }
  // Reading them all takes more than half a second each time.
  expect(await cpuMsOf(readLists)).toBeLessThan(500)
  expect(bindings[grant.id]).toBe(agentUid)
  expect(bindings).not.toHaveProperty('former-1')
})

describe('every route refuses or shows nothing', () => {
  // Takes the routes from the server's own table, so a new route that admits agents is tested
  // without a change here.
  const forAgents = apiRoutes.filter(({ callers }) => typeof callers === 'object' && callers.agent !== 'no')

  it.each([
    ['another agent', async () => anAgent('stranger')],
    [
      'a new install that took the name of a retired one',
      async () => {
        // The order matters: the first install reads the grant while its credential works, then
        // loses the credential, and only then does another install take the name. The old grant's
        // id goes along, so that the newcomer tries exactly that grant.
        const retired = await anAgent('namesake')
        const grant = grantFor('namesake')
        await owner.putAgentGrant(grant)
        await retired.client.getAgentGrant(grant.id)
        await owner.revokeAgentCredential(retired.credentialId)
        return { ...(await anAgent('namesake')), grantId: grant.id }
      },
    ],
  ])('to %s', async (_who, comes) => {
    const { credential, ...agent } = await comes()
    const other = grantFor('other')
    await owner.putAgentGrant(other)
    // The namesake tries the grant of its predecessor; the stranger tries one made for the agent
    // `other`.
    const grantId = 'grantId' in agent ? String(agent.grantId) : other.id
    const approval = { kind: 'vaultApproval', grantId, ownerUserId: server.accountId, agentId: agent.agentId }
    // Turns each route's pattern into an address: the first and last characters and the
    // backslashes go, and each group becomes the grant's id. A source like `^\/x\/([^/]+)$` gives
    // `/x/` and then the id.
    for (const { method, path } of forAgents) {
      const address = path.source
        .slice(1, -1)
        .replaceAll('\\', '')
        .replaceAll(/\(.+?\)/g, grantId)
      // What only concerns the caller itself, such as giving up its own credential, is no access to others.
      if (pathValues({ path }, address).length === 0 && method === 'POST' && address.endsWith('revoke')) continue
      // The record names the caller's own agent but a grant that isn't its to use, so a refusal
      // can't be due to a wrong agent name.
      const body = method === 'GET' ? undefined : { version: 1, grantId, record: approval }
      const answer = await server.send(credential, method, address, body)
      // A 200 passes only with an empty list of records; other answers may say anything that
      // doesn't contain the marker. Method and address stand on both sides so that a failure shows
      // which route it was.
      expect([method, address, JSON.stringify(answer.body)]).toEqual([
        method,
        address,
        answer.status === 200 ? '{"records":[]}' : expect.not.stringContaining('invoices'),
      ])
    }
  })

  it('to a credential that was revoked', async () => {
    const { client, credentialId } = await anAgent('revoked')
    await owner.revokeAgentCredential(credentialId)
    await expect(client.listAgentGrants()).rejects.toEqual(expect.any(ApiRequestError))
    await expect(client.listAgentGrants()).rejects.toMatchObject({ status: 401 })
  })
})
