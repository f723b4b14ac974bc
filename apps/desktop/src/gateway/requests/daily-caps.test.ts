/*
 * Sends calls of connected apps through a gateway with a test provider behind it, and checks what
 * they take from a daily cap in dollars or in requests. Before a call goes out, the most that it
 * can cost is held, and the token counts of the answer then replace that amount with the real
 * cost. A call that never reached the provider gives everything back, while one that was sent and
 * then cut off keeps what was held. The tests look at what the app gets, its status and retry
 * headers, and at the sums and activity rows in the gateway. They poll for the rows, which may
 * come after the answer.
 */
import { once } from 'node:events'
import { expect, it, vi } from 'vitest'
import { type ApiSecret, ItemUnavailableError, type KeyUse } from '../../lending/lending-vault.ts'
import { createAsyncGatewayBudgetLedger } from '../budget/budget-ledger.ts'
import { aGateway, aSlowDisk, CHAT, CHAT_ROUTE, MESSAGES, rowsInMemory, TO_CLAUDE } from '../test/a-gateway.ts'
import { KEY } from '../test/a-lending-vault.ts'
import { offline } from '../test/a-provider.ts'
import { answerAsProvider } from '../test/provider-answers.ts'

/**
 * Amounts are in billionths of a dollar, so a cap of 100 cents is 1_000_000_000.
 */
const CENT = 10_000_000

// Plain input, cached input and output each have their own rate: the first and third rows come to
// 4_000_000 + 100_000 + 850_000 = 4_950_000. The second comes to 750_025_000, which is more than
// was held, and has to be charged in full all the same.
it.each<[string, object, object | undefined, object]>([
  ['what it has cost', {}, undefined, { reason: 'spend_settled', cost: 800 * 5000 + 200 * 500 + 34 * 25_000 }],
  [
    'what it has cost beyond what was held',
    {},
    { tokens: { input: 150_000, cached: 0, output: 1 } },
    { reason: 'spend_settled', cost: 150_000 * 5000 + 25_000 },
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
  // Made into a string here, because the amount held depends on the exact length of the body.
  const body = JSON.stringify({ ...TO_CLAUDE, ...changes })
  const sent = await app.send(MESSAGES, body)
  await sent.text()
  await expect.poll(() => gateway.activity()).toMatchObject([{ status: 200, ...row }])
  // This repeats the sum in `quoteAnthropic`: each byte counts as a token, 16_000 are added, and
  // all of them are taken at 10_000, the rate for writing to the cache for an hour, instead of the
  // plain 5000. The longest answer, 1000 tokens at 25_000, comes on top.
  const held = (body.length + 16_000) * 10_000 + 1000 * 25_000
  const { spentTodayNanos } = gateway.apps()[0] as unknown as { spentTodayNanos: number }
  expect(spentTodayNanos).toBe((row as { cost: number | null }).cost ?? held)
  const usage = await (await app.send('/tavra/usage', '')).json()
  const id = sent.headers.get('x-tavra-operation')
  const isSettled = spentTodayNanos !== held
  expect(usage).toMatchObject({ used: spentTodayNanos, remaining: 100 * CENT - spentTodayNanos })
  expect(usage.operations).toEqual([{ id, chargedNanos: spentTodayNanos, settled: isSettled }])
})

// The first two are refused while the call is priced: an unknown model has no rates, and a
// `max_tokens` of null counts as no limit at all. The third has a price, but 100_000 tokens at
// 25_000 are 2_500_000_000 for the answer alone, and the cap is 1_000_000_000.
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
  await expect.poll(() => gateway.activity()).toMatchObject([{ status, reason: refusal.error, cost: null }])
  expect(gateway.apps()).toMatchObject([{ spentTodayNanos: 0 }])
})

// One call holds at least 16_000 * 10_000 + 1000 * 25_000 = 185_000_000, so a cap of 300_000_000
// has room for one at a time. Once the first is settled at its real cost, the same request fits
// again.
it('lets an app ask again when only its other calls are in the way, which hold more than they will cost', async () => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect({ dailySpendCents: 30 })
  const rest = Promise.withResolvers<void>()
  provider.answer = async (request, response) => {
    await rest.promise
    await answerAsProvider(request, response)
  }
  const first = app.send(MESSAGES, TO_CLAUDE)
  // The second call must not start before the first one holds its amount, and a request at the
  // provider proves that it does.
  await expect.poll(() => provider.requests).toHaveLength(1)
  const refused = await app.send(MESSAGES, TO_CLAUDE)
  expect([refused.status, refused.headers.get('retry-after')]).toEqual([429, '10'])
  rest.resolve()
  await (await first).text()
  expect((await app.send(MESSAGES, TO_CLAUDE)).status).toBe(200)
  await expect.poll(() => gateway.activity()).toHaveLength(3)
  // A call that only had to wait leaves no reason in its row, which sets it apart from one that
  // the cap has stopped.
  expect(gateway.activity().find(({ status }) => status === 429)).not.toHaveProperty('reason')
  // This one is dearer than the whole cap, so waiting can't help, and the app is told not to
  // repeat it.
  const tooDear = await app.send(MESSAGES, { ...TO_CLAUDE, max_tokens: 100_000 })
  expect([tooDear.status, tooDear.headers.get('x-should-retry')]).toEqual([429, 'false'])
})

// The cap of 10_000_000 is less than a single call holds. So none of the four is in the way of
// another, and none may be told to wait, even though they arrive together.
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
  // Set after `connect`, so that the failure meets the first call. Just one write is rejected, yet
  // the second call has to be refused as well.
  transact.mockRejectedValueOnce(new Error('ENOSPC'))
  for (let n = 0; n < 2; n++) {
    const { status, headers } = await app.send(CHAT_ROUTE, CHAT)
    expect([status, headers.get('x-should-retry')]).toEqual([503, 'false'])
  }
  expect(provider.requests).toEqual([])
})

it('prices only what every reader understands alike', async () => {
  const { connect } = await aGateway()
  const [inRequests, inDollars] = [await connect(), await connect({ app: 'opencode', dailySpendCents: 100 })]
  // `max_tokens` stands here twice. `JSON.parse` keeps the last value, but a reader that keeps the
  // first would allow 1_000_000 tokens, a thousand times what was priced. So the body passes for
  // an app without a dollar cap, and is refused where a price depends on it.
  const twice = `{"max_tokens":1000000,${JSON.stringify(TO_CLAUDE).slice(1)}`
  expect((await inRequests.send(MESSAGES, twice)).status).toBe(200)
  expect(await (await inDollars.send(MESSAGES, twice)).json()).toEqual({ error: 'invalid_json' })
})

it('lets an app try again when its cap has changed during the call, and not when it is used up', async () => {
  const disk = aSlowDisk()
  const budgetLedger = createAsyncGatewayBudgetLedger(disk)
  const { gateway, connect } = await aGateway({ budgetLedger })
  const app = await connect()
  const goOn = disk.holdUp()
  const changed = gateway.setCap(app.id, 1)
  const call = app.send(CHAT_ROUTE, CHAT)
  // Both the new cap and the call have to be waiting for the disk before it goes on, or the cap
  // wouldn't change during the call.
  await expect.poll(() => budgetLedger.pending).toBe(2)
  goOn()
  await changed
  // The calls run one after the other. The first meets the change and may be repeated, the second
  // takes the one request that the new cap allows, and the third finds it used up.
  const answers = [await call, await app.send(CHAT_ROUTE, CHAT), await app.send(CHAT_ROUTE, CHAT)]
  expect(answers.map(({ status, headers }) => [status, headers.get('x-should-retry')])).toEqual([
    [429, null],
    [200, null],
    [429, 'false'],
  ])
})

it('stops an app at its daily number of calls, and counts the next day anew', async () => {
  const clock = vi.fn(() => Date.parse('2027-03-01T23:59:59.000Z'))
  // The access has to outlast midnight, or the call on the next day would fail for another reason.
  const expiresAt = Date.parse('2027-03-05T00:00:00.000Z')
  const { gateway, connect } = await aGateway({ clock })
  const app = await connect({ dailyRequests: 2, expiresAt })
  const statuses = async () => (await app.send(CHAT_ROUTE, CHAT)).status
  expect([await statuses(), await statuses(), await statuses()]).toEqual([200, 200, 429])
  // Without the reason, the owner couldn't tell it from a call that only has to wait for others.
  await expect.poll(() => gateway.activity()[2]).toMatchObject({ status: 429, reason: 'spend_cap_reached' })
  expect((await app.send(CHAT_ROUTE, CHAT)).headers.get('x-should-retry')).toBe('false')
  clock.mockReturnValue(Date.parse('2027-03-02T00:00:01.000Z'))
  expect(await statuses()).toBe(200)
})

type Gateway = Awaited<ReturnType<typeof aGateway>>
type Lend = Gateway['vault']['withApiSecret']

/** Lets something happen while the vault reads the key. */
function whileLending({ vault }: Gateway, happen: (use: KeyUse) => unknown) {
  // Kept before it is replaced, as the new function would otherwise call itself. If `happen`
  // rejects, that becomes the vault's own failure, and no key is lent.
  const lend = vault.withApiSecret
  vault.withApiSecret = (async (use, callback) => {
    await happen(use)
    return lend(use, callback)
  }) as Lend
}

/**
 * Leaves out the real vault. The key fits the provider except for `changes`, so a refusal can come
 * from nothing else.
 */
function lendInstead({ vault }: Gateway, changes: Partial<ApiSecret>) {
  const key = {
    kind: 'api_secret',
    endpoint: 'https://api.anthropic.com',
    service: '',
    secret: KEY,
    ...changes,
  } as const
  vault.withApiSecret = (async (_use, callback) => callback(key)) as Lend
}

// In the last case `setPaused` runs before the promise rejects. The vault fails there too, but the
// app has to hear of the interruption, not of an unavailable vault.
it.each<[string, (setup: Gateway, id: string) => unknown, number, string]>([
  [
    'the vault can’t be read',
    (setup) => whileLending(setup, () => Promise.reject(new Error())),
    503,
    'vault_unavailable',
  ],
  [
    'the key was deleted',
    (setup) => whileLending(setup, () => Promise.reject(new ItemUnavailableError())),
    410,
    'key_unavailable',
  ],
  [
    'the key is for another host',
    (setup) => lendInstead(setup, { endpoint: 'https://example.org' }),
    403,
    'item_destination_mismatch',
  ],
  [
    'the key has an invisible character in it',
    (setup) => lendInstead(setup, { secret: `sk-\u200b${KEY}` }),
    403,
    'item_destination_mismatch',
  ],
  [
    'the owner ends the app’s access',
    (setup, id) => whileLending(setup, () => setup.gateway.revoke(id)),
    401,
    'app_unauthorized',
  ],
  [
    'the owner switches access off while the vault is slow',
    (setup) => whileLending(setup, () => Promise.reject(setup.gateway.setPaused(true))),
    423,
    'gateway_interrupted',
  ],
])('counts nothing of a call that was never sent: %s', async (_what, happen, status, code) => {
  const setup = await aGateway()
  const apps = [await setup.connect({ dailySpendCents: 100 }), await setup.connect({ app: 'opencode' })]
  for (const app of apps) {
    happen(setup, app.id)
    const answer = await app.send(MESSAGES, TO_CLAUDE)
    expect([answer.status, await answer.json()]).toEqual([status, { error: code }])
    // Undoes the case that switches access off, so that the second app starts as the first did.
    setup.gateway.setPaused(false)
  }
  expect(setup.provider.requests).toEqual([])
  await expect.poll(() => setup.gateway.activity()).toMatchObject([{ status, cost: 0 }, { status }])
  expect(setup.gateway.apps()).toMatchObject([{ spentTodayNanos: 0 }, { requests: 0 }])
})

it('counts nothing while this computer is offline, however often an app tries', async () => {
  // Each app tries three times against limits of two. If failed calls were counted, the third
  // would get another status than 503.
  const budgetLedger = createAsyncGatewayBudgetLedger({ transact: rowsInMemory(), maxOperations: 2 })
  const { gateway, connect } = await aGateway({ budgetLedger, upstream: offline })
  const apps = [await connect({ dailySpendCents: 100 }), await connect({ app: 'opencode', dailyRequests: 2 })]
  for (const app of apps) {
    for (let calls = 0; calls < 3; calls++) expect((await app.send(MESSAGES, TO_CLAUDE)).status).toBe(503)
  }
  expect(gateway.apps()).toMatchObject([{ spentTodayNanos: 0 }, { requests: 0 }])
})

it('counts nothing of a call whose app leaves while the key is fetched', async () => {
  const setup = await aGateway()
  const app = await setup.connect({ dailySpendCents: 100 })
  const leaving = new AbortController()
  whileLending(setup, ({ signal }) => {
    leaving.abort()
    // Waits for the signal that the gateway gave to the vault, not for the app's own. So the key
    // is lent only after the gateway has noticed that the app is gone.
    return once(signal!, 'abort')
  })
  await expect(app.send(MESSAGES, TO_CLAUDE, { signal: leaving.signal })).rejects.toThrow()
  await expect.poll(() => setup.gateway.activity()).toMatchObject([{ status: 423, cost: 0 }])
  expect([setup.provider.requests, setup.gateway.apps()]).toMatchObject([[], [{ spentTodayNanos: 0 }]])
})

it('hands back what was held for a call that was never sent before the app ends', async () => {
  const disk = aSlowDisk()
  const budgetLedger = createAsyncGatewayBudgetLedger(disk)
  const setup = await aGateway({ budgetLedger })
  const app = await setup.connect({ dailySpendCents: 100 })
  const lending = Promise.withResolvers<void>()
  whileLending(setup, () => {
    lending.resolve()
    // The vault fails 50 ms later, while the gateway is already closing. So `close` has to wait
    // until the amount is handed back.
    return new Promise((_done, fail) => setTimeout(fail, 50))
  })
  const call = app.send(MESSAGES, TO_CLAUDE).catch(() => {})
  await lending.promise
  await setup.gateway.close()
  await call
  expect(budgetLedger.used('ada', 'codex', new Date().toISOString().slice(0, 10))).toBe(0)
})

it('keeps what was held for a call that its owner has ended after it was sent', async () => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect({ dailySpendCents: 100 })
  provider.answer = () => new Promise(() => {})
  const call = app.send(MESSAGES, TO_CLAUDE)
  // The order decides the outcome: revoked before the call is sent, it would cost nothing and end
  // with 401. From here on the provider may charge for it, so the amount stays held.
  await expect.poll(() => provider.requests).toHaveLength(1)
  gateway.revoke(app.id)
  expect((await call).status).toBe(423)
  await expect.poll(() => gateway.activity()).toMatchObject([{ status: 423, reason: 'spend_unsettled', cost: null }])
  expect(gateway.apps()).not.toMatchObject([{ spentTodayNanos: 0 }])
})
