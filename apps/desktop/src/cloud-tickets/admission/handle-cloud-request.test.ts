/*
 * Sends real HTTP requests to a cloud admission with a provider that only notes what reaches it,
 * and checks the answer, the money counted for the ticket and the row in the record of calls. The
 * cases go from requests that are refused outright, through calls that can't be priced or
 * afforded, to a pause, a lock or a stop that comes before or during a call. Rows and notices may
 * come after the answer, so the tests wait for them.
 */
import { request as httpRequest } from 'node:http'
import { expect, it, vi } from 'vitest'
import { createGatewayAuditLedger } from '../../gateway/audit/audit-ledger.ts'
import { rowsInMemory } from '../../gateway/test/a-gateway.ts'
import { aCloudAdmission, TO_ANTHROPIC, TO_OPENAI } from './test/a-cloud-admission.ts'

const { path, body } = TO_OPENAI

// In the order in which a request is judged. The last column says whether the record of calls tells of it.
it.each<[string, number, string, RequestInit, { path?: string; body?: unknown }, boolean]>([
  ['another method', 405, 'method_not_allowed', { method: 'PUT' }, {}, false],
  ['no bearer', 401, 'ticket_unauthorized', { headers: { authorization: 'Basic abc' } }, { path: '/' }, false],
  ['a query', 400, 'unsupported_route', {}, { path: `${path}?a=1` }, false],
  ['a route of another provider', 403, 'route_not_allowed', {}, { path: TO_ANTHROPIC.path }, true],
  ['a route that the ticket leaves out', 403, 'route_not_allowed', {}, { path: '/openai/embeddings' }, true],
  ['another type', 415, 'json_required', { headers: { 'content-type': 'text/plain' } }, { body: '' }, true],
  ['a byte too much', 413, 'request_too_large', {}, { body: ' '.repeat(2 ** 20 + 1) }, true],
  ['a body that is just not too long', 400, 'invalid_json', {}, { body: ' '.repeat(2 ** 20) }, true],
  ['a model twice', 400, 'invalid_json', {}, { body: '{"model":"gpt-5","model":"gpt-5","max_tokens":5}' }, true],
  ['another model', 403, 'model_not_allowed', {}, { body: { ...body, model: 'gpt-5.5', tools: 1 } }, true],
])('refuses a request with %s, at no cost', async (_what, status, code, request, changes, isRecorded) => {
  // Some rows are wrong in two ways, which pins the order: the one without a bearer also has no
  // route, the one of another type has an empty body, and the one with another model has tools
  // that make no sense. The two long bodies lie on either side of the limit: 1,048,576 bytes are
  // read and fail as JSON, one more is refused for its size.
  const { gateway, provider, issue } = await aCloudAdmission()
  const ticket = await issue()
  const answer = await ticket.send({ path, body, ...changes }, request)
  expect([answer.status, await answer.json()]).toEqual([status, { error: code }])
  const { headers } = answer
  expect([headers.get('cache-control'), headers.get('x-should-retry')]).toEqual([
    'no-store',
    status === 401 ? 'false' : null,
  ])
  expect(provider.requests).toEqual([])
  expect(ticket.view().spentTotalNanos).toBe(0)
  // The model stays null even where the agent named one that the ticket doesn't allow.
  const row = { app: 'cloud', ticketId: ticket.id, provider: expect.any(String), status, model: null, cost: null }
  const rows = isRecorded ? [expect.objectContaining(row)] : []
  await expect.poll(() => gateway.activity()).toEqual(rows)
})

it.each<[string, object, number, object]>([
  [
    'without a price',
    { tools: [{ type: 'web_search' }] },
    400,
    {
      error: 'spend_unpriced',
      message: "Tavra can't price this request, so it was stopped to keep the limits safe.",
    },
  ],
  [
    'without an end',
    { max_tokens: null },
    400,
    {
      error: 'spend_needs_output_limit',
      message: "The request didn't say how long a reply it wants, so Tavra can't cap its cost.",
    },
  ],
  [
    'above the daily limit',
    { max_tokens: 600_000 },
    429,
    { error: 'spend_cap_reached', message: 'This ticket reached its daily limit.' },
  ],
])('stops a call %s, and says why', async (_what, changes, status, refusal) => {
  const { gateway, provider, issue } = await aCloudAdmission()
  const ticket = await issue()
  const answer = await ticket.send({ path, body: { ...body, ...changes } })
  expect([answer.status, await answer.json()]).toEqual([status, refusal])
  // No other call of this ticket is under way, so waiting would free no money and the agent is
  // told not to retry. The refusals with 400 carry no such header.
  expect(answer.headers.get('x-should-retry')).toBe(status === 429 ? 'false' : null)
  expect([provider.requests, ticket.view().spentTotalNanos]).toEqual([[], 0])
  const { error: reason } = refusal as { error: string }
  await expect.poll(() => gateway.activity()).toMatchObject([{ status, reason, cost: null }])
})

it('refuses everybody once the record of calls has stopped', async () => {
  const transact = vi.fn(rowsInMemory())
  const { gateway, issue } = await aCloudAdmission({ auditLedger: createGatewayAuditLedger({ transact }) })
  const ticket = await issue()
  // Only the next write fails, which is the row of the call below. That call still gets its
  // answer; the one after it is refused.
  transact.mockRejectedValueOnce(new Error('ENOSPC'))
  expect((await ticket.send({ path, body })).status).toBe(200)
  // The second call must not be sent before the ledger has noticed the failure, or it might still
  // be served.
  await expect.poll(() => gateway.auditStatus().state).toBe('faulted')
  expect(await (await ticket.send({ path, body })).json()).toEqual({ error: 'audit_storage_unavailable' })
})

it('keeps agents out while access is off or the vault is locked, and lets them in again', async () => {
  const { admission, gateway, vault, issue } = await aCloudAdmission()
  const ticket = await issue()
  // An answer that was served has no `error`, so `undefined` means that the agent was let in.
  const refusal = async () => (await (await ticket.send({ path, body })).json()).error
  gateway.setPaused(true)
  expect(await refusal()).toBe('access_off')
  gateway.setPaused(false)
  expect(await refusal()).toBe(undefined)
  vault.lock()
  expect(await refusal()).toBe('vault_locked')
  // Resuming while the vault is locked has no lasting effect: after the unlock below the agent is
  // still refused, until `resume` is called again.
  admission.resume()
  vault.unlock('ada')
  expect(await refusal()).toBe('vault_locked')
  admission.resume()
  expect(await refusal()).toBe(undefined)
})

it('refuses an agent whose owner has stopped all agents, and has all tickets end once it knows', async () => {
  const { gateway, provider, stops, onEpochMoved, issue } = await aCloudAdmission()
  const ticket = await issue()
  // The count is now ahead of the one that the ticket was issued with.
  stops.count++
  const refused = Promise.withResolvers<void>()
  onEpochMoved.mockImplementation(() => refused.resolve())
  const answer = await ticket.send({ path, body })
  expect([answer.status, await answer.json()]).toEqual([423, { error: 'stopped' }])
  // The notice may come later than the answer, so the test waits for it, and would time out if it
  // never came.
  await refused.promise
  // This stop is found before the call is let in, so unlike one that is found while the key is
  // fetched, it leaves no row.
  expect([provider.requests, gateway.activity()]).toEqual([[], []])
})

it.each<[string, () => Promise<number>, object, boolean]>([
  ['has stopped all agents', async () => 4, { status: 423, code: 'stopped' }, true],
  [
    'can no longer be asked whether to stop',
    () => Promise.reject(new Error('offline')),
    { status: 503, code: 'stop_epoch_unavailable' },
    false,
  ],
])('sends nothing when the owner %s while the key is fetched', async (_what, read, refusal, ends) => {
  const { gateway, provider, fresh, onEpochMoved, issue } = await aCloudAdmission()
  const ticket = await issue()
  // A request asks for the count twice. The first answer, 3, lets it in; the second comes once the
  // key is lent, just before sending, and is 4 or a failure.
  fresh.mockResolvedValueOnce(3).mockImplementationOnce(read)
  const answer = await ticket.send({ path, body })
  expect({ status: answer.status, code: (await answer.json()).error }).toEqual(refusal)
  const { status } = answer
  // The reason is the same in both cases, since `send` sets it for whatever `assertNotStopped`
  // throws. Only the status tells them apart.
  await expect.poll(() => gateway.activity()).toMatchObject([{ status, reason: 'stop_epoch_moved', cost: null }])
  // The call was never sent, so it is settled at 0 and all that was held for it goes back to the
  // ticket.
  expect([provider.requests, ticket.view().spentTotalNanos]).toEqual([[], 0])
  // Before this answer comes, whoever is to hear of the one above has heard.
  expect((await ticket.send({ path, body })).status).toBe(200)
  // A count that can't be read isn't a stop, so nobody is told to end the tickets. The call above
  // is served even after a real move because `onEpochMoved` is a mock here and ends nothing.
  expect(onEpochMoved).toHaveBeenCalledTimes(ends ? 1 : 0)
})

it('waits three seconds to hear whether all agents are stopped', async () => {
  const { fresh, onEpochMoved, issue } = await aCloudAdmission()
  const ticket = await issue()
  // This promise never settles, so only the admission's own time limit can end the wait.
  fresh.mockImplementationOnce(() => new Promise(() => {}))
  const answer = await ticket.send({ path, body })
  expect([answer.status, await answer.json()]).toEqual([503, { error: 'stop_epoch_unavailable' }])
  // Silence refuses this one call, but leaves the ticket as it was.
  expect([onEpochMoved.mock.calls.length, ticket.view().revoked]).toEqual([0, false])
})

it('lets an agent that sends its request slowly hold up no other', async () => {
  const { port, arrived, issue } = await aCloudAdmission()
  const [slow, other] = [await issue(), await issue()]
  // The length promises 9999 bytes and only one is ever written, so the body of each slow request
  // stays unfinished.
  const headers = { 'content-type': 'application/json', authorization: `Bearer ${slow.bearer}`, 'content-length': 9999 }
  const requests = Array.from({ length: 20 }, () => {
    // Destroying a request at the end can raise an error on it, which would fail the run if nobody
    // listened.
    const request = httpRequest({ port, path, method: 'POST', headers }).on('error', () => {})
    request.write('{')
    return request
  })
  // All 20 have to be there before the other agent asks, or its call might simply be first.
  await expect.poll(() => arrived).toHaveLength(20)
  expect((await other.send({ path, body })).status).toBe(200)
  for (const request of requests) request.destroy()
})
