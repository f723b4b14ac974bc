/*
 * Sends calls through the gateway and through cloud tickets to a provider that adds up in dollars
 * what it charges, and holds that sum against the caps. Calls go out until one is refused;
 * `charged` is then compared with the cap in cents, and in places with the spending reported in
 * nanos, where a cent is 1e7 nanos. Where the price can be foreseen the cap holds exactly. Where
 * an account turns out dearer, the bound is the cap plus `charged.most`, the margin of a single
 * call. The last test looks at expiry instead of money.
 */
import type { ServerResponse } from 'node:http'
import { expect, it, vi } from 'vitest'
import { aCloudAdmission } from '../cloud-tickets/admission/test/a-cloud-admission.ts'
import { aDearProvider } from './test/a-dear-provider.ts'
import { aGateway, CHAT_ROUTE, MESSAGES } from './test/a-gateway.ts'

const RESPONSES = '/openai/responses'
/**
 * 13 characters 300 times make a prompt of 3900 characters, so that the input has a price worth
 * counting too.
 */
const messages = [{ role: 'user', content: 'Who are you? '.repeat(300) }]
const input = messages
const limits = { max_tokens: 1000 }

type Account = Parameters<typeof aDearProvider>[0]

/** Calls until nothing more is allowed, and returns what it was told then. */
async function callOn(send: () => Promise<Response>): Promise<unknown> {
  for (;;) {
    const answer = await send()
    // The body is read to its end before the next call goes out, so these calls never overlap.
    // Only a refusal ends the loop; if none came, the test would run into its timeout.
    const body = await answer.text()
    if (!answer.ok) return JSON.parse(body).error
  }
}

// biome-ignore format: a table reads by its columns
const CALLS: [string, string, object][] = [
  ['a chat',                         CHAT_ROUTE, { model: 'gpt-5', messages, ...limits }],
  ['a dated model',                  CHAT_ROUTE, { model: 'gpt-4o-2024-05-13', messages, ...limits }],
  ['a prompt that is cached',        CHAT_ROUTE, { model: 'gpt-5.6-sol', messages, ...limits }],
  ['one that is cached for longer',  RESPONSES,  { model: 'gpt-6.2-astra', input, max_output_tokens: 1000, prompt_cache_options: { ttl: '12h' } }],
  ['a part that is cached longer',   RESPONSES,  { model: 'gpt-6.2-astra', max_output_tokens: 1000, input: [{ role: 'user', content: [
                                                   { type: 'input_text', text: 'Hi', prompt_cache_breakpoint: { mode: 'explicit', ttl: '12h' } }] }] }],
  ['a message that is cached',       MESSAGES,   { model: 'claude-opus-5', messages, ...limits, cache_control: { type: 'ephemeral', ttl: '1h' } }],
]

// 100 cents are 1 dollar, and the bound has no margin: a call whose price might not fit any more
// has to be refused, not charged and noticed later.
it.each(CALLS)('never lets an app spend more than its cap on %s', async (_what, path, body) => {
  const { gateway, provider, connect } = await aGateway()
  const { answer, charged } = aDearProvider()
  provider.answer = answer
  const app = await connect({ dailySpendCents: 100 })
  expect(await callOn(() => app.send(path, body))).toBe('spend_cap_reached')
  expect(charged.dollars).toBeLessThanOrEqual(1)
  // Polled, as the final figure may be booked only after the app has read its last answer.
  await expect.poll(() => gateway.apps()).toMatchObject([{ spentTodayNanos: Math.round(charged.dollars * 1e9) }])
})

// biome-ignore format: a table reads by its columns
const DEARER: [string, string, object, Account][] = [
  ['an account that has all answered faster', CHAT_ROUTE, { model: 'gpt-5.6-sol', messages, max_tokens: 20_000 },    { tier: 'priority' }],
  ['an account that has chosen a region',     MESSAGES,   { model: 'claude-opus-5', messages, max_tokens: 64_000 },  { region: 'us' }],
  ['far more counted than was sent',          CHAT_ROUTE, { model: 'gpt-5.6-sol', messages, ...limits },             { storedTokens: 200_000 }],
  ['more counted than there are prices for',  RESPONSES,  { model: 'gpt-5.6-sol', input, max_output_tokens: 1000 },  { storedTokens: 900_000 }],
]

// These accounts pay more than the request alone lets anyone foresee, so the call that crosses the
// cap shows it only by its final price. That one call is the margin; none may follow it.
it.each(DEARER)(
  'counts all that calls cost with %s, and stops the app that day',
  async (_what, path, body, account) => {
    const { gateway, provider, connect } = await aGateway()
    const { answer, charged } = aDearProvider(account)
    provider.answer = answer
    const app = await connect({ dailySpendCents: 500 })
    expect(await callOn(() => app.send(path, body))).toBe('spend_cap_reached')
    expect(charged.dollars).toBeLessThan(5 + charged.most)
    // The spending shown stops at the cap. If 5.3 dollars were charged, that would be
    // 5_300_000_000 nanos, but the app shows 500 * 1e7 = 5_000_000_000.
    const spentTodayNanos = Math.min(500 * 1e7, Math.round(charged.dollars * 1e9))
    await expect.poll(() => gateway.apps()).toMatchObject([{ spentTodayNanos }])
  },
)

it('tells the owner which call has cost more than was left, and how much', async () => {
  const { gateway, provider, connect } = await aGateway()
  provider.answer = aDearProvider({ storedTokens: 200_000 }).answer
  const app = await connect({ dailySpendCents: 100 })
  // Made into a string here because its length goes into the expected cost.
  const body = JSON.stringify({ model: 'gpt-5.6-sol', messages, ...limits })
  await (await app.send(CHAT_ROUTE, body)).text()
  // 215_000 * 5000 is 1_075_000_000, which alone is more than the cap of 100 * 1e7 =
  // 1_000_000_000. So the first call already uses up the day: it keeps its status 200, and the
  // next one gets 429.
  const cost = (body.length + 215_000) * 5000 + 1000 * 20_000
  await expect.poll(() => gateway.activity()).toMatchObject([{ status: 200, reason: 'spend_cap_reached', cost }])
  expect((await app.send(CHAT_ROUTE, body)).status).toBe(429)
})

it('stops an app in time whose account is dearer, also when its answers have no counts', async () => {
  const { provider, connect } = await aGateway()
  const { answer, charged } = aDearProvider({ tier: 'priority' })
  provider.answer = answer
  const app = await connect({ dailySpendCents: 500 })
  const body = { model: 'gpt-5.6-sol', messages, max_tokens: 20_000, stream: true }
  expect(await callOn(() => app.send(CHAT_ROUTE, body))).toBe('spend_cap_reached')
  // Without this, a gateway that refused the very first call would pass as well, since 0 dollars
  // are below any bound.
  expect(charged.calls).toBeGreaterThan(1)
  expect(charged.dollars).toBeLessThan(5 + charged.most)
})

it.each(DEARER)('ends a ticket whose total is spent, with %s', async (_what, path, body, account) => {
  const { answers, issue } = await aCloudAdmission()
  const { answer, charged } = aDearProvider(account)
  answers.toCalls = answer
  // The ticket is issued for just the model and provider of the call, so that a refusal can only
  // come from the money.
  const { model } = body as { model: string }
  const provider = path === MESSAGES ? 'anthropic' : 'openai'
  const ticket = await issue(provider, { models: [model], dailyCents: 500, lifetimeCents: 500 })
  // Both limits are 500 cents, so either of them may be the one that is named.
  expect(await callOn(() => ticket.send({ path, body }))).toMatch(/^(spend_cap|lifetime_limit)_reached$/)
  expect(charged.dollars).toBeLessThan(5 + charged.most)
  const spentTotalNanos = Math.min(500 * 1e7, Math.round(charged.dollars * 1e9))
  await expect.poll(() => ticket.view()).toMatchObject({ spentTotalNanos })
})

/** Asks four times at once, again and again, until each of the four is told that nothing is left. */
async function callOnAtOnce(send: () => Promise<Response>) {
  const callOnAgain = async (): Promise<void> => {
    const answer = await send()
    await answer.text()
    // A refusal with `retry-after` is not final: money that is held for a call still under way may
    // come free again. The loop asks again at once and stops only at a refusal without that
    // header.
    if (answer.ok || answer.headers.get('retry-after')) return callOnAgain()
  }
  await Promise.all(Array.from({ length: 4 }, callOnAgain))
}

/**
 * At the 20_000 nanos per output token reckoned with above, 50_000 tokens come to a dollar, so
 * each call takes a large part of a 5 dollar cap.
 */
const DEAR_CALL = { model: 'gpt-5.6-sol', messages, max_tokens: 50_000 }

it('lets only one of several calls at once go beyond a cap, whatever the account makes of prices', async () => {
  const { provider, connect } = await aGateway()
  const { answer, charged } = aDearProvider({ tier: 'priority' })
  provider.answer = answer
  const app = await connect({ dailySpendCents: 500 })
  await callOnAtOnce(() => app.send(CHAT_ROUTE, DEAR_CALL))
  // Four calls run at once, but the margin is that of one. If two could cross the cap together,
  // the sum could exceed it.
  expect(charged.dollars).toBeLessThan(5 + charged.most)
})

it('lets only one of several calls at once go beyond the total of a ticket', async () => {
  const { answers, issue } = await aCloudAdmission()
  const { answer, charged } = aDearProvider({ tier: 'priority' })
  answers.toCalls = answer
  const ticket = await issue('openai', { models: [DEAR_CALL.model], dailyCents: 500, lifetimeCents: 500 })
  await callOnAtOnce(() => ticket.send({ path: CHAT_ROUTE, body: DEAR_CALL }))
  expect(charged.dollars).toBeLessThan(5 + charged.most)
})

it('holds a cap against an app that leaves before any answer can tell its price', async () => {
  const { provider, connect } = await aGateway()
  const { answer, charged } = aDearProvider({ tier: 'priority' })
  const app = await connect({ dailySpendCents: 1000 })
  // Takes the provider's answer and drops it, so the call is charged while nothing of it reaches
  // the gateway.
  const unsent = { writeHead() {}, end() {} } as unknown as ServerResponse
  async function leave() {
    const leaving = new AbortController()
    // Set anew for each call, because each has its own signal to abort.
    provider.answer = (request) => {
      void answer(request, unsent)
      leaving.abort()
    }
    // The aborted call rejects and is replaced by an empty answer that is OK, so `callOn` goes on.
    // A refused call never reaches the provider, so nothing aborts it and its real answer ends the
    // loop.
    return app.send(CHAT_ROUTE, DEAR_CALL, { signal: leaving.signal }).catch(() => Response.json({}))
  }
  expect(await callOn(leave)).toBe('spend_cap_reached')
  expect(charged.dollars).toBeLessThan(10 + charged.most)
})

const AN_HOUR_MS = 3_600_000

it.each(['an app', 'a cloud ticket'])(
  'ends a call of %s at its expiry, also after a wait for another',
  async (kind) => {
    // Only the clock handed to the gateway reads this. Timers still run in real time.
    let now = Date.now()
    const expiresAt = now + AN_HOUR_MS
    const options = { clock: () => now, timeoutMs: AN_HOUR_MS }
    const answer = vi.fn<(request: unknown, response: ServerResponse) => void>()
    const { send, view }: { send(): Promise<Response>; view(): unknown } = await (kind === 'an app'
      ? anApp()
      : aTicket())

    async function anApp() {
      const { gateway, provider, connect } = await aGateway(options)
      provider.answer = answer
      const app = await connect({ dailySpendCents: 500, expiresAt })
      return { send: () => app.send(CHAT_ROUTE, DEAR_CALL), view: () => gateway.apps()[0] }
    }
    async function aTicket() {
      const { answers, issue } = await aCloudAdmission(options)
      answers.toCalls = answer
      const limits = { dailyCents: 500, lifetimeCents: 500, expiresAt }
      const ticket = await issue('openai', { models: [DEAR_CALL.model], ...limits })
      const send = () => ticket.send({ path: CHAT_ROUTE, body: DEAR_CALL })
      return { send, view: ticket.view }
    }

    const first = send()
    await expect.poll(() => answer).toHaveBeenCalledOnce()
    // Nothing has been answered yet, so this is what is set aside for a call beforehand. Twice as
    // much below shows that the second call is counted too while the first is still open.
    const { spentTodayNanos } = view() as { spentTodayNanos: number }
    const ended = vi.fn()
    const second = send().then(({ ok }) => ended(ok))
    await expect.poll(view).toMatchObject({ spentTodayNanos: 2 * spentTodayNanos })
    // The second call now has 50 ms left of its hour. Its limit has to be worked out after the
    // wait: a timer of `timeoutMs` set at its start would run for an hour, and the poll below
    // would give up long before.
    now = expiresAt - 50
    // Breaks off the provider's response to the first call, which ends the wait of the second.
    answer.mock.calls[0]![1].destroy()
    await first
    await expect.poll(() => ended).toHaveBeenCalledWith(false)
    await second
  },
)
