/*
 * Runs the owner's access-request routes through a started server, first with the hosted endpoint
 * and then without it. In the first part each test gets its own server, whose store already holds
 * one pending request, and calls the routes with the owner's session token. What a route changed
 * is then checked by a second call or by reading the store.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { startAgentServer } from '../../agents/test/agent-server.ts'
import { aGrant } from '../../agents/test/records.ts'
import { type HostedServer, startHostedServer } from '../test/hosted-server.ts'
import { AccessRequests } from './access-requests.ts'

const PATH = '/api/agent/v1/access-requests'

describe('with the hosted endpoint', () => {
  let server: HostedServer
  let requestId: string
  beforeEach(async () => {
    server = await startHostedServer()
    const { store, accountId, accounts, clock } = server
    const { agentCredentials: credentials } = accounts.service
    const asked = { agentId: 'bot', label: 'Remote', channel: 'mcp' }
    const agent = credentials.issue({ accountId, fresh: true }, asked).record
    const wanted = { site: 'example.com', purpose: 'Read the invoices' }
    // The routes find a request made by this separate object because AccessRequests keeps its
    // requests as rows in the store, not in memory.
    const requests = new AccessRequests({ store, credentials, now: clock.now })
    requestId = requests.create({ userId: accountId, ...agent }, wanted).requestId
  })
  afterEach(() => server.stop())

  async function send(method: string, path: string, body?: unknown) {
    const headers = { authorization: `Bearer ${server.sessionToken}` }
    const answer = await server.send(method, path, { as: null, headers, body })
    return { status: answer.status, body: answer.body }
  }

  it('the owner answers a request with a grant, from which the labels of the view are dropped', async () => {
    const record = { id: requestId, agentId: 'bot', site: 'https://example.com', status: 'pending' }
    expect(await send('GET', PATH)).toMatchObject({ status: 200, body: { version: 1, records: [record] } })

    const grant = aGrant({ ownerUserId: server.accountId })
    // The route drops these before the grant is checked and stored. `toMatchObject` would let them
    // pass in the answer, so it is the strict `toEqual` on the stored grant that proves them gone.
    const labels = {
      effectiveMode: 'ask',
      accessDecision: 'ask',
      accessReason: 'hosted',
      hasItemExceptions: false,
      itemExceptionsTruncated: false,
      categoryApprovalRequired: true,
    }
    expect(await send('POST', `${PATH}/${requestId}/approve`, { record: { ...grant, ...labels } })).toMatchObject({
      status: 200,
      body: { version: 1, request: { id: requestId, status: 'approved', grantId: grant.id }, grant: { record: grant } },
    })
    expect(server.store.getAgentGrant(server.accountId, grant.id)).toEqual(grant)
    expect(await send('GET', PATH)).toEqual({ status: 200, body: { version: 1, records: [] } })
    expect(await send('POST', `${PATH}/${requestId}/deny`)).toEqual({
      status: 409,
      body: { version: 1, error: 'request_approved', message: 'this request is approved' },
    })
  })

  // Both bodies fail before `approve` of AccessRequests is reached: null has no id to read, and
  // the default grant names another owner than this account. The request therefore still waits
  // afterwards.
  it.each([
    ['no grant', { record: null }, 'grant id must be an opaque id'],
    ['a grant of somebody else', { record: aGrant() }, 'grant identity mismatch'],
  ])('an approval with %s is refused', async (_what, body, message) => {
    const refusal = { error: 'invalid_request', message }
    expect(await send('POST', `${PATH}/${requestId}/approve`, body)).toEqual({ status: 400, body: refusal })
    expect(await send('GET', `${PATH}/${requestId}`)).toMatchObject({ body: { record: { status: 'pending' } } })
  })

  it('"Stop all agents" denies the requests that wait', async () => {
    // `denied` doesn't count access requests: it is 0 although one waits and gets denied, which is
    // why the request itself is read next.
    expect(await send('POST', '/api/agent/v1/stop-all')).toMatchObject({ status: 200, body: { denied: 0 } })
    expect(await send('GET', `${PATH}/${requestId}`)).toMatchObject({
      status: 200,
      body: { version: 1, record: { id: requestId, status: 'denied' } },
    })
  })
})

it('without the hosted endpoint the list is empty, and no request exists', async () => {
  const server = await startAgentServer()
  expect(await server.send(server.sessionToken, 'GET', PATH)).toEqual({
    status: 200,
    body: { version: 1, records: [] },
  })
  for (const [method, path] of [
    ['GET', `${PATH}/request-1`],
    ['POST', `${PATH}/request-1/approve`],
    ['POST', `${PATH}/request-1/deny`],
  ] as const) {
    // An empty body would not pass as an approval, yet the answer is 404 and not 400, since
    // `requestsOf` throws before the body is read.
    const answer = await server.send(server.sessionToken, method, path, method === 'POST' ? {} : undefined)
    expect(answer).toEqual({ status: 404, body: { error: 'not_found' } })
  }
  await server.stop()
})
