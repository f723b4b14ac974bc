/*
 * Calls the hosted tools over HTTP with an access token, against a whole server that is started
 * anew for each test. A test connects one or two clients, prepares grants, credentials or routes
 * through the store or the owner's side, and compares a tool's answer with what was prepared. Two
 * connections of the app share the owner, the agent name and the install, so a difference between
 * their answers comes from the connection itself. Routes come first from a table that a test
 * fills, then from the server's own storage.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { aGrant } from '../../agents/test/records.ts'
import { aUseOf } from '../../agents/uses/test/ada-with-agents.ts'
import { aConnectingClient } from '../test/connecting-client.ts'
import { type HostedServer, startHostedServer } from '../test/hosted-server.ts'
import type { CloudRoute } from './cloud-tickets.ts'

/**
 * Has to be the agent id that the owner's consent names in startHostedServer. Grants stored under
 * another name don't belong to these connections.
 */
const CLAUDE = 'claude-orvane-tavra'

let server: HostedServer
/**
 * Read at each lookup, so a test can change a route while the server runs. It isn't emptied
 * between tests.
 */
const routes: Record<string, CloudRoute> = {}
beforeEach(async () => {
  // Ignores the account on purpose of the test below: a route of another account is found, and the
  // tool itself has to refuse it.
  server = await startHostedServer({ cloudRoutes: { lookup: (_, routeId) => routes[routeId] ?? null } })
})
// Stops whichever server the variable holds by then, so a test that starts its own has to stop the
// first one itself.
afterEach(() => server.stop())

/** Connects another client of the same app. Returns a function that calls a tool, and returns what the client gets. */
async function connect() {
  // Registers a new client each time and lets the same owner consent, so two calls give two
  // connections with tokens of their own.
  const { access_token: token } = await (await aConnectingClient(server)).connect()
  return async (name: string, args: object = {}) => {
    const headers = {
      authorization: `Bearer ${token}`,
      'content-type': 'application/json',
      accept: 'application/json, text/event-stream',
    }
    const body = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }
    const { result, error } = (await server.send('POST', '/mcp', { as: null, headers, body })).body
    // A success comes as structured content and a tool's refusal as text, which is why tests
    // compare refusals with strings. An error of the protocol itself has no result and is returned
    // as it is.
    return result?.structuredContent ?? result?.content[0].text ?? error
  }
}

function giveGrant(over: Partial<AccessGrant> = {}): AccessGrant {
  const { store, accountId } = server
  // Goes straight into the store, past the request and the owner's approval. No single connection
  // is named as its holder, yet a connection of this agent may list and use it. The random id lets
  // a test give several.
  const grant = aGrant({ id: randomUUID(), ownerUserId: accountId, agentId: CLAUDE, ...over })
  return store.putAgentGrant(accountId, grant).record
}

/** The agent's own credential on the owner's computer, which belongs to the same install. */
function aCredential(agentId = CLAUDE) {
  // Under another name, such as "helper", this makes a different agent with its own agentUid, to
  // which access can be delegated.
  const { agentCredentials } = server.accounts.service
  const session = { accountId: server.accountId, fresh: true }
  return agentCredentials.issue(session, { agentId, label: 'Laptop', channel: 'cli' })
}

async function sendAs(bearer: string, method: string, path: string, body?: unknown) {
  const answer = await server.send(method, path, { as: null, headers: { authorization: `Bearer ${bearer}` }, body })
  // Stops a test at the step that was refused, before later steps read fields that the answer
  // doesn't have.
  expect(answer.status).toBeLessThan(400)
  return answer.body
}

/** Lets the owner answer an access request. */
async function approve(requestId: string): Promise<string> {
  // The owner's side chooses the id of the new grant, so the id returned here is the one that the
  // agent must later be told.
  const record = aGrant({ id: randomUUID(), ownerUserId: server.accountId, agentId: CLAUDE })
  await sendAs(server.sessionToken, 'POST', `/api/agent/v1/access-requests/${requestId}/approve`, { record })
  return record.id
}

describe('a connection', () => {
  it('asks for access, and gets a grant that no other connection of its app has', async () => {
    // Both belong to the same install, so neither the agent's name nor its agentUid can keep the
    // grant from the second one.
    const [call, other] = [await connect(), await connect()]
    const wanted = { site: 'example.com', purpose: 'Read the invoices', operation: 'use' }
    const { status, requestId } = await call('tavra_request_access', wanted)
    expect(status).toBe('pending')
    expect(await call('tavra_access_request_status', { requestId })).toEqual({ status: 'pending' })
    const grantId = await approve(requestId)
    expect(await call('tavra_access_request_status', { requestId })).toEqual({ status: 'approved', grantId })

    expect(await call('tavra_list_access')).toMatchObject({ grants: [{ id: grantId }] })
    expect(await other('tavra_list_access')).toEqual({ grants: [] })
    expect(await other('tavra_revoke_access', { grantId })).toBe(
      'ACCESS_DENIED: That grant does not belong to this agent. Call tavra_list_access to see your own grants.',
    )
    // The child is made up, but the answer is about the parent grant, whose ownership is what
    // matters here.
    const asked = { parentGrantId: grantId, expectedRevision: 1, childAgentUid: 'agt_other', runId: 'run-1' }
    expect(await other('tavra.delegate', asked)).toBe(
      'ACCESS_DENIED: Orvane Tavra did not allow this. Ask the account owner to open Orvane Tavra and approve access. ' +
        'That grant does not belong to this connection.',
    )
  })

  it('learns of a grant only what it needs', async () => {
    const call = await connect()
    giveGrant({ agentId: 'other' })
    // Leaves the effective mode "unknown", as the host is known only at the use. safeGrant
    // rewrites the approval mode just for "ask", so this grant keeps its stored "none" while the
    // next one is shown as "per_use".
    const limited = giveGrant({ allowedHosts: ['example.com'], updatedAt: '2027-01-01T11:00:00.000Z' })
    // EDIT and the category have to be missing from the answer: safeGrant passes on no operation
    // but USE, and names no category.
    const grant = giveGrant({ operations: ['USE', 'EDIT'], category: 'read' })
    const { id, target, purpose, createdAt, updatedAt } = grant
    const listed = {
      id,
      target,
      operations: ['USE'],
      purpose,
      expiresAt: null,
      maxUses: 5,
      usedCount: 0,
      // The owner approves each use of a hosted agent, whatever the grant says.
      approvalMode: 'per_use',
      effectiveMode: 'ask',
      hasItemExceptions: false,
      itemExceptionsTruncated: false,
      status: 'active',
      revision: 1,
      createdAt,
      updatedAt,
    }
    // Only the use itself can tell where the agent wants to use the login.
    const unknown = { ...listed, id: limited.id, operations: ['USE'], approvalMode: 'none', effectiveMode: 'unknown' }
    const { grants } = await call('tavra_list_access')
    // The length matters, because arrayContaining alone would also accept a list that held the
    // other agent's grant.
    expect(grants).toHaveLength(2)
    expect(grants).toEqual(expect.arrayContaining([listed, { ...unknown, updatedAt: limited.updatedAt }]))
  })

  it('gives its access up, and can still see what it had', async () => {
    const call = await connect()
    const { id: grantId } = giveGrant()
    const { revoked, grant } = await call('tavra_revoke_access', { grantId })
    expect([revoked, grant]).toEqual([true, expect.objectContaining({ id: grantId, status: 'revoked', revision: 2 })])
    // Giving up a grant twice is no error and changes nothing more: the revision went from 1 to 2
    // the first time and is still 2.
    expect(await call('tavra_revoke_access', { grantId })).toEqual({ revoked, grant })
    expect(await call('tavra_list_access')).toEqual({ grants: [] })
    expect(await call('tavra_list_access', { includeInactive: true })).toMatchObject({
      grants: [{ id: grantId, status: 'revoked', effectiveMode: 'never' }],
    })
  })

  it('can’t give up what another agent has', async () => {
    const { id: grantId } = giveGrant({ agentId: 'other' })
    expect(await (await connect())('tavra_revoke_access', { grantId })).toMatch(/^ACCESS_DENIED: /)
    // Looks into the store, since a refusal in words alone wouldn't prove that the grant was left
    // as it was.
    expect(server.store.getAgentGrant(server.accountId, grantId)?.status).toBe('active')
  })

  it('hands a part of its access on, but no more than it has', async () => {
    const call = await connect()
    const { agentUid: childAgentUid } = aCredential('helper').record
    const { id: parentGrantId } = giveGrant()
    const asked = { parentGrantId, expectedRevision: 1, childAgentUid, runId: 'run-1' }
    // The parent has 5 uses, so asking for 6 needs the owner. This is an ordinary answer with a
    // status, not an error.
    expect(await call('tavra.delegate', { ...asked, maxUses: 6 })).toEqual({ status: 'consent_required' })
    // A second credential under the same name has the agentUid of the connection's own install, so
    // this would delegate to itself.
    const { agentUid: itself } = aCredential().record
    expect(await call('tavra.delegate', { ...asked, childAgentUid: itself })).toMatch(/^TAVRA_MCP_ERROR: /)
    // Without maxUses the child gets a single use, not the parent's 5, and the owner has to
    // approve it.
    expect(await call('tavra.delegate', asked)).toEqual({
      status: 'delegated',
      grant: expect.objectContaining({ maxUses: 1, approvalMode: 'per_use' }),
      receiptId: expect.any(String),
      parentGrantId,
      taskRunId: 'run-1',
      depth: 1,
    })
  })

  it('waits for the owner before a use, and learns why it can’t have one', async () => {
    const call = await connect()
    const { id: grantId } = giveGrant({ allowedHosts: ['example.com'] })
    // The handle is taken out because it is new for each use. The rest can then be compared with
    // the later answer.
    const { operationHandle, ...waiting } = await call('tavra_use_credential', { grantId, site: 'example.com' })
    expect(waiting).toMatchObject({ status: 'awaiting_approval', approval: { grantId, status: 'pending' } })
    // The handle alone asks about the same use again. It starts no second one, and the answer
    // stays the same until the owner decides.
    expect(await call('tavra_use_credential', { operationHandle })).toEqual({ operationHandle, ...waiting })
    // A host outside the grant is refused at once, with no approval for the owner to answer.
    expect(await call('tavra_use_credential', { grantId, site: 'other.example' })).toMatch(/^HOST_NOT_ALLOWED: /)
  })
})

describe('the recent activity', () => {
  it('tells of uses, and leaves out what has no place in the answer', async () => {
    const call = await connect()
    const { credential } = aCredential()
    const grant = giveGrant()
    // Goes through the agent API with a credential of the same install, and the connection still
    // sees the use as its own.
    const { handle } = await sendAs(credential, 'POST', '/api/agent/v1/use', aUseOf(grant))
    // The code "timeout" must not reach the agent, which gets the fixed words of safeReceipt
    // instead.
    const failed = { version: 1, status: 'failed', errorCode: 'timeout' }
    const { receipt } = await sendAs(credential, 'POST', `/api/agent/v1/use/${handle}/result`, failed)

    // Redaction takes such an id out of the log, and what is left is no id.
    const secretRun = aUseOf({ ...grant, revision: 2 }, { runId: 'ota_abcdefgh_12345678' })
    await sendAs(credential, 'POST', '/api/agent/v1/use', secretRun)
    // Only the binding of the child grant would hide the receipt of a delegation.
    const { agentUid: childAgentUid } = aCredential('helper').record
    // Each use that starts raises the grant's revision by one: 1 when given, 2 after the first use
    // and 3 after the second. The result of a use doesn't raise it.
    const asked = { version: 1, parentGrantId: grant.id, expectedRevision: 3, childAgentUid, runId: 'run-1' }
    await sendAs(credential, 'POST', '/api/agent/v1/delegate', asked)
    // With the binding gone, the receipt gets as far as safeReceipt, which has to return null for
    // it.
    server.store.db.exec(`DELETE FROM v1_agent_grant_bindings WHERE agent_uid = '${childAgentUid}'`)

    const about = { grantId: grant.id, agentId: CLAUDE, runId: 'run-1', operation: 'USE', targetId: 'login-1' }
    const { auditEvents, executionReceipts } = await call('tavra_recent_activity')
    // The newest comes first. The event of the start has no receipt, as that is made with the
    // result.
    expect(auditEvents).toMatchObject([
      { ...about, eventType: 'execution.failed', receiptId: receipt.id },
      { ...about, eventType: 'execution.started', receiptId: null },
    ])
    expect(executionReceipts).toEqual([
      {
        ...about,
        id: receipt.id,
        grantRevision: 2,
        traceId: 'run-1',
        targetType: 'item',
        purpose: grant.purpose,
        status: 'failed',
        authorityRevision: null,
        approvalId: null,
        useOrdinal: 1,
        runtimeAdapterId: null,
        plaintextDisclosed: false,
        error: 'credential operation failed',
        createdAt: receipt.createdAt,
      },
    ])
    const use = 'agentId runId traceId operation targetType targetId purpose'
    const approval = 'authorityRevision approvalId useOrdinal'
    // toMatchObject passes over extra fields, so the names are compared too. A field added to what
    // agents see fails here until it is listed on purpose.
    expect([executionReceipts[0], auditEvents[0]].map((record) => Object.keys(record).join(' '))).toEqual([
      `id grantId grantRevision ${use} status ${approval} runtimeAdapterId plaintextDisclosed error createdAt`,
      `id grantId ${use} eventType status ${approval} receiptId createdAt`,
    ])
    // The limit counts records before the ones without words are left out. The newest is such a
    // record, so a limit of 1 leaves nothing, although older ones could be shown.
    expect(await call('tavra_recent_activity', { limit: 1 })).toEqual({ auditEvents: [], executionReceipts: [] })
  })

  it('is that of the connection alone, also where another one belongs to the same install', async () => {
    const [call, other] = [await connect(), await connect()]
    const wanted = { site: 'example.com', purpose: 'Read the invoices', operation: 'use' }
    const grantId = await approve((await call('tavra_request_access', wanted)).requestId)
    const grant = server.store.getAgentGrant(server.accountId, grantId)!
    // The use is made with a credential and not by either connection. It belongs to the first one
    // because the grant does.
    await sendAs(aCredential().credential, 'POST', '/api/agent/v1/use', aUseOf(grant))
    expect((await call('tavra_recent_activity')).auditEvents).toMatchObject([{ grantId }])
    expect(await other('tavra_recent_activity')).toEqual({ auditEvents: [], executionReceipts: [] })
  })

  it('shows no gaps by which a connection could count what others do', async () => {
    const [call, other] = [await connect(), await connect()]
    async function grantFor(connection: typeof call) {
      const wanted = { site: 'example.com', purpose: 'Read the invoices', operation: 'use' }
      const { requestId } = await connection('tavra_request_access', wanted)
      return server.store.getAgentGrant(server.accountId, await approve(requestId))!
    }
    async function use(grant: AccessGrant) {
      // Takes the agent from the grant, so the same steps work for the helper and for both
      // connections.
      const { credential } = aCredential(grant.agentId)
      const { handle } = await sendAs(credential, 'POST', '/api/agent/v1/use', aUseOf(grant))
      await sendAs(credential, 'POST', `/api/agent/v1/use/${handle}/result`, { version: 1, status: 'succeeded' })
    }
    await use(await grantFor(call))
    const before = await call('tavra_recent_activity', { limit: 1 })
    expect(before).toMatchObject({ auditEvents: [{ status: 'succeeded' }], executionReceipts: [{ useOrdinal: 1 }] })
    // Adds newer records of two kinds, another agent's and those of another connection of the same
    // install.
    for (const grant of [giveGrant({ agentId: 'helper' }), await grantFor(other)]) await use(grant)
    // Others' records have to be left out before the limit is applied. Otherwise the newest one
    // would use up the limit of 1, and an empty answer would give away that somebody else was
    // active.
    expect(await call('tavra_recent_activity', { limit: 1 })).toEqual(before)
  })
})

it('a connection learns how a route of its own account stands, and nothing of any other', async () => {
  // The owner has stopped all agents once, before this one came.
  server.store.db.exec('UPDATE accounts SET agent_stop_epoch = 1')
  const call = await connect()
  // The server's clock moves only when a test moves it, so a route that ends a millisecond later
  // stays active through all the calls.
  const now = server.clock.now()
  const own = { accountId: server.accountId, expiresAt: now + 1, relayHost: 'relay.example', stopEpochAtCreate: 1 }
  const status = async (route: Partial<CloudRoute>) => {
    // Each case starts again from the sound route, so no change carries over into the next.
    routes['a'.repeat(22)] = { ...own, ...route }
    return call('tavra_cloud_ticket_status', { routeId: 'a'.repeat(22) })
  }
  const expiresAt = new Date(now + 1).toISOString()
  const active = { status: 'active', expiresAt, relayHost: 'relay.example', stopAllAdvanced: false }
  expect(await status({})).toEqual(active)
  // The owner's count of stops is 1. A route made at 0 is older than the last stop, while one made
  // at 1 isn't.
  expect(await status({ stopEpochAtCreate: 0 })).toEqual({ ...active, stopAllAdvanced: true })
  // Without a count from its creation, a route isn't said to be older than a stop.
  expect(await status({ stopEpochAtCreate: null })).toEqual(active)
  expect(await status({ revokedAt: now })).toEqual({ ...active, status: 'revoked' })
  // A route has already expired in the very millisecond of its expiry.
  expect(await status({ expiresAt: now })).toMatchObject({ status: 'expired' })
  const unknown = { status: 'unknown', expiresAt: null, relayHost: null, stopAllAdvanced: null }
  expect(await status({ accountId: 'ben' })).toEqual(unknown)
  expect(await status({ expiresAt: Number.NaN })).toEqual(unknown)
  // 8.64e15 milliseconds is the last time that a Date can hold. One more makes it invalid, and
  // toISOString would throw if the route weren't answered as unknown first.
  expect(await status({ expiresAt: 8.64e15 + 1 })).toEqual(unknown)
})

it('a connection can ask about the routes that the owner makes once cloud tickets are on', async () => {
  await server.stop()
  // Needed only while the server starts. It is taken back right after, so that it doesn't reach
  // other tests.
  vi.stubEnv('TAVRA_CLOUD_TICKETS', '1')
  // Gets no lookup from the test, so the tool reads the routes that the owner makes through the
  // API.
  server = await startHostedServer()
  vi.unstubAllEnvs()
  const call = await connect()
  const asked = { version: 1, expiresAt: new Date(server.clock.now() + 60_000).toISOString() }
  const { routeId, expiresAt } = await sendAs(server.sessionToken, 'POST', '/api/agent/v1/relay-routes', asked)
  const active = { status: 'active', expiresAt, relayHost: null, stopAllAdvanced: false }
  expect(await call('tavra_cloud_ticket_status', { routeId })).toEqual(active)
  await sendAs(server.sessionToken, 'DELETE', `/api/agent/v1/relay-routes/${routeId}`)
  // A route that the owner deletes is "unknown" to the agent, not "revoked".
  expect(await call('tavra_cloud_ticket_status', { routeId })).toMatchObject({ status: 'unknown' })
})
