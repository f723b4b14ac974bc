/*
 * Feeds made-up answers through a usage meter in small chunks and compares what it has gathered.
 * Counts come back in the meter's `fields`, while model, tokens, cost and terms are written into
 * the call object that it was handed. The path decides which provider and route the meter assumes,
 * and so which events count as the end and as the final usage. Two tables then tell when a charge
 * can be settled and when it stays open.
 */
import { expect, it } from 'vitest'
import type { GatewayCallUsage } from '../call-usage.ts'
import { pinnedTarget } from './pinned-target.ts'
import { MAX_BODY } from './strict-json.ts'
import { createUsageMeter } from './usage-meter.ts'

/**
 * Its nine bytes make base64 without "=" at the end. The pattern for model names would refuse that
 * sign by itself, and the check for forms of the key would go untested.
 */
const KEY = 'sk-secret'

/**
 * A text is sent as it stands, so that a case can hold "[DONE]" or broken JSON. Objects are
 * serialized first.
 */
type Answer = object | string | (object | string)[]

/** Meters an answer: a list is a stream of events, anything else a whole body. */
function metered(path: string, answer: Answer, chunkBytes = 7) {
  const call: GatewayCallUsage = { model: null, tokens: null, cost: null }
  const isEventStream = Array.isArray(answer)
  const text = (part: object | string) => (typeof part === 'string' ? part : JSON.stringify(part))
  const bytes = Buffer.from(isEventStream ? answer.map((event) => `data: ${text(event)}\n\n`).join('') : text(answer))

  const meter = createUsageMeter(KEY, call, isEventStream, pinnedTarget(path))
  // Seven bytes are less than any event here, so lines arrive in pieces that the meter has to join
  // again.
  for (let from = 0; from < bytes.length; from += chunkBytes) meter.push(bytes.subarray(from, from + chunkBytes))
  // A whole body is parsed only at the end, so nothing may be read from the meter before this.
  meter.end()
  return { complete: meter.complete, fields: meter.fields, call }
}

/**
 * Its single output token is provisional. The final number comes with the `message_delta` event.
 */
const start = {
  type: 'message_start',
  message: {
    model: 'claude-opus-4-5',
    usage: { input_tokens: 10, output_tokens: 1, cache_creation_input_tokens: null, cache_read_input_tokens: 4 },
  },
}
const delta = { type: 'message_delta', usage: { output_tokens: 50, cache_read_input_tokens: null } }
const stop = { type: 'message_stop' }
const chatUsage = { choices: [], usage: { prompt_tokens: 3, completion_tokens: 4, total_tokens: 7 } }
const completed = { type: 'response.completed', response: { usage: { input_tokens: 3, output_tokens: 4 } } }

it('reads what a stream of Anthropic’s reports', () => {
  const fields = {
    input_tokens: 10,
    output_tokens: 50,
    cache_creation_input_tokens: null,
    cache_read_input_tokens: 4,
  }
  // Without a `total_tokens`, the sum is 10 input and 50 output tokens. The 4 from the cache
  // aren't added.
  const call = { model: 'claude-opus-4-5', tokens: 60, cost: null }
  expect(metered('/anthropic/messages', [start, delta, stop])).toEqual({ complete: true, fields, call })
})

it('reads what a whole answer reports', () => {
  const usage = {
    prompt_tokens: 30,
    completion_tokens: 4,
    total_tokens: 34,
    prompt_tokens_details: { cached_tokens: 20 },
    completion_tokens_details: null,
    cost: 0,
    cost_details: { upstream_inference_cost: 0.25 },
  }
  // The 34 tokens are the reported total. A cost of 0 is a report too, and must not be left as
  // null.
  expect(metered('/openrouter/chat/completions', { model: 'openai/gpt-5-mini', usage })).toEqual({
    complete: true,
    fields: { prompt_tokens: 30, completion_tokens: 4, prompt_cached_tokens: 20 },
    call: { model: 'openai/gpt-5-mini', tokens: 34, cost: 0, upstreamInferenceCost: 0.25 },
  })
})

it('reads what may raise the price', () => {
  const usage = {
    input_tokens: 9,
    output_tokens: 4,
    input_tokens_details: {
      cache_write_tokens: 7,
      cache_write_tokens_details: { ttl_12h_tokens: 5, ttl_30m_tokens: 2 },
    },
    output_tokens_details: { reasoning_tokens: 4 },
  }
  const events = [
    { type: 'response.created', response: { service_tier: 'auto', usage: null } },
    { type: 'response.completed', response: { service_tier: 'priority', usage } },
  ]
  // The 7 lie one level inside the usage, the 5 and the 2 two levels, and each gets a name of its
  // own.
  const written = { input_written_tokens: 7, written_12h_tokens: 5, written_30m_tokens: 2 }
  expect(metered('/openai/responses', events)).toMatchObject({
    fields: { input_tokens: 9, output_tokens: 4, ...written },
    call: { terms: { service_tier: 'priority' } },
  })
  // A web search is counted under a name that the meter doesn't know. That sets `hasOtherCounts`,
  // as the counts it knows don't tell the whole use.
  const searched = { ...delta.usage, server_tool_use: { web_search_requests: 1 }, speed: 'fast', inference_geo: 'us' }
  expect(metered('/anthropic/messages', { usage: searched })).toMatchObject({
    fields: { hasOtherCounts: true },
    call: { terms: { speed: 'fast', inference_geo: 'us' } },
  })
})

it('keeps the largest counts of a stream', () => {
  const report = (count: number, cost: number) => ({
    usage: { completion_tokens: count, total_tokens: count, cost, input_tokens_details: { cached_tokens: count } },
  })
  // The largest report stands in the middle, so keeping either the first or the last one would
  // fail.
  const { fields, call } = metered('/openrouter/chat/completions', [report(2, 0.1), report(9, 0.5), report(3, 0.2)])
  expect(fields).toEqual({ completion_tokens: 9, input_cached_tokens: 9 })
  expect(call).toMatchObject({ tokens: 9, cost: 0.5 })
})

// Each case has an end and a final usage that fit its route, and nothing unreadable. Events such
// as null or 5 are valid JSON without usage, so they do no harm.
it.each<[string, string, Answer]>([
  ['a chat with its usage and its end', '/openai/chat/completions', [{ usage: null }, chatUsage, '[DONE]']],
  ['a chat with events of no use', '/openai/chat/completions', ['null', '5', { message: 'x' }, chatUsage, '[DONE]']],
  ['a finished response', '/openai/responses', [{ type: 'response.created', response: { usage: null } }, completed]],
  ['a response cut at its output limit', '/openai/responses', [{ ...completed, type: 'response.incomplete' }]],
  ['a message', '/anthropic/messages', [start, delta, stop]],
  ['a whole message', '/anthropic/messages', { usage: { input_tokens: 1, output_tokens: 2 } }],
])('can settle the charge for %s', (_what, path, answer) => {
  expect(metered(path, answer).complete).toBe(true)
})

const chat = '/openai/chat/completions'
/**
 * Changes one thing in a usage that would otherwise settle the charge, so only that change can
 * leave it open.
 */
const withUsage = (changes: object) => ({ usage: { ...chatUsage.usage, ...changes } })

// The cases lack the end, lack the final usage, or hold something unreadable. The last can't be
// made good: the valid usage that follows a broken event leaves the charge open all the same.
it.each<[string, string, Answer]>([
  ['a message with provisional counts only', '/anthropic/messages', [start, stop]],
  ['a message without its start', '/anthropic/messages', [delta, stop]],
  ['a message without its end', '/anthropic/messages', [start, delta]],
  ['a message that ends like a chat', '/anthropic/messages', [start, delta, '[DONE]']],
  ['a response that reports like a chat', '/openai/responses', [chatUsage, { type: 'response.completed' }]],
  ['a chat without usage', chat, [{ choices: [] }, '[DONE]']],
  ['a chat without its end', chat, [chatUsage]],
  ['a whole answer without usage', chat, { choices: [] }],
  ['half an answer', chat, JSON.stringify(chatUsage).slice(0, -1)],
  ['an answer of null', chat, 'null'],
  ['an event that is no JSON', chat, ['{"usage":', chatUsage, '[DONE]']],
  ['a negative count', chat, withUsage({ prompt_tokens: -1 })],
  ['half a token', chat, withUsage({ input_tokens: 0.5 })],
  ['a count as a text', chat, withUsage({ prompt_tokens_details: { cached_tokens: '1' } })],
  ['details that are a list', chat, withUsage({ prompt_tokens_details: [] })],
  ['usage that is a list', chat, [{ usage: [] }, chatUsage, '[DONE]']],
  ['usage that is a number', chat, [{ usage: 5 }, chatUsage, '[DONE]']],
])('leaves a charge open after %s', (_what, path, answer) => {
  expect(metered(path, answer).complete).toBe(false)
})

it.each<[string, (padding: string) => Answer]>([
  ['a body', (padding) => ({ ...chatUsage, padding })],
  ['an event', (padding) => [{ padding }, chatUsage, '[DONE]']],
])('gives up on %s of more than a megabyte, and on nothing after it', (_what, answer) => {
  // Half a megabyte of padding fits together with the rest. A full megabyte is over the limit as
  // soon as anything stands beside it.
  expect(metered(chat, answer('x'.repeat(MAX_BODY / 2)), 65_536).complete).toBe(true)
  const long = metered(chat, answer('x'.repeat(MAX_BODY)), 65_536)
  expect(long.complete).toBe(false)
  // In a stream only the long line is dropped, so the 7 tokens of the next event still count. A
  // body is a single piece, and nothing of it is left.
  expect(long.call.tokens).toBe(Array.isArray(answer('')) ? 7 : null)
})

it('takes no part of a long event for another event', () => {
  const chunkBytes = 65_536
  // With the first "data: ", the padding fills exactly 17 chunks: 16 reach the limit and the 17th
  // exceeds it. The 18th then begins with "data: " like a new event, and must still be dropped
  // because its line hasn't ended.
  const padding = 'x'.repeat(MAX_BODY + chunkBytes - 'data: '.length)
  const event = `${padding}data: ${JSON.stringify(chatUsage)}`
  expect(metered(chat, [event], chunkBytes).call.tokens).toBeNull()
})

// A name may have 100 characters, the first of them a letter or a digit. The last three would fit
// that pattern, and are turned down only because they contain a form of the key.
it.each([
  ['openai/gpt-5.1:free', 'openai/gpt-5.1:free'],
  ['m'.repeat(100), 'm'.repeat(100)],
  ['m'.repeat(101), null],
  ['a model', null],
  ['-model', null],
  ['', null],
  [7, null],
  [`model-${KEY}`, null],
  [`model-${Buffer.from(KEY).toString('hex')}`, null],
  [`model-${Buffer.from(KEY).toString('base64')}`, null],
])('notes the model %j as %j', (model, noted) => {
  expect(metered(chat, { model }).call.model).toBe(noted)
})
