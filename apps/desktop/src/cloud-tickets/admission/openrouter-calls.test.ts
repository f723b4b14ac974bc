/*
 * Runs calls to OpenRouter through a whole admission and looks at what a ticket is charged. Each
 * test issues a ticket, sends requests as its agent would, and shapes the far end through
 * `answers.toCalls` for the calls and `keyInfo` for what is said of the key. Amounts on tickets
 * and in the activity are in nanos, billionths of a dollar, while `keyInfo` and the costs in
 * answers are in dollars. A call is recorded after its answer has left, so the tests poll the
 * activity before they look at the ticket.
 */
import type { ServerResponse } from 'node:http'
import OpenAI from 'openai'
import type { ChatCompletionMessageParam } from 'openai/resources'
import { expect, it } from 'vitest'
import { answerAsProvider } from '../../gateway/test/provider-answers.ts'
import { aCloudAdmission, TO_OPENROUTER } from './test/a-cloud-admission.ts'

const { path, body } = TO_OPENROUTER
const CEILING = { max_price: { prompt: 0.25, completion: 2 } }
const lengthSent = JSON.stringify({ ...body, usage: { include: true }, provider: CEILING }).length
/**
 * What is set aside for a call until its cost is known, in nanos. Prices are per million tokens,
 * so 0.25 dollars makes 250 nanos a token and 2 dollars makes 2000. Each character of the body as
 * it goes out, with `usage` and `provider` added, counts as a prompt token, and the 1000 is the
 * body's `max_tokens`. That comes to a little over 6,000,000 nanos, about 0.006 dollars.
 */
const HELD = (lengthSent + 16_000) * 250 + 1000 * 2000

/** An answer that says only what the call has cost. */
const answerWith = (usage: object) => (_request: unknown, response: ServerResponse) =>
  response
    .writeHead(200, { 'content-type': 'application/json' })
    .end(JSON.stringify({ choices: [], usage: { prompt_tokens: 5, completion_tokens: 5, ...usage } }))

it('has OpenRouter report its charge and keep to the listed price, whatever the agent asks for', async () => {
  const { gateway, callsReceived, issue } = await aCloudAdmission()
  const ticket = await issue('openrouter')
  const own = { usage: { include: false }, provider: { max_price: { prompt: 99 }, order: ['dearest'] } }
  // `body` has neither `usage` nor `provider`, so the agent's own values do reach the gateway. The
  // comparison below is exact, so it also fails if `order` gets through.
  expect((await ticket.send({ path, body: { ...own, ...body } })).status).toBe(200)
  expect(JSON.parse(callsReceived()[0]!.body)).toEqual({ ...body, usage: { include: true }, provider: CEILING })
  await expect.poll(() => gateway.activity()).toMatchObject([{ reason: 'spend_settled', cost: 1_250_000 }])
  expect(ticket.view().spentTotalNanos).toBe(1_250_000)
})

// The first case reports 0.002 dollars under `upstream_inference_cost`, which makes 2e6 nanos
// although `cost` itself is 0. In the last, 1 dollar is far above the 0.006 or so that was held.
// The ticket is then charged no more than `HELD`, but it is suspended.
it.each<[string, object, number, string, string | null]>([
  [
    'what its own provider has charged',
    { cost: 0, cost_details: { upstream_inference_cost: 0.002 } },
    2e6,
    'spend_settled',
    null,
  ],
  ['all that was held when nobody says what it has cost', {}, HELD, 'cloud_overrun', 'cost_unknown'],
  ['all that was held when it has cost more', { cost: 1 }, HELD, 'cloud_overrun', 'overrun'],
])('charges a ticket with %s', async (_what, usage, spentTotalNanos, reason, suspended) => {
  const { admission, gateway, answers, issue } = await aCloudAdmission()
  const ticket = await issue('openrouter')
  answers.toCalls = answerWith(usage)
  const answer = await ticket.send(TO_OPENROUTER)
  // The agent still gets its answer whole when the charge then suspends the ticket. It is the next
  // request that meets the 401.
  expect((await answer.json()).choices).toEqual([])
  await expect.poll(() => gateway.activity()).toMatchObject([{ status: 200, reason }])
  expect(ticket.view()).toMatchObject({ suspended, spentTotalNanos })
  expect(admission.isLive(ticket.id)).toBe(suspended === null)
  const next = await ticket.send(TO_OPENROUTER)
  expect(next.status).toBe(suspended ? 401 : 200)
})

// The first call costs 1,250,000 nanos, so a key that stood at 1.5 dollars should now stand at
// 1.50125. A millionth of a dollar more, 1.501251, still passes, and 1.501251002 is just beyond
// that. A limit of 21 dollars exceeds the ticket's 2000 cents, but refusing it leaves the ticket
// unsuspended.
it.each<[string, object, number, string, string | null]>([
  ['was used elsewhere', { usage: 1.501251002 }, 403, 'ticket_suspended', 'usage_mismatch'],
  ['may spend more now', { limit: 21 }, 403, 'openrouter_key_limit_too_high', null],
  ['was used for just this ticket', { usage: 1.501251 }, 200, '', null],
])('judges the key anew with each call: one that %s', async (_what, changes, status, code, suspended) => {
  const { gateway, callsReceived, keyInfo, issue } = await aCloudAdmission()
  const ticket = await issue('openrouter')
  await (await ticket.send(TO_OPENROUTER)).text()
  await expect.poll(() => gateway.activity()).toHaveLength(1)
  const before = ticket.view().spentTotalNanos
  Object.assign(keyInfo, changes)
  const answer = await ticket.send(TO_OPENROUTER)
  expect([answer.status, (await answer.json()).error ?? '']).toEqual([status, code])
  await expect.poll(() => gateway.activity()).toHaveLength(2)
  // The question about the key is a GET and isn't counted here, so a refused call shows as one
  // that never reached the provider.
  expect(callsReceived()).toHaveLength(status === 200 ? 2 : 1)
  expect(ticket.view()).toMatchObject({ suspended, spentTotalNanos: status === 200 ? 2 * before : before })
})

type Setup = Awaited<ReturnType<typeof aCloudAdmission>>

// The lock case needs its order: the calls are aborted while the vault is locked, and the vault is
// open again before `resume` lets the ticket be used below.
it.each<[string, (setup: Setup, agent: AbortController) => unknown]>([
  ['the agent has left', (_setup, agent) => agent.abort()],
  ['a lock has paused it', ({ admission, vault }) => [vault.lock(), admission.abortAll(), vault.unlock('ada')]],
])('goes on with a ticket after %s in the middle of an answer, and charges all that was held', async (_what, cut) => {
  const setup = await aCloudAdmission()
  const { admission, gateway, answers, keyInfo, issue } = setup
  const ticket = await issue('openrouter')
  const { toCalls } = answers
  answers.toCalls = (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {}\n\n')
    // The answer never ends by itself, so what breaks it off can only be `cut`.
    return new Promise(() => {})
  }
  const agent = new AbortController()
  const answer = await ticket.send(TO_OPENROUTER, { signal: agent.signal })
  cut(setup, agent)
  await expect(answer.text()).rejects.toThrow()
  await expect.poll(() => gateway.activity()).toMatchObject([{ reason: 'spend_unsettled', cost: null }])
  admission.resume()
  answers.toCalls = toCalls
  expect(ticket.view().spentTotalNanos).toBe(HELD)

  // What OpenRouter has charged for it, at the most.
  keyInfo.usage = 1.5 + HELD / 1e9
  // The lost call may have cost anything up to `HELD`, so a key that has grown by exactly that
  // much is still accepted. With this call's 0.00125 dollars the key can stand at about 1.507 at
  // most, which is why 1.6 suspends the ticket.
  expect((await ticket.send(TO_OPENROUTER)).status).toBe(200)
  keyInfo.usage = 1.6
  expect(await (await ticket.send(TO_OPENROUTER)).json()).toEqual({ error: 'ticket_suspended' })
})

// A call keeps its place until it is recorded, which is after its answer has left. The three quick
// calls therefore pass only because each may wait for the one before it, here for up to
// `placeWaitMs`.
it('makes one call after the other, so that each is settled before the next', async () => {
  const { answers, callsReceived, issue } = await aCloudAdmission({ placeWaitMs: 3000 })
  const ticket = await issue('openrouter')
  // An agent that has its answer may call again at once.
  for (let n = 0; n < 3; n++) expect((await ticket.send(TO_OPENROUTER)).status).toBe(200)
  answers.toCalls = () => new Promise(() => {})
  // This call stays open until the server closes at the end of the test. Its failure then has to
  // be caught, or it would count as an unhandled rejection.
  void ticket.send(TO_OPENROUTER).catch(() => {})
  // The last request may go out only once the fourth has reached the provider and so holds the one
  // place.
  await expect.poll(() => callsReceived()).toHaveLength(4)
  expect(await (await ticket.send(TO_OPENROUTER)).json()).toEqual({ error: 'gateway_busy' })
})

it("lets OpenAI's library send back the answers that it has read", async () => {
  const { answers, port, issue } = await aCloudAdmission()
  // What the app has asked for may look like a part that costs more than its text.
  const text = '{"type":"image","video":"none"}'
  answers.toCalls = (request, response) => answerAsProvider(request, response, { text })
  const { bearer } = await issue('openrouter')
  // Without retries, a refusal shows at once instead of being sent again by the library.
  const openai = new OpenAI({ baseURL: `http://127.0.0.1:${port}/openrouter`, apiKey: bearer, maxRetries: 0 })

  const messages: ChatCompletionMessageParam[] = [{ role: 'user', content: 'Who are you?' }]
  const schema = { name: 'invoice', schema: { type: 'object' } }
  const asked = { ...body, messages, response_format: { type: 'json_schema', json_schema: schema } } as const
  const readAnswers = [
    () => openai.chat.completions.parse(asked),
    () => openai.chat.completions.stream(asked).finalChatCompletion(),
    () => openai.chat.completions.parse(asked),
  ]
  // `asked` holds this same array, so each request carries the answers read before it, with the
  // fields that the library adds, such as `parsed`. The third request sends back one answer from
  // `parse` and one from `stream`.
  for (const read of readAnswers) messages.push((await read()).choices[0]!.message)
  expect(messages[2]).toMatchObject({ role: 'assistant', content: text, parsed: JSON.parse(text) })
})
