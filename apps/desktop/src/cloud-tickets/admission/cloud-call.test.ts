/*
 * Sends calls on issued tickets through the gateway to a provider that the tests control, and
 * compares three things: what the agent gets, what the provider has received, and what the ticket
 * is charged. Money is held before a call goes out. Afterwards the real cost takes its place, or
 * the most it can have been if nobody knows, or nothing if the call was never sent. The rest
 * covers calls cut off by the owner or the agent, and the limits on calls at once and on spending.
 */
import type { ServerResponse } from 'node:http'
import { expect, it, vi } from 'vitest'
import { createAsyncGatewayBudgetLedger } from '../../gateway/budget/budget-ledger.ts'
import { aSlowDisk, rowsInMemory } from '../../gateway/test/a-gateway.ts'
import { KEY } from '../../gateway/test/a-lending-vault.ts'
import { offline } from '../../gateway/test/a-provider.ts'
import { ANSWER, answerAsProvider } from '../../gateway/test/provider-answers.ts'
import { ItemUnavailableError } from '../../lending/lending-vault.ts'
import { aCloudAdmission, TO_ANTHROPIC, TO_OPENAI } from './test/a-cloud-admission.ts'

/** The most that a call to OpenAI can cost at the listed price, and in the dearest tier that an account can have by default. */
const HELD = (JSON.stringify(TO_OPENAI.body).length + 16_000) * 1250 + 1000 * 10_000
/**
 * Without the body's length, HELD is 16,000 × 1250 + 1000 × 10,000 = 30,000,000 nanos, or 3 cents.
 * The small limits in the last two tests depend on one call being a little over that.
 */
const DEAREST = 2.5 * HELD

it('sends a call to its provider with the key, and nothing of the agent but the body', async () => {
  const { callsReceived, issue } = await aCloudAdmission()
  const ticket = await issue('anthropic')
  const answer = await ticket.send(TO_ANTHROPIC, { headers: { 'x-api-key': 'mine', cookie: 'mine' } })
  expect((await answer.json()).content[0].text).toBe(ANSWER.text)
  const { headers, body } = callsReceived()[0]!
  expect(headers).toMatchObject({ 'x-api-key': KEY, 'anthropic-version': '2023-06-01', accept: 'application/json' })
  // Names and values are searched together, so nothing of the agent's own headers can have come
  // through under another name.
  expect(JSON.stringify(headers)).not.toMatch(/mine|cookie|authorization/)
  // The body arrives exactly as it was sent. Only calls to OpenRouter are written anew.
  expect(body).toBe(JSON.stringify(TO_ANTHROPIC.body))
})

// The chat comes to 1,000,000 + 25,000 + 340,000 = 1,365,000 nanos, the message to 4,000,000 +
// 100,000 + 850,000 = 4,950,000. Streaming changes nothing about the cost.
it.each<[string, 'openai' | 'anthropic', { path: string; body: object }, number]>([
  ['a chat', 'openai', TO_OPENAI, 800 * 1250 + 200 * 125 + 34 * 10_000],
  ['a message', 'anthropic', TO_ANTHROPIC, 800 * 5000 + 200 * 500 + 34 * 25_000],
  [
    'a streamed message',
    'anthropic',
    { ...TO_ANTHROPIC, body: { ...TO_ANTHROPIC.body, stream: true } },
    800 * 5000 + 200 * 500 + 34 * 25_000,
  ],
])('charges a ticket with what %s has cost', async (_what, provider, question, cost) => {
  const { gateway, issue } = await aCloudAdmission()
  const ticket = await issue(provider)
  await (await ticket.send(question)).text()
  const row = { status: 200, reason: 'spend_settled', cost, model: null, tokens: expect.any(Number) }
  await expect.poll(() => gateway.activity()).toMatchObject([row])
  // What is held counts as spent too, so this also shows that the larger sum held for the call is
  // gone.
  expect(ticket.view()).toMatchObject({ spentTodayNanos: cost, spentTotalNanos: cost })
})

it('charges also what a call has cost beyond what was held for it', async () => {
  const { gateway, answers, issue } = await aCloudAdmission()
  const ticket = await issue()
  const tokens = { input: 200_000, cached: 0, output: 34 }
  answers.toCalls = (request, response) => answerAsProvider(request, response, { tokens })
  await (await ticket.send(TO_OPENAI)).text()
  // That is 250,340,000 nanos, about eight times what was held. The charge isn't cut down to the
  // sum held.
  const cost = 200_000 * 1250 + 34 * 10_000
  await expect.poll(() => gateway.activity()).toMatchObject([{ reason: 'spend_settled', cost }])
  expect(ticket.view()).toMatchObject({ spentTodayNanos: cost, spentTotalNanos: cost })
})

// An error status or a redirect counts at the listed price. A successful status with an unusable
// body, or no answer at all, counts at the dearest tier. The bodies contain the key, and the agent
// must get nothing but the error code.
it.each<[string, (response: ServerResponse) => unknown, string, number]>([
  ['fails', (to) => to.writeHead(500).end(KEY), 'provider_refused', HELD],
  ['redirects', (to) => to.writeHead(302, { location: 'https://example.org' }).end(KEY), 'provider_refused', HELD],
  [
    'sends a page',
    (to) => to.writeHead(200, { 'content-type': 'text/html' }).end(KEY),
    'unsupported_response',
    DEAREST,
  ],
  ['hangs up', (to) => to.destroy(), 'provider_unavailable', DEAREST],
])('counts the most that a call can have cost when the provider %s', async (_what, misbehave, code, most) => {
  const status = 502
  const { gateway, answers, issue } = await aCloudAdmission()
  const ticket = await issue()
  answers.toCalls = (_request, response) => misbehave(response)
  const answer = await ticket.send(TO_OPENAI)
  expect([answer.status, await answer.json()]).toEqual([status, { error: code }])
  await expect.poll(() => gateway.activity()).toMatchObject([{ status, reason: 'spend_unsettled', cost: null }])
  expect(ticket.view().spentTotalNanos).toBe(most)
})

it('takes any number of calls whose cost nobody knows, as long as there is money for them', async () => {
  // Twice as many calls get through as maxOperations says, so a call whose cost stays unknown
  // can't go on taking up one of those places.
  const budgetLedger = createAsyncGatewayBudgetLedger({ transact: rowsInMemory(), maxOperations: 2 })
  const { answers, issue } = await aCloudAdmission({ budgetLedger })
  answers.toCalls = (_request, response) => response.writeHead(500).end()
  const ticket = await issue()
  for (let calls = 1; calls <= 4; calls++) {
    expect((await ticket.send(TO_OPENAI)).status).toBe(502)
    await expect.poll(() => ticket.view().spentTotalNanos).toBe(calls * HELD)
  }
})

it('tells no answer as whole that breaks off, and counts the most that it can have cost', async () => {
  const { answers, issue } = await aCloudAdmission()
  const ticket = await issue()
  const begun = Promise.withResolvers<void>()
  answers.toCalls = async (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {}\n\n')
    // The provider hangs up only once the agent has seen the status 200. Earlier, the gateway
    // could still have answered with an error.
    await begun.promise
    response.destroy()
  }
  const answer = await ticket.send(TO_OPENAI)
  expect(answer.status).toBe(200)
  begun.resolve()
  // The agent's connection has to break as well. A proper end would make the part look like the
  // whole answer.
  await expect(answer.text()).rejects.toThrow()
  expect(ticket.view().spentTotalNanos).toBe(DEAREST)
})

it('holds nothing for a call that could not even be sent', async () => {
  const { issue } = await aCloudAdmission({ upstream: offline })
  const ticket = await issue()
  // Unlike a provider that hangs up, one that was never reached can't have charged anything, so
  // all that was held is given back.
  expect((await ticket.send(TO_OPENAI)).status).toBe(503)
  await expect.poll(() => ticket.view().spentTotalNanos).toBe(0)
})

it('takes a call as done when the agent leaves with the last event', async () => {
  const { gateway, answers, issue } = await aCloudAdmission()
  const ticket = await issue('anthropic')
  answers.toCalls = (request, response) => {
    // The end never comes.
    response.end = () => response
    return answerAsProvider(request, response)
  }
  const { body } = await ticket.send({ ...TO_ANTHROPIC, body: { ...TO_ANTHROPIC.body, stream: true } })
  // Leaving the loop cancels the body, which closes the agent's side while the provider's is still
  // open.
  for await (const chunk of body!) if (Buffer.from(chunk).includes('message_stop')) break
  await expect.poll(() => gateway.activity()).toMatchObject([{ status: 200, reason: 'spend_settled' }])
})

type Setup = Awaited<ReturnType<typeof aCloudAdmission>>

// In the first row the vault does lend the key, and the gateway refuses it for its endpoint. In
// the other two the vault itself fails, and the kind of error decides between 410 and 503.
it.each<[string, (lend: (key: object) => unknown) => unknown, number, string]>([
  [
    'was saved for another host',
    (lend) => lend({ kind: 'api_secret', endpoint: 'https://example.org', service: '', secret: KEY }),
    403,
    'item_destination_mismatch',
  ],
  ['is gone', () => Promise.reject(new ItemUnavailableError()), 410, 'key_unavailable'],
  ['can’t be read', () => Promise.reject(new Error('unavailable')), 503, 'vault_unavailable'],
])('sends nothing and takes nothing when the key %s', async (_what, withKey, status, code) => {
  const { vault, callsReceived, issue } = await aCloudAdmission()
  const ticket = await issue()
  vault.withApiSecret = (async (_use: unknown, lend: (key: object) => unknown) => withKey(lend)) as never
  const answer = await ticket.send(TO_OPENAI)
  expect([answer.status, await answer.json()]).toEqual([status, { error: code }])
  expect([callsReceived(), ticket.view().spentTotalNanos]).toEqual([[], 0])
})

// In the last row the ticket is usable again after the unlock, but the call belongs to the session
// in which it came and may not go on in the new one.
it.each<[string, (setup: Setup, id: string) => unknown]>([
  ['revokes the ticket', ({ admission }, id) => admission.revoke(id)],
  ['switches access off', ({ gateway }) => gateway.setPaused(true)],
  ['locks the vault and unlocks it', ({ admission, vault }) => [vault.lock(), vault.unlock('ada'), admission.resume()]],
])('sends nothing when the owner %s in the last moment', async (_what, happen) => {
  const setup = await aCloudAdmission()
  const ticket = await setup.issue()
  // A call reads the stop epoch twice, and the owner acts during the second read. Both reads give
  // the same number, so it isn't a moved epoch that stops the call.
  setup.fresh.mockResolvedValueOnce(3).mockImplementationOnce(async () => {
    happen(setup, ticket.id)
    return 3
  })
  const answer = await ticket.send(TO_OPENAI)
  expect([answer.status, await answer.json()]).toEqual([423, { error: 'gateway_interrupted' }])
  expect([setup.callsReceived(), ticket.view().spentTotalNanos]).toEqual([[], 0])
})

it('sends nothing for an agent that has left, and takes nothing for it', async () => {
  const { gateway, callsReceived, fresh, arrived, issue } = await aCloudAdmission()
  const ticket = await issue()
  const leaving = new AbortController()
  fresh.mockResolvedValueOnce(3).mockImplementationOnce(async () => {
    leaving.abort()
    // Waits until the gateway's side of the connection is closed too. Otherwise the call could go
    // on before anyone there knows that the agent has left.
    await expect.poll(() => arrived[0]!.destroyed).toBe(true)
    return 3
  })
  await expect(ticket.send(TO_OPENAI, { signal: leaving.signal })).rejects.toThrow()
  // The agent is gone and gets no answer, so the outcome shows only in the activity.
  await expect.poll(() => gateway.activity()).toMatchObject([{ status: 423, cost: null }])
  expect([callsReceived(), ticket.view().spentTotalNanos]).toEqual([[], 0])
})

it('hands back what was held when the owner ends the ticket before the key is fetched', async () => {
  const disk = aSlowDisk()
  const budgetLedger = createAsyncGatewayBudgetLedger(disk)
  const { admission, callsReceived, issue } = await aCloudAdmission({ budgetLedger })
  const ticket = await issue()
  // Only now, since issuing the ticket has to write to the disk as well.
  const goOn = disk.holdUp()
  const call = ticket.send(TO_OPENAI)
  // The write that holds the money is under way. Revoking can't stop it, so the sum has to be
  // given back once it is done.
  await expect.poll(() => budgetLedger.pending).toBe(1)
  admission.revoke(ticket.id)
  goOn()
  expect(await (await call).json()).toEqual({ error: 'gateway_interrupted' })
  expect([callsReceived(), ticket.view().spentTotalNanos]).toEqual([[], 0])
})

// A lock cuts the calls but doesn't end the ticket, so the next call gets 423 and not 401.
it.each<[string, (setup: Setup, id: string) => unknown, number]>([
  ['the owner revokes the ticket', ({ admission }, id) => admission.revoke(id), 401],
  ['all tickets end', ({ admission }) => admission.endAll('stop_all'), 401],
  ['the vault is locked', ({ admission, vault }) => [vault.lock(), admission.abortAll()], 423],
  ['the gateway closes', ({ gateway }) => gateway.close(), 401],
])('ends a running call at once when %s', async (_what, end, statusAfter) => {
  const setup = await aCloudAdmission()
  const ticket = await setup.issue()
  const left = vi.fn()
  setup.answers.toCalls = (_request, response) => {
    response.once('close', left).writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {}\n\n')
    return new Promise(() => {})
  }
  const answer = await ticket.send(TO_OPENAI)
  await end(setup, ticket.id)
  await expect(answer.text()).rejects.toThrow()
  // The connection to the provider has to close too, not just the one to the agent.
  await expect.poll(() => left).toHaveBeenCalled()
  expect((await ticket.send(TO_OPENAI)).status).toBe(statusAfter)
})

it('lets four calls of a ticket run at once, and keeps no other ticket waiting', async () => {
  const { admission, answers, callsReceived, issue } = await aCloudAdmission({ placeWaitMs: 50 })
  const [busy, other] = [await issue(), await issue()]
  const rest = Promise.withResolvers<void>()
  answers.toCalls = async (request, response) => {
    // Only the first four calls wait. The other ticket's call is the fifth to arrive, and it is
    // answered at once.
    if (callsReceived().length <= 4) await rest.promise
    await answerAsProvider(request, response)
  }
  const running = Array.from({ length: 4 }, () => busy.send(TO_OPENAI))
  await expect.poll(() => [admission.inFlight(), callsReceived().length]).toEqual([4, 4])
  // The fifth call of the busy ticket waits 50 ms for a place and is then turned away, before it
  // reaches the provider.
  const [fifth, others] = await Promise.all([busy.send(TO_OPENAI), other.send(TO_OPENAI)])
  expect([fifth.status, fifth.headers.get('retry-after'), others.status]).toEqual([429, '10', 200])
  expect(await fifth.json()).toEqual({ error: 'gateway_busy' })
  rest.resolve()
  for (const call of running) expect((await call).status).toBe(200)
})

it('never lets a ticket spend more than its total, also with several calls at once', async () => {
  const { answers, issue } = await aCloudAdmission({
    budgetLedger: createAsyncGatewayBudgetLedger({ transact: rowsInMemory({ writeMs: 2 }) }),
  })
  // A call that ends first would make room for the last.
  const refused = Promise.withResolvers<void>()
  answers.toCalls = (...call) => refused.promise.then(() => answerAsProvider(...call))
  // Three calls can be held for at once, not four.
  const ticket = await issue('openai', { dailyCents: 10, lifetimeCents: 10 })
  async function send() {
    const answer = await ticket.send(TO_OPENAI)
    // The three others are answered only after this refusal. Any of the four may be the refused
    // one, which is why the statuses are sorted below.
    if (answer.status === 429) refused.resolve()
    return answer
  }
  const calls = await Promise.all(Array.from({ length: 4 }, send))
  expect(calls.map(({ status }) => status).toSorted()).toEqual([200, 200, 200, 429])
  expect(calls.find(({ status }) => status === 429)!.headers.get('retry-after')).toBe('10')
})

// Each call counts a little over 3 cents. A second one on the same day would pass the 4 cents of
// that day. After two days the total is over 6 of 7 cents, so on the third even the first call is
// too much.
it('counts each day by itself, but the total over all days', async () => {
  const clock = vi.fn(() => Date.parse('2027-03-01T23:59:00.000Z'))
  const { answers, issue } = await aCloudAdmission({ clock })
  answers.toCalls = (_request, response) => response.writeHead(500).end()
  const ticket = await issue('openai', { dailyCents: 4, lifetimeCents: 7 })
  const codes = async () => (await (await ticket.send(TO_OPENAI)).json()).error
  expect([await codes(), await codes()]).toEqual(['provider_refused', 'spend_cap_reached'])
  // Two minutes later, but another day in UTC. The daily limit goes by the date, not by the last
  // 24 hours.
  clock.mockReturnValue(Date.parse('2027-03-02T00:01:00.000Z'))
  expect([await codes(), await codes()]).toEqual(['provider_refused', 'spend_cap_reached'])
  clock.mockReturnValue(Date.parse('2027-03-03T00:01:00.000Z'))
  expect(await codes()).toBe('lifetime_limit_reached')
  expect(ticket.view()).toMatchObject({ spentTodayNanos: 0, spentTotalNanos: 2 * HELD })
})
