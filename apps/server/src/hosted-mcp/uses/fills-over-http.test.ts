/*
 * Runs the way of a login through a started server: an agent asks for access, the owner approves,
 * the browser fetches the fill and reports, and the agent reads the result. Both sides use the
 * same send function and differ only in their bearer token. The tests share one server and its
 * clock, so the second has to move the clock on before it counts requests. It then checks who may
 * fetch fills and how often.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { aGrant } from '../../agents/test/records.ts'
import { aConnectingClient } from '../test/connecting-client.ts'
import { type HostedServer, startHostedServer } from '../test/hosted-server.ts'

const PENDING = '/api/agent/v1/pending'
const AGENT = 'claude-orvane-tavra'

let server: HostedServer
beforeAll(async () => {
  server = await startHostedServer()
})
afterAll(() => server.stop())

async function send(bearer: string, method: string, path: string, body?: unknown) {
  const authorization = `Bearer ${bearer}`
  const accept = 'application/json, text/event-stream'
  const headers = { authorization, accept, 'content-type': 'application/json' }
  const answer = await server.send(method, path, { as: null, headers, body })
  return { status: answer.status, body: answer.body }
}

/** What the owner's web vault and their browser send. */
const asOwner = (method: string, path: string, body?: unknown) => send(server.sessionToken, method, path, body)
/**
 * The handle of the fill goes in the path, and the result is spread into a body of version 1.
 */
const report = (handle: string, result: object) =>
  asOwner('POST', `/api/agent/v1/use/${handle}/result`, { version: 1, ...result })

it('an agent uses a login that the owner’s browser fills in', async () => {
  const { access_token: token } = await (await aConnectingClient(server)).connect()
  const call = async (name: string, args: object) => {
    const message = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }
    return (await send(token, 'POST', '/mcp', message)).body.result.structuredContent
  }
  const asked = { site: 'example.com', purpose: 'Read the invoices', operation: 'use' }
  const { requestId } = await call('tavra_request_access', asked)
  // The test picks the id of the grant itself, so that it can look for it in the approval and in
  // the receipt.
  const record = aGrant({ id: randomUUID(), ownerUserId: server.accountId, agentId: AGENT })
  await asOwner('POST', `/api/agent/v1/access-requests/${requestId}/approve`, { record })

  const { operationHandle } = await call('tavra_use_credential', { requestId })
  const [approval] = (await asOwner('GET', '/api/agent/approvals?status=pending')).body.records
  // The approval has to name the install behind the connection, which the agent's name alone
  // doesn't tell.
  const [install] = server.accounts.service.agentCredentials.liveAgentUids(server.accountId, AGENT)
  expect(approval).toMatchObject({ grantId: record.id, agentUid: install })
  await asOwner('PUT', `/api/agent/approvals/${approval.id}`, { decision: 'approve' })
  // The status is the same as before the owner's answer. What has changed is the approval's id,
  // which is now the operation handle and so shows that the browser is awaited.
  const forBrowser = { status: 'awaiting_approval', approval: { id: operationHandle } }
  expect(await call('tavra_use_credential', { operationHandle })).toMatchObject(forBrowser)

  const { body } = await asOwner('GET', PENDING)
  const fill = { targetId: 'login-1', authorisedHost: 'example.com', handle: expect.any(String) }
  expect(body).toEqual({ version: 1, records: [expect.objectContaining(fill)] })
  const [{ handle }] = body.records
  const wrong = { status: 400, body: { error: 'invalid_request', message: 'status is invalid' } }
  // The body is checked before the use is closed, so a wrong status costs nothing and the next
  // report with this handle succeeds.
  expect(await report(handle, { status: 'done' })).toEqual(wrong)
  const receipt = expect.objectContaining({ grantId: record.id, status: 'succeeded', signed: true })
  expect(await report(handle, { status: 'succeeded' })).toEqual({ status: 201, body: { version: 1, receipt } })
  const unknown = { status: 404, body: { version: 1, error: 'not_found', message: 'not_found' } }
  // The same wrong body now gives 404 instead of 400, because the handle is looked up before the
  // body is checked and the fill is gone.
  expect(await report(handle, { status: 'done' })).toEqual(unknown)
  expect(await call('tavra_use_credential', { operationHandle })).toMatchObject({ status: 'succeeded' })
})

it('only people fetch fills, and no more than twelve times a minute', async () => {
  // The first test has already fetched fills once, and that must not count towards the twelve
  // below.
  server.clock.advance(60_000)
  const session = { accountId: server.accountId, fresh: true }
  const asked = { agentId: AGENT, label: 'Laptop', channel: 'cli' }
  const { credential } = server.accounts.service.agentCredentials.issue(session, asked)
  // An agent's credential is turned away by the kind of its principal. The refused request takes
  // nothing from the owner's allowance, as twelve more still pass.
  expect(await send(credential, 'GET', PENDING)).toMatchObject({ status: 403, body: { error: 'forbidden_principal' } })

  for (let count = 1; count <= 12; count++) expect((await asOwner('GET', PENDING)).status).toBe(200)
  const tooOften = { error: 'slow_down', error_description: 'Too many pending-fill requests' }
  // This is the thirteenth request within the same minute of the server's clock.
  expect(await asOwner('GET', PENDING)).toEqual({ status: 429, body: tooOften })
})
