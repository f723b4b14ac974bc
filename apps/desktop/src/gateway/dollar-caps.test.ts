import { expect, it } from 'vitest'
import { aCloudAdmission } from '../cloud-tickets/admission/test/a-cloud-admission.ts'
import { aDearProvider } from './test/a-dear-provider.ts'
import { aGateway, CHAT_ROUTE, MESSAGES } from './test/a-gateway.ts'

const RESPONSES = '/openai/responses'
const messages = [{ role: 'user', content: 'Who are you? '.repeat(300) }]
const input = messages
const limits = { max_tokens: 1000 }

type Account = Parameters<typeof aDearProvider>[0]

/** Calls until nothing more is allowed, and returns what it was told then. */
async function callOn(send: () => Promise<Response>): Promise<unknown> {
  for (;;) {
    const answer = await send()
    const body = await answer.json()
    if (!answer.ok) return body.error
  }
}

// biome-ignore format: a table reads by its columns
const CALLS: [string, string, object, Account?][] = [
  ['a chat',                         CHAT_ROUTE, { model: 'gpt-5', messages, ...limits }],
  ['a dated model',                  CHAT_ROUTE, { model: 'gpt-4o-2024-05-13', messages, ...limits }],
  ['a prompt that is cached',        CHAT_ROUTE, { model: 'gpt-5.6-sol', messages, ...limits }],
  ['one that is cached for longer',  RESPONSES,  { model: 'gpt-6.2-astra', input, max_output_tokens: 1000, prompt_cache_options: { ttl: '12h' } }],
  ['a part that is cached longer',   RESPONSES,  { model: 'gpt-6.2-astra', max_output_tokens: 1000, input: [{ role: 'user', content: [
                                                   { type: 'input_text', text: 'Hi', prompt_cache_breakpoint: { mode: 'explicit', ttl: '12h' } }] }] }],
  ['a message that is cached',       MESSAGES,   { model: 'claude-opus-5', messages, ...limits, cache_control: { type: 'ephemeral', ttl: '1h' } }],
]

it.each(CALLS)('never lets an app spend more than its cap on %s', async (_what, path, body) => {
  const { gateway, provider, connect } = await aGateway()
  const { answer, charged } = aDearProvider()
  provider.answer = answer
  const app = await connect({ dailySpendCents: 100 })
  expect(await callOn(() => app.send(path, body))).toBe('spend_cap_reached')
  expect(charged.dollars).toBeLessThanOrEqual(1)
  expect(gateway.apps()).toMatchObject([{ spentTodayNanos: Math.round(charged.dollars * 1e9) }])
})

// biome-ignore format: a table reads by its columns
const DEARER: [string, string, object, Account][] = [
  ['whose account has all calls answered faster', CHAT_ROUTE, { model: 'gpt-5.6-sol', messages, max_tokens: 20_000 },    { tier: 'priority' }],
  ['whose account has chosen a region',           MESSAGES,   { model: 'claude-opus-5', messages, max_tokens: 64_000 },  { region: 'us' }],
  ['that count far more than was sent',           CHAT_ROUTE, { model: 'gpt-5.6-sol', messages, ...limits },             { storedTokens: 200_000 }],
  ['that count more than has a listed price',     RESPONSES,  { model: 'gpt-5.6-sol', input, max_output_tokens: 1000 },  { storedTokens: 900_000 }],
]

it.each(DEARER)('counts all that calls cost %s, and stops the app that day', async (_what, path, body, account) => {
  const { gateway, provider, connect } = await aGateway()
  const { answer, charged } = aDearProvider(account)
  provider.answer = answer
  const app = await connect({ dailySpendCents: 500 })
  expect(await callOn(() => app.send(path, body))).toBe('spend_cap_reached')
  expect(charged.dollars).toBeLessThan(5 + charged.most)
  const [{ spentTodayNanos }] = gateway.apps() as unknown as [{ spentTodayNanos: number }]
  expect(spentTodayNanos).toBe(Math.min(500 * 1e7, Math.round(charged.dollars * 1e9)))
})

it.each(DEARER)('ends a ticket whose total is spent by calls %s', async (_what, path, body, account) => {
  const { answers, issue } = await aCloudAdmission()
  const { answer, charged } = aDearProvider(account)
  answers.toCalls = answer
  const { model } = body as { model: string }
  const provider = path === MESSAGES ? 'anthropic' : 'openai'
  const ticket = await issue(provider, { models: [model], dailyCents: 500, lifetimeCents: 500 })
  expect(await callOn(() => ticket.send({ path, body }))).toMatch(/^(spend_cap|lifetime_limit)_reached$/)
  expect(charged.dollars).toBeLessThan(5 + charged.most)
  expect(ticket.view().spentTotalNanos).toBe(Math.min(500 * 1e7, Math.round(charged.dollars * 1e9)))
})
