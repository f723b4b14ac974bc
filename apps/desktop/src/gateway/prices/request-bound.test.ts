/*
 * Pins what `quoteRequest` sets aside for calls to Anthropic and OpenAI, and which of two refusals
 * it gives: no price, or no usable output limit. Three helpers build a small request for one route
 * each and lay a case's changes over it. The tables hold finished quotes, so the tests themselves
 * only compare results.
 */
import { expect, it } from 'vitest'
import type { KeyProvider } from '../apps-and-providers.ts'
import { quoteRequest } from './request-bound.ts'

type Body = Record<string, unknown>

/**
 * A change wins over the defaults, even as undefined, which is how a case takes `max_tokens` away.
 * `bytes` is independent of what the request really measures.
 */
const toAnthropic = (request: Body, bytes = 4000) =>
  quoteRequest({
    provider: 'anthropic',
    route: 'messages',
    bytes,
    request: { model: 'claude-opus-4-5', max_tokens: 1000, ...request },
  })

/**
 * Unlike the other two helpers, this one sets no output limit. A chat that should get past that
 * check has to name its own.
 */
const toChat = (request: Body, bytes = 4000) =>
  quoteRequest({ provider: 'openai', route: 'chat/completions', bytes, request: { model: 'gpt-5', ...request } })

const toResponses = (request: Body, bytes = 4000) =>
  quoteRequest({
    provider: 'openai',
    route: 'responses',
    bytes,
    request: { model: 'gpt-5', max_output_tokens: 1000, ...request },
  })

/**
 * Wraps a text in so many lists: `nested(2)` is `[['text']]`. 64 levels still have a price, 65
 * don't.
 */
const nested = (levels: number): unknown => (levels ? [nested(levels - 1)] : 'text')

/**
 * Refused in a message or among the instructions, but accepted within the `input` of a tool call,
 * where it is only an argument.
 */
const picture = { type: 'image', source: { type: 'base64', data: 'AAAA' } }

// The bound counts a token for each byte and 16,000 more, at the dearest rate for input. For
// Claude Opus 4.5 that is 20,000 × 10,000 + 1000 × 25,000 = 225,000,000, and a tenth more in the
// USA. 84,000 bytes make 100,000 tokens, the last at low rates; one byte more moves the prompt and
// the answer to the high ones. Of two output limits, the larger counts: 20,000 × 1250 + 2000 ×
// 10,000 = 45,000,000.
it.each([
  ['a call to Anthropic', toAnthropic({}), 225_000_000],
  ['one answered in the USA', toAnthropic({ inference_geo: 'us' }), 247_500_000],
  ['one answered anywhere', toAnthropic({ inference_geo: 'global' }), 225_000_000],
  ['a dated model', toAnthropic({ model: 'claude-haiku-4-5-20251001', max_tokens: 4096 }, 2000), 56_480_000],
  ['the longest prompt at low rates', toAnthropic({ model: 'claude-haiku-5-5' }, 84_000), 20_500_000],
  ['a prompt at high rates', toAnthropic({ model: 'claude-haiku-5-5' }, 84_001), 102_501_000],
  ['a chat with two limits', toChat({ max_tokens: 500, max_completion_tokens: 2000 }), 45_000_000],
  ['the longest prompt that OpenAI has a price for', toResponses({}, 256_000), 350_000_000],
])('sets aside the most that %s can cost', (_call, quoted, reserveNanos) => {
  expect(quoted).toMatchObject({ ok: true, reserveNanos })
})

// These stand close to cases that are refused below. Null counts as left out for the fields named
// here, and an item without a role passes if it has a type, as `function_call_output` does.
// Thoughts need `encrypted_content` that isn't empty.
it.each([
  ['a tool that the app runs', toAnthropic({ tools: [{ name: 'read' }, { type: 'bash_20250124', name: 'bash' }] })],
  ['fields that are null', toAnthropic({ speed: null, tools: null, inference_geo: null, system: null })],
  ['the arguments of a tool call', toAnthropic({ messages: [{ type: 'tool_use', input: { ...picture, audio: 1 } }] })],
  ['a message whose other parts are null', toAnthropic({ messages: [{ type: null, image_url: null, source: null }] })],
  ['a source that is a text', toAnthropic({ messages: [{ type: 'search_result', source: 'https://example.com' }] })],
  ['64 levels', toAnthropic({ messages: nested(64) })],
  [
    'tools that Codex runs',
    toResponses({ tools: [{ type: 'function' }, { type: 'custom' }, { type: 'local_shell' }] }),
  ],
  [
    'tools that come with the conversation',
    toResponses({
      input: [{ type: 'additional_tools', tools: [{ type: 'function', parameters: { type: 'object' } }] }],
    }),
  ],
  ['encrypted thoughts', toResponses({ input: [{ type: 'reasoning', summary: [], encrypted_content: 'gAAAA' }] })],
  ['messages and calls', toResponses({ input: [{ role: 'user', content: 'Hi' }, { type: 'function_call_output' }] })],
  ['the usual tier', toResponses({ service_tier: 'default', n: 1, previous_response_id: null })],
])('prices a request with %s', (_what, quoted) => {
  expect(quoted).toMatchObject({ ok: true })
})

// An unknown model is reported before a missing output limit. `mcp_servers` is refused even as
// null, unlike `speed`. An item with neither type nor role only points to something stored, whose
// length the body doesn't show. 256,001 bytes make 272,001 tokens, one more than OpenAI's listed
// prices cover. The largest safe integer is itself a count, but no longer with the overhead on
// top.
it.each([
  ['an unknown model', toAnthropic({ model: 'claude-next' })],
  ['a model that an object has by itself', toAnthropic({ model: 'constructor' })],
  ['an unknown model and no output limit', toChat({ model: 'gpt-next' })],
  ['faster answers', toAnthropic({ speed: 'fast' })],
  ['servers that Anthropic calls', toAnthropic({ mcp_servers: null })],
  ['a search that Anthropic makes', toAnthropic({ tools: [{ type: 'web_search_20250305', name: 'web_search' }] })],
  ['a tool without a readable type', toAnthropic({ tools: [{ type: null }] })],
  ['a tool that is no object', toAnthropic({ tools: ['bash'] })],
  ['tools that are no list', toAnthropic({ tools: { type: 'custom' } })],
  ['a picture', toAnthropic({ messages: [{ role: 'user', content: [picture] }] })],
  ['a picture among the instructions', toAnthropic({ system: [picture] })],
  ['a picture in a result', toAnthropic({ messages: [{ type: 'tool_result', content: [{ type: 'Image' }] }] })],
  ['a file by its id', toAnthropic({ messages: [{ type: 'tool_use', input: {}, file_id: 'f' }] })],
  ['a source of another kind', toAnthropic({ messages: [{ source: [] }] })],
  ['a picture in an odd field', toAnthropic({ messages: JSON.parse('{"__proto__": {"type": "image"}}') })],
  ['65 levels', toAnthropic({ messages: nested(65) })],
  ['several answers', toChat({ max_tokens: 1, n: 2 })],
  ['a picture in a chat', toChat({ max_tokens: 1, messages: [{ content: [{ image_url: { url: 'data:' } }] }] })],
  ['a dearer tier', toResponses({ service_tier: 'priority' })],
  ['a search that OpenAI makes', toResponses({ tools: [{ type: 'function' }, { type: 'web_search' }] })],
  [
    'a search that comes with the conversation',
    toResponses({ input: [{ type: 'additional_tools', role: 'developer', tools: [{ type: 'web_search' }] }] }),
  ],
  [
    'thoughts that OpenAI has stored',
    toResponses({ input: [{ type: 'reasoning', id: 'rs_1', summary: [], encrypted_content: '' }] }),
  ],
  ['a tool that is null', toResponses({ tools: [null] })],
  ['an earlier answer', toResponses({ previous_response_id: 'resp_1' })],
  ['a stored conversation', toResponses({ conversation: 'conv_1' })],
  ['a stored prompt', toResponses({ prompt: { id: 'pmpt_1' } })],
  ['a stored item', toResponses({ input: [{ type: 'item_reference', id: 'msg_1' }] })],
  ['a stored item without its type', toResponses({ input: [{ role: 'user', content: 'Hi' }, { id: 'msg_1' }] })],
  ['a stored item whose type is null', toResponses({ input: [{ type: null, id: 'msg_1' }] })],
  ['a search in a chat', toChat({ max_tokens: 1, web_search_options: {} })],
  ['a predicted answer', toChat({ max_tokens: 1, prediction: { type: 'content', content: 'text' } })],
  ['a file among the instructions', toResponses({ instructions: [{ type: 'input_file' }] })],
  ['more text than OpenAI has prices for', toResponses({}, 256_001)],
  ['a length that is none', toAnthropic({}, -1)],
  ['a length beyond all numbers', toAnthropic({}, Number.MAX_SAFE_INTEGER)],
])('has no price for a request with %s', (_what, quoted) => {
  expect(quoted).toEqual({ ok: false, code: 'spend_unpriced' })
})

it.each<[KeyProvider, string]>([
  ['openai', 'embeddings'],
  ['openai', 'messages'],
  ['anthropic', 'chat/completions'],
  ['openrouter', 'chat/completions'],
])('has no price for %s %s', (provider, route) => {
  // One model from each provider's table, so that the refusal can't be put down to a model that
  // the provider doesn't know.
  for (const model of ['gpt-5', 'claude-opus-5', 'openai/gpt-5-mini']) {
    const call = { provider, route, bytes: 1, request: { model, max_tokens: 1 } }
    expect(quoteRequest(call)).toEqual({ ok: false, code: 'spend_unpriced' })
  }
})

// A limit that is no count isn't passed over because a good one stands beside it. Each route reads
// its own fields, so a chat's `max_completion_tokens` does nothing for Anthropic, nor `max_tokens`
// for a response. 1,000,001 is one above the most that is accepted.
it.each([
  ['nothing', toChat({})],
  ['null', toAnthropic({ max_tokens: null })],
  ['zero', toChat({ max_tokens: 0 })],
  ['a text', toChat({ max_tokens: '500' })],
  ['one good limit and one that is none', toChat({ max_tokens: 500, max_completion_tokens: 0.5 })],
  ['more than any model writes', toAnthropic({ max_tokens: 1_000_001 })],
  ["a chat's limit for Anthropic", toAnthropic({ max_tokens: undefined, max_completion_tokens: 500 })],
  ["a chat's limit for a response", toResponses({ max_output_tokens: undefined, max_tokens: 500 })],
])('asks for an output limit where a request names %s', (_limit, quoted) => {
  expect(quoted).toEqual({ ok: false, code: 'spend_needs_output_limit' })
})

// Each value sits in a list of its own, since `it.each` spreads a list into arguments and a bare
// `[]` would pass none. The answer is that there is no price, not that a limit is missing.
it.each([[null], [[]], ['text']])('has no price for a body that is %j', (request) => {
  const call = { provider: 'anthropic', route: 'messages', bytes: 1, request } as const
  expect(quoteRequest(call)).toEqual({ ok: false, code: 'spend_unpriced' })
})
