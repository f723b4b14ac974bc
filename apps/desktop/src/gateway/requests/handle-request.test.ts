import { once } from 'node:events'
import { Agent, request as httpRequest, type ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import type { Transact } from '@orvane-tavra/durable-rows'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createGatewayAuditLedger } from '../audit/audit-ledger.ts'
import { createAsyncGatewayBudgetLedger } from '../budget/budget-ledger.ts'
import type { GatewayConnectionPolicy } from '../connections/connection-policy.ts'
import { keyForms } from '../guards/secret-redactor.ts'
import { aGateway, CHAT, rowsInMemory } from '../test/a-gateway.ts'
import { KEY } from '../test/a-lending-vault.ts'
import { AI_CLIENTS } from '../test/ai-clients.ts'
import { answerAsProvider, sendPieces } from '../test/provider-answers.ts'

const CHAT_ROUTE = '/openai/chat/completions'
const MESSAGES = '/anthropic/messages'
const TO_CLAUDE = { ...CHAT, model: 'claude-opus-5', max_tokens: 1000 }
const ALL = { providers: ['openai', 'anthropic', 'openrouter'] } as const
const CENT = 10_000_000

/** A ledger's rows, on a disk that may be busy. */
function aSlowDisk() {
  const store = rowsInMemory()
  let free = Promise.resolve()
  const transact: Transact = (transform) => free.then(() => store(transform))
  /** Writes nothing more until the returned function is called. */
  function holdUp() {
    const { promise, resolve } = Promise.withResolvers<void>()
    free = promise
    return resolve
  }
  return { transact, holdUp }
}

it.each(AI_CLIENTS)('answers %s', async (_what, ask, answer) => {
  const { provider, origin, connect } = await aGateway()
  const { token } = await connect(ALL)
  expect(await ask({ url: origin, token })).toEqual(answer)
  expect(JSON.stringify(provider.requests)).toContain(KEY)
  expect(JSON.stringify(provider.requests)).not.toContain(token)
})

it('sends the provider the same body, and headers of its own', async () => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  const body = '{ "model" : "claude-opus-5", "stream": true, "n": 1.0 }'
  const headers = { 'x-api-key': 'of the app', 'anthropic-beta': 'files', cookie: 'a=b' }
  const answer = await app.send('/anthropic/messages?beta=true', body, { headers })
  expect(Object.fromEntries(answer.headers)).toMatchObject({
    'content-type': 'text/event-stream',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    'x-tavra-operation': expect.stringMatching(/^\d{4}-\d{2}-\d{2}:[0-9a-f-]{36}$/),
  })
  const [sent] = provider.requests
  expect(sent).toMatchObject({ path: MESSAGES, body })
  expect(sent!.headers).toMatchObject({
    'x-api-key': KEY,
    'anthropic-version': '2023-06-01',
    accept: 'text/event-stream',
    'accept-encoding': 'identity',
  })
  expect(Object.keys(sent!.headers)).not.toEqual(expect.arrayContaining(['cookie']))
  expect(Object.keys(sent!.headers)).not.toEqual(expect.arrayContaining(['anthropic-beta']))
})

it.each<[string, { method?: string; headers?: Record<string, string> }, number]>([
  ['a page of the browser', { headers: { origin: 'https://example.org' } }, 403],
  ['a name that leads here', { headers: { host: 'localhost' } }, 403],
  ['a request that only reads', { method: 'GET' }, 403],
  ['no token', { headers: { authorization: '' } }, 401],
  ['a token of somebody else', { headers: { authorization: `Bearer ${'a'.repeat(43)}` } }, 401],
])('refuses %s', async (_what, changes, status) => {
  const { gateway, origin, connect } = await aGateway()
  const { token } = await connect()
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json', ...changes.headers }
  const sent = httpRequest(`${origin}${CHAT_ROUTE}`, { method: 'POST', ...changes, headers }).end()
  const [answer] = await once(sent, 'response')
  const isToken = status === 401
  expect([answer.statusCode, JSON.parse(await text(answer))]).toEqual([
    status,
    { error: isToken ? 'app_unauthorized' : 'local_app_only' },
  ])
  expect(answer.headers['x-should-retry']).toBe(isToken ? 'false' : undefined)
  expect(gateway.activity()).toEqual([])
})

it.each<[string, string, string | object, string | undefined, string]>([
  ['a query', `${CHAT_ROUTE}?beta=true`, CHAT, undefined, 'unsupported_route'],
  ['another way to write a path', '/openai//chat/completions', CHAT, undefined, 'unsupported_route'],
  ['a provider that nobody knows', '/constructor/messages', CHAT, undefined, 'unsupported_route'],
  ['a provider that isn’t allowed', '/openrouter/chat/completions', CHAT, undefined, 'provider_not_allowed'],
  ['something else than JSON', CHAT_ROUTE, CHAT, 'text/plain', 'json_required'],
  ['broken JSON', CHAT_ROUTE, '{', undefined, 'invalid_json'],
  ['a list', CHAT_ROUTE, [], undefined, 'invalid_json'],
])('refuses %s, and asks no provider', async (_what, path, body, type, code) => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  const answer = await app.send(path, body, type ? { headers: { 'content-type': type } } : {})
  expect(await answer.json()).toEqual({ error: code })
  expect(provider.requests).toEqual([])
})

it.each(['keep-alive', 'close'])('tells an app that is still sending why it is refused (%s)', async (connection) => {
  const { origin, connect } = await aGateway()
  const { token } = await connect()
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json', connection }
  const request = httpRequest(`${origin}${CHAT_ROUTE}`, { method: 'POST', headers })
  const answered = once(request, 'response')
  for (let sent = 0; sent < 8; sent++) {
    request.write(Buffer.alloc(2 ** 20, ' '))
    await wait(2)
  }
  request.end()
  const [answer] = await answered
  expect([answer.statusCode, await text(answer)]).toEqual([413, '{"error":"request_too_large"}'])
})

it('takes the next call of an app that has sent too much', async () => {
  const { origin, connect } = await aGateway()
  const { token } = await connect()
  const agent = new Agent({ keepAlive: true, maxSockets: 1 })
  onTestFinished(() => agent.destroy())
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  async function send(body: string) {
    const [answer] = await once(
      httpRequest(`${origin}${CHAT_ROUTE}`, { method: 'POST', headers, agent }).end(body),
      'response',
    )
    answer.resume()
    return answer.statusCode
  }
  for (let n = 0; n < 10; n++) expect(await Promise.all([send(' '.repeat(2 ** 21)), send('{}')])).toEqual([413, 200])
})

it('takes a body of exactly a megabyte', async () => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  const body = JSON.stringify(CHAT).padEnd(2 ** 20)
  expect((await app.send(CHAT_ROUTE, body)).status).toBe(200)
  expect(provider.requests[0]!.body).toBe(body)
  expect((await app.send(CHAT_ROUTE, `${body} `)).status).toBe(413)
})

// The last column says whether the app may try the same call again.
it.each<[string, (response: ServerResponse) => unknown, string, boolean]>([
  ['redirects', (to) => to.writeHead(302, { location: 'https://example.org' }).end(KEY), 'provider_refused', false],
  ['refuses the key', (to) => to.writeHead(401).end(KEY), 'provider_refused', false],
  ['is busy', (to) => to.writeHead(529).end(KEY), 'provider_refused', true],
  ['sends a page', (to) => to.writeHead(200, { 'content-type': 'text/html' }).end(KEY), 'unsupported_response', false],
  ['hangs up', (to) => to.destroy(), 'provider_unavailable', true],
])('counts a call whose provider %s', async (_what, misbehave, code, mayRetry) => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect()
  provider.answer = (_request, response) => misbehave(response)
  const answer = await app.send(CHAT_ROUTE, CHAT)
  expect([answer.status, await answer.text()]).toEqual([502, JSON.stringify({ error: code })])
  expect(answer.headers.get('x-tavra-operation')).toBeTruthy()
  expect(answer.headers.get('x-should-retry')).toBe(mayRetry ? null : 'false')
  expect(gateway.apps()).toMatchObject([{ requests: 1 }])
})

it.each<[string, string, string | null]>([
  ['how long a busy provider wants it to wait', '20', '20'],
  ['nothing else that a provider says there', KEY, null],
])('tells an app %s', async (_what, sent, passedOn) => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  provider.answer = (_request, response) => response.writeHead(429, { 'retry-after': sent }).end()
  expect((await app.send(CHAT_ROUTE, CHAT)).headers.get('retry-after')).toBe(passedOn)
})

it('cuts an answer that breaks off, so that nobody takes half of it for the whole', async () => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  provider.answer = async (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    response.write('data: {}\n\n')
    await wait(5)
    response.destroy()
  }
  const answer = await app.send(CHAT_ROUTE, CHAT)
  expect(answer.status).toBe(200)
  await expect(answer.text()).rejects.toThrow()
})

it('takes every form of the key out of an answer, however it is cut', async () => {
  const { provider, connect } = await aGateway()
  const app = await connect({ dailyRequests: 1000 })
  for (const form of keyForms(KEY)) {
    for (let cut = 0; cut <= form.length; cut += 3) {
      provider.answer = (_request, response) => {
        response.writeHead(200, { 'content-type': 'application/json' })
        return sendPieces(response, [`"${form.slice(0, cut)}`, `${form.slice(cut)}"`])
      }
      expect(await (await app.send(CHAT_ROUTE, CHAT)).text()).toBe('"[redacted]"')
    }
  }
})

it('passes an event on when it comes', async () => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  const rest = Promise.withResolvers<void>()
  provider.answer = async (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    response.write('data: {"is it":"so?"}\n\n')
    await rest.promise
    response.end()
  }
  const { body } = await app.send(CHAT_ROUTE, CHAT)
  const reader = body!.getReader()
  expect(Buffer.from((await reader.read()).value!).toString()).toBe('data: {"is it":"so?"}\n\n')
  rest.resolve()
  expect((await reader.read()).done).toBe(true)
})

it('ends a call at its provider when the app leaves, and when it takes too long', async () => {
  const { provider, connect } = await aGateway({ timeoutMs: 50 })
  const app = await connect()
  const left = vi.fn()
  provider.answer = (_request, response) => new Promise(() => response.once('close', left))
  const leaving = new AbortController()
  const call = app.send(CHAT_ROUTE, CHAT, { signal: leaving.signal })
  await vi.waitFor(() => expect(provider.requests).toHaveLength(1))
  leaving.abort()
  await expect(call).rejects.toThrow()
  await vi.waitFor(() => expect(left).toHaveBeenCalledTimes(1))
  expect((await app.send(CHAT_ROUTE, CHAT)).status).toBe(502)
  await vi.waitFor(() => expect(left).toHaveBeenCalledTimes(2))
})

it('takes a call as done when the app leaves with the last event, before the answer has ended', async () => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect({ dailySpendCents: 100 })
  provider.answer = (request, response) => {
    // The end never comes.
    response.end = () => response
    return answerAsProvider(request, response)
  }
  const { body } = await app.send(MESSAGES, { ...TO_CLAUDE, stream: true })
  for await (const chunk of body!) if (Buffer.from(chunk).includes('message_stop')) break
  await vi.waitFor(() => expect(gateway.activity()).toMatchObject([{ status: 200, reason: 'spend_settled' }]))
})

it('cuts an answer at a lock', async () => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect()
  provider.answer = (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {}\n\n')
    return new Promise(() => {})
  }
  const answer = await app.send(CHAT_ROUTE, CHAT)
  gateway.lock()
  await expect(answer.text()).rejects.toThrow()
})

// Caps in dollars

it.each<[string, object, object | undefined, object]>([
  ['what it has cost', {}, undefined, { reason: 'spend_settled', cost: 800 * 5000 + 200 * 500 + 34 * 25_000 }],
  [
    'all that was held when the answer claims to be dearer',
    {},
    { tokens: { input: 10 ** 9, cached: 0, output: 1 } },
    { reason: 'spend_unsettled', cost: null },
  ],
  [
    'what a stream has cost',
    { stream: true },
    undefined,
    { reason: 'spend_settled', cost: 800 * 5000 + 200 * 500 + 34 * 25_000 },
  ],
])('charges a dollar cap with %s', async (_what, changes, answer, row) => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect({ dailySpendCents: 100 })
  provider.answer = (request, response) => answerAsProvider(request, response, answer)
  const body = JSON.stringify({ ...TO_CLAUDE, ...changes })
  const sent = await app.send(MESSAGES, body)
  await sent.text()
  await vi.waitFor(() => expect(gateway.activity()).toMatchObject([{ status: 200, ...row }]))
  const held = (body.length + 16_000) * 10_000 + 1000 * 25_000
  const { spentTodayNanos } = gateway.apps()[0] as unknown as { spentTodayNanos: number }
  expect(spentTodayNanos).toBe((row as { cost: number | null }).cost ?? held)
  const usage = await (await app.send('/tavra/usage', '')).json()
  const id = sent.headers.get('x-tavra-operation')
  const isSettled = spentTodayNanos !== held
  expect(usage).toMatchObject({ used: spentTodayNanos, remaining: 100 * CENT - spentTodayNanos })
  expect(usage.operations).toEqual([{ id, chargedNanos: spentTodayNanos, settled: isSettled }])
})

it.each<[string, string, object, number, { error: string; message: string }]>([
  [
    'without a price',
    MESSAGES,
    { model: 'claude-unknown' },
    400,
    {
      error: 'spend_unpriced',
      message: "Tavra can't price this request yet, so it was stopped to keep your cap safe.",
    },
  ],
  [
    'without an end',
    MESSAGES,
    { max_tokens: null },
    400,
    {
      error: 'spend_needs_output_limit',
      message: "The app didn't say how long a reply it wants, so Tavra can't cap its cost.",
    },
  ],
  [
    'above the cap',
    MESSAGES,
    { max_tokens: 100_000 },
    429,
    { error: 'spend_cap_reached', message: 'This app reached its daily spending cap.' },
  ],
])('stops a call %s before it is made', async (_what, path, changes, status, refusal) => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect({ dailySpendCents: 100 })
  const answer = await app.send(path, { ...TO_CLAUDE, ...changes })
  expect([answer.status, await answer.json()]).toEqual([status, refusal])
  expect(provider.requests).toEqual([])
  await vi.waitFor(() => expect(gateway.activity()).toMatchObject([{ status, reason: refusal.error, cost: null }]))
  expect(gateway.apps()).toMatchObject([{ spentTodayNanos: 0 }])
})

it('lets an app ask again when only its other calls are in the way, which hold more than they will cost', async () => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect({ dailySpendCents: 30 })
  const rest = Promise.withResolvers<void>()
  provider.answer = async (request, response) => {
    await rest.promise
    await answerAsProvider(request, response)
  }
  const first = app.send(MESSAGES, TO_CLAUDE)
  await vi.waitFor(() => expect(provider.requests).toHaveLength(1))
  const refused = await app.send(MESSAGES, TO_CLAUDE)
  expect([refused.status, refused.headers.get('retry-after')]).toEqual([429, '10'])
  rest.resolve()
  await (await first).text()
  expect((await app.send(MESSAGES, TO_CLAUDE)).status).toBe(200)
  await vi.waitFor(() => expect(gateway.activity()).toHaveLength(3))
  const tooDear = await app.send(MESSAGES, { ...TO_CLAUDE, max_tokens: 100_000 })
  expect([tooDear.status, tooDear.headers.get('x-should-retry')]).toEqual([429, 'false'])
})

it('tells each of several calls that its app has nothing left to spend', async () => {
  const budgetLedger = createAsyncGatewayBudgetLedger({ transact: rowsInMemory({ writeMs: 5 }) })
  const { connect } = await aGateway({ budgetLedger })
  const app = await connect({ dailySpendCents: 1 })
  const refused = await Promise.all(Array.from({ length: 4 }, () => app.send(MESSAGES, TO_CLAUDE)))
  for (const { status, headers } of refused) {
    expect([status, headers.get('x-should-retry'), headers.get('retry-after')]).toEqual([429, 'false', null])
  }
})

it('asks apps not to come back once nothing can be counted any more', async () => {
  const transact = vi.fn(rowsInMemory())
  const { provider, connect } = await aGateway({ budgetLedger: createAsyncGatewayBudgetLedger({ transact }) })
  const app = await connect()
  transact.mockRejectedValueOnce(new Error('ENOSPC'))
  for (let n = 0; n < 2; n++) {
    const { status, headers } = await app.send(CHAT_ROUTE, CHAT)
    expect([status, headers.get('x-should-retry')]).toEqual([502, 'false'])
  }
  expect(provider.requests).toEqual([])
})

it('prices only what every reader understands alike', async () => {
  const { connect } = await aGateway()
  const [inRequests, inDollars] = [await connect(), await connect({ app: 'opencode', dailySpendCents: 100 })]
  const twice = `{"max_tokens":1000000,${JSON.stringify(TO_CLAUDE).slice(1)}`
  expect((await inRequests.send(MESSAGES, twice)).status).toBe(200)
  expect(await (await inDollars.send(MESSAGES, twice)).json()).toEqual({ error: 'invalid_json' })
})

it('lets an app try again when its cap has changed during the call, and not when it is used up', async () => {
  const disk = aSlowDisk()
  const { gateway, connect } = await aGateway({ budgetLedger: createAsyncGatewayBudgetLedger(disk) })
  const app = await connect()
  const goOn = disk.holdUp()
  const changed = gateway.setCap(app.id, 1)
  const call = app.send(CHAT_ROUTE, CHAT)
  await wait(50)
  goOn()
  await changed
  const answers = [await call, await app.send(CHAT_ROUTE, CHAT), await app.send(CHAT_ROUTE, CHAT)]
  expect(answers.map(({ status, headers }) => [status, headers.get('x-should-retry')])).toEqual([
    [429, null],
    [200, null],
    [429, 'false'],
  ])
})

it('stops an app at its daily number of calls, and counts the next day anew', async () => {
  const clock = vi.fn(() => Date.parse('2027-03-01T23:59:59.000Z'))
  const expiresAt = Date.parse('2027-03-05T00:00:00.000Z')
  const { connect } = await aGateway({ clock })
  const app = await connect({ dailyRequests: 2, expiresAt })
  const statuses = async () => (await app.send(CHAT_ROUTE, CHAT)).status
  expect([await statuses(), await statuses(), await statuses()]).toEqual([200, 200, 429])
  expect((await app.send(CHAT_ROUTE, CHAT)).headers.get('x-should-retry')).toBe('false')
  clock.mockReturnValue(Date.parse('2027-03-02T00:00:01.000Z'))
  expect(await statuses()).toBe(200)
})

// What the owner lets flow out

it.each<[string, object[], string, number]>([
  ['an allowed provider', [{ strict: true, allowedProviders: ['openai'], revision: 1 }], CHAT_ROUTE, 200],
  ['another one', [{ strict: true, allowedProviders: ['anthropic'], revision: 1 }], CHAT_ROUTE, 403],
  [
    'a provider that passes calls on',
    [{ strict: true, allowedProviders: ['openrouter'], revision: 1 }],
    '/openrouter/chat/completions',
    403,
  ],
  ['anything under unreadable settings', [{ strict: 'no', allowedProviders: [], revision: 1 }], CHAT_ROUTE, 403],
  [
    'a call during which the settings change',
    [
      { strict: false, allowedProviders: [], revision: 1 },
      { strict: false, allowedProviders: [], revision: 2 },
    ],
    CHAT_ROUTE,
    403,
  ],
])('answers a call to %s', async (_what, settings, path, status) => {
  const flowPolicy = vi.fn()
  for (const each of settings) flowPolicy.mockReturnValueOnce(each)
  flowPolicy.mockReturnValue(settings.at(-1))
  const { gateway, provider, connect } = await aGateway({ flowPolicy })
  const app = await connect(ALL as Partial<GatewayConnectionPolicy>)
  expect((await app.send(path, CHAT)).status).toBe(status)
  expect(provider.requests).toHaveLength(status === 200 ? 1 : 0)
  const reason = status === 403 ? 'flow_policy_denied' : undefined
  await vi.waitFor(() => expect(gateway.activity()[0]).toMatchObject({ status, ...(reason && { reason }) }))
})

it('notices a change in the very settings that it has read', async () => {
  const settings = { strict: false, allowedProviders: [], revision: 0 }
  const { provider, connect } = await aGateway({
    flowPolicy: () => Object.assign(settings, { revision: settings.revision + 1 }),
  })
  const app = await connect()
  expect((await app.send(CHAT_ROUTE, CHAT)).status).toBe(403)
  expect(provider.requests).toEqual([])
})

// Many at once

it.each<[string, Partial<GatewayConnectionPolicy>]>([
  ['calls', { dailyRequests: 1000 }],
  ['dollars', { dailySpendCents: 100_000 }],
])('serves an app with four workers without a pause, under a cap in %s', async (_what, cap) => {
  const transact = () => rowsInMemory({ writeMs: 3 })
  const { gateway, connect } = await aGateway({
    budgetLedger: createAsyncGatewayBudgetLedger({ transact: transact() }),
    auditLedger: createGatewayAuditLedger({ transact: transact() }),
  })
  const app = await connect(cap)
  const worker = async () => {
    const statuses = []
    for (let n = 0; n < 15; n++) {
      const answer = await app.send(MESSAGES, TO_CLAUDE)
      await answer.text()
      statuses.push(answer.status)
    }
    return statuses
  }
  const statuses = await Promise.all([worker(), worker(), worker(), worker()])
  expect(new Set(statuses.flat())).toEqual(new Set([200]))
  await vi.waitFor(() => expect(gateway.activity()).toHaveLength(60))
})

it('serves an app that has just given up four calls', async () => {
  const budgetLedger = createAsyncGatewayBudgetLedger({ transact: rowsInMemory({ writeMs: 20 }) })
  const { connect } = await aGateway({ budgetLedger })
  const app = await connect()
  const ending = new AbortController()
  const givenUp = Array.from({ length: 4 }, () => app.send(CHAT_ROUTE, CHAT, { signal: ending.signal }))
  await wait(10)
  ending.abort()
  await Promise.allSettled(givenUp)
  expect((await app.send(CHAT_ROUTE, CHAT)).status).toBe(200)
})

it('refuses a fifth call while four wait for their answers, without a look at its body', async () => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  provider.answer = () => new Promise(() => {})
  for (let n = 0; n < 4; n++) void app.send(CHAT_ROUTE, CHAT).catch(() => {})
  await vi.waitFor(() => expect(provider.requests).toHaveLength(4))
  const refused = await app.send(CHAT_ROUTE, '{')
  expect(await refused.json()).toEqual({ error: 'gateway_busy' })
  // Otherwise Codex gives up at once.
  expect(refused.headers.get('retry-after')).toBe('10')
})

it('counts no call that was given up before there was a place for it', async () => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect()
  const answers: ServerResponse[] = []
  provider.answer = (_request, response) => answers.push(response)
  const answered = Array.from({ length: 4 }, () => app.send(CHAT_ROUTE, CHAT))
  await vi.waitFor(() => expect(answers).toHaveLength(4))
  await expect(app.send(CHAT_ROUTE, CHAT, { signal: AbortSignal.timeout(50) })).rejects.toThrow()
  await wait(20)
  for (const response of answers) response.writeHead(200, { 'content-type': 'application/json' }).end('{}')
  await Promise.all(answered)
  await vi.waitFor(() => expect(gateway.activity()).toHaveLength(4))
  expect(gateway.apps()).toMatchObject([{ requests: 4 }])
})

it('serves the next call after hundreds of refused ones, and after apps that left at any moment', async () => {
  const { gateway, connect } = await aGateway()
  const app = await connect({ dailyRequests: 1000 })
  for (let n = 0; n < 20; n++) {
    const refused = Array.from({ length: 20 }, async () =>
      (await app.send('/openrouter/chat/completions', CHAT)).json(),
    )
    for (const answer of await Promise.all(refused)) expect(answer).toEqual({ error: 'provider_not_allowed' })
  }
  const leaving = Array.from({ length: 30 }, async (_, n) => {
    const ending = new AbortController()
    const call = app.send(CHAT_ROUTE, CHAT, { signal: ending.signal })
    await wait(n % 10)
    ending.abort()
    await call.catch(() => {})
  })
  await Promise.all(leaving)
  expect((await app.send(CHAT_ROUTE, CHAT)).status).toBe(200)
  expect(gateway.auditStatus()).toMatchObject({ mode: 'durable', state: expect.not.stringContaining('faulted') })
})

it.each([
  ['until calls can be recorded again', 16, '/openrouter/chat/completions'],
  ['for a place', 4, CHAT_ROUTE],
])('forgets calls whose apps have left while they waited %s', async (_what, before, path) => {
  const disk = aSlowDisk()
  const { gateway, provider, connect } = await aGateway({ auditLedger: createGatewayAuditLedger(disk) })
  const app = await connect()
  const goOn = disk.holdUp()
  for (let n = 0; n < before; n++) await (await app.send(path, CHAT)).text()

  const asked = provider.requests.length
  const leaving = new AbortController()
  const calls = Array.from({ length: 20 }, () => app.send(CHAT_ROUTE, CHAT, { signal: leaving.signal }).catch(() => {}))
  await wait(100)
  leaving.abort()
  await Promise.all(calls)
  await wait(20)
  goOn()
  expect((await app.send(CHAT_ROUTE, CHAT)).status).toBe(200)
  await vi.waitFor(() => expect(gateway.auditStatus().state).toBe('ready'))
  expect([gateway.activity().length, provider.requests.length]).toEqual([before + 1, asked + 1])
})

// What an app may ask about its own use

it('answers an app with the calls that it asks for, newest first', async () => {
  const { connect } = await aGateway()
  const [app, other] = [await connect(), await connect()]
  const ids: (string | null)[] = []
  for (let n = 0; n < 3; n++) ids.unshift((await app.send(CHAT_ROUTE, CHAT)).headers.get('x-tavra-operation'))
  const operations = ids.map((id) => ({ id, chargedNanos: null, settled: true }))
  const day = ids[0]!.slice(0, 10)
  const used = { day, cap: { kind: 'requests', limit: 100 }, used: 3, remaining: 97 }
  const usage = async (body: string, from = app) => (await from.send('/tavra/usage', body)).json()
  expect(await usage('')).toEqual({ ...used, operations })
  expect(await usage('{"ids":[]}')).toEqual({ ...used, operations })
  expect(await usage(JSON.stringify({ ids: [ids[1]] }))).toEqual({ ...used, operations: [operations[1]] })
  expect(await usage('', other)).toEqual({ ...used, operations: [] })
  for (const body of ['[]', '{"ids":["x"]}', '{"ids":[],"app":1}', '{"ids":{}}', '{', `"${'x'.repeat(4096)}"`]) {
    expect(await usage(body)).toEqual({ error: 'invalid_usage_request' })
  }
})
