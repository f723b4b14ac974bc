/*
 * Runs calls through a whole gateway to see who gets one of a connection's four places, and when a
 * place is free again. The tests hold a call at a chosen point, by a slow disk or a provider that
 * doesn't answer, and then send more. They poll for what the gateway has seen before they go on,
 * since an app can have its answer, or be gone, before the gateway has finished with the call.
 */
import type { ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { createGatewayAuditLedger } from '../audit/audit-ledger.ts'
import { createAsyncGatewayBudgetLedger } from '../budget/budget-ledger.ts'
import { aGateway, aSlowDisk, CHAT, CHAT_ROUTE, MESSAGES, rowsInMemory, TO_CLAUDE } from '../test/a-gateway.ts'
import type { GatewayConnectionPolicy } from './connection-policy.ts'

it.each<[string, Partial<GatewayConnectionPolicy>]>([
  ['calls', { dailyRequests: 1000 }],
  ['dollars', { dailySpendCents: 100_000 }],
])('serves an app with four workers without a pause, under a cap in %s', async (_what, cap) => {
  // Each write takes 3 ms, so a call still has its place for a moment after its answer. The
  // worker's next call arrives in that time and has to wait rather than be refused.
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
  // A single 429 among the 60 answers would show up in this set.
  expect(new Set(statuses.flat())).toEqual(new Set([200]))
  // Four workers with 15 calls each make 60. The last records may come after the last answers,
  // hence the poll.
  await expect.poll(() => gateway.activity()).toHaveLength(60)
})

it('serves an app that has just given up four calls', async () => {
  const disk = aSlowDisk()
  const budgetLedger = createAsyncGatewayBudgetLedger(disk)
  const { arrived, connect } = await aGateway({ budgetLedger })
  const app = await connect()
  // From here on writes hang until `goOn` is called, so the four calls stay in the budget ledger
  // and keep their places.
  const goOn = disk.holdUp()
  const ending = new AbortController()
  const givenUp = Array.from({ length: 4 }, () => app.send(CHAT_ROUTE, CHAT, { signal: ending.signal }))
  await expect.poll(() => budgetLedger.pending).toBe(4)
  ending.abort()
  await Promise.allSettled(givenUp)
  const next = app.send(CHAT_ROUTE, CHAT)
  // The fifth call must have arrived while all four places are still taken. Otherwise it would
  // find a free one and the test would show nothing.
  await expect.poll(() => arrived).toHaveLength(5)
  goOn()
  expect((await next).status).toBe(200)
})

it('refuses a fifth call while four wait for their answers, without a look at its body', async () => {
  const { provider, connect } = await aGateway({ placeWaitMs: 50 })
  const app = await connect()
  provider.answer = () => new Promise(() => {})
  for (let n = 0; n < 4; n++) void app.send(CHAT_ROUTE, CHAT).catch(() => {})
  // All four calls are with the provider now, so the places are surely taken before the fifth is
  // sent.
  await expect.poll(() => provider.requests).toHaveLength(4)
  // The body is broken JSON. That the answer is `gateway_busy` and not a complaint about the body
  // shows that the place is sought first. It comes after 50 ms instead of the usual wait.
  const refused = await app.send(CHAT_ROUTE, '{')
  expect(await refused.json()).toEqual({ error: 'gateway_busy' })
  // Otherwise Codex gives up at once.
  expect(refused.headers.get('retry-after')).toBe('10')
})

it('counts no call that was given up before there was a place for it', async () => {
  const { gateway, provider, arrived, connect } = await aGateway()
  const app = await connect()
  const answers: ServerResponse[] = []
  provider.answer = (_request, response) => answers.push(response)
  const answered = Array.from({ length: 4 }, () => app.send(CHAT_ROUTE, CHAT))
  await expect.poll(() => answers).toHaveLength(4)
  const leaving = new AbortController()
  const fifth = app.send(CHAT_ROUTE, CHAT, { signal: leaving.signal })
  await expect.poll(() => arrived).toHaveLength(5)
  leaving.abort()
  await expect(fifth).rejects.toThrow()
  // The gateway has to notice that the app has left before a place is freed. A waiting call looks
  // at `destroyed` first when it wakes, so it ends there and never takes the place.
  await expect.poll(() => arrived[4]!.destroyed).toBe(true)
  for (const response of answers) response.writeHead(200, { 'content-type': 'application/json' }).end('{}')
  await Promise.all(answered)
  await expect.poll(() => gateway.activity()).toHaveLength(4)
  expect(gateway.apps()).toMatchObject([{ requests: 4 }])
})

it('serves the next call after hundreds of refused ones, and after apps that left at any moment', async () => {
  const { gateway, connect } = await aGateway()
  const app = await connect({ dailyRequests: 1000 })
  // These 400 calls and the 30 below stay well under the cap of 1000, so the cap can't be what
  // stops the last call. Four places that were never given back would be enough to do so.
  for (let n = 0; n < 20; n++) {
    const refused = Array.from({ length: 20 }, async () =>
      (await app.send('/openrouter/chat/completions', CHAT)).json(),
    )
    for (const answer of await Promise.all(refused)) expect(answer).toEqual({ error: 'provider_not_allowed' })
  }
  const leaving = Array.from({ length: 30 }, async (_, n) => {
    const ending = new AbortController()
    const call = app.send(CHAT_ROUTE, CHAT, { signal: ending.signal })
    // Waits of 0 to 9 ms, three calls for each, so that apps leave at different stages of a call.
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
  const { gateway, provider, arrived, connect } = await aGateway({ auditLedger: createGatewayAuditLedger(disk) })
  const app = await connect()
  const goOn = disk.holdUp()
  // These calls are answered, but their records can't be written yet. In the second case the four
  // of them thereby keep all places of the connection.
  for (let n = 0; n < before; n++) await (await app.send(path, CHAT)).text()

  // Taken before the calls that are given up, so that the last line can tell whether one of them
  // got through to the provider.
  const asked = provider.requests.length
  const leaving = new AbortController()
  const calls = Array.from({ length: 20 }, () => app.send(path, CHAT, { signal: leaving.signal }).catch(() => {}))
  await expect.poll(() => arrived).toHaveLength(before + 20)
  leaving.abort()
  await Promise.all(calls)
  // Only once every abandoned request is seen as closed may the disk go on. A call that still
  // looked alive could otherwise be served.
  await expect.poll(() => arrived.slice(before).every(({ destroyed }) => destroyed)).toBe(true)
  goOn()
  expect((await app.send(CHAT_ROUTE, CHAT)).status).toBe(200)
  // The records are those of the earlier calls and of the last one, 17 or 5. The 20 that left add
  // none.
  await expect.poll(() => [gateway.auditStatus().state, gateway.activity().length]).toEqual(['ready', before + 1])
  expect(provider.requests).toHaveLength(asked + 1)
})
