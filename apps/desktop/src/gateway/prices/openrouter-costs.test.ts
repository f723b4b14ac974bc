/*
 * Pins what is set aside for calls to OpenRouter, which calls get no price, and how dollars turn
 * into nano-dollars and back. Most cases go through `quote`, which lays its changes over a request
 * that has a price, so that a refusal comes from the change alone. The tables call it while the
 * tests are being collected, so an error thrown there stops the whole file and not one case.
 */
import { expect, it } from 'vitest'
import { openrouterProviderCeiling, openrouterReportedNanos, quoteCloudRequest } from './openrouter-costs.ts'
import { quoteRequest } from './request-bound.ts'

/**
 * The listed 250 and 2000 nano-dollars of the default model, each divided by 1000. The field is
 * compared as JSON, so the order of its keys counts too.
 */
const ceiling = { max_price: { prompt: 0.25, completion: 2 } }
const message = { role: 'user', content: [{ type: 'text', text: 'Hello' }] }

/**
 * Text that spells out an image, and the parsed copies beside it, must not pass for a picture.
 * With `images` added, the same answer has no price.
 */
const answer = {
  role: 'assistant',
  content: '{"type":"image"}',
  parsed: { type: 'image' },
  annotations: [{ type: 'url_citation', url_citation: { url: 'https://example.com' } }],
  reasoning_details: [{ type: 'reasoning.text', text: 'Hm', signature: 'c2ln' }],
  tool_calls: [{ type: 'function', function: { name: 'read', arguments: '{}', parsed_arguments: { video: 1 } } }],
}

/**
 * `bytes` is stated, not measured, so a case can reach the length limit without a long text. A
 * change to undefined replaces the default.
 */
function quote(changes: Record<string, unknown> = {}, bytes = 1000, route = 'chat/completions') {
  const request = {
    model: 'openai/gpt-5-mini',
    messages: [message],
    max_tokens: 1000,
    usage: { include: true },
    provider: ceiling,
    ...changes,
  }
  return quoteCloudRequest({ provider: 'openrouter', route, bytes, request })
}

// The first case takes 1000 bytes and 16,000 tokens of overhead: 17,000 × 250 + 1000 × 2000 =
// 6,250,000. Claude's prompt counts at `inputMax`, 6000, though its ceiling names 3 dollars.
// 112,000 bytes come to exactly the 128,000 tokens that gpt-4o-mini has a price for.
it.each([
  ['a cheap model', quote(), 6_250_000],
  [
    'a model that charges for writes to its cache',
    quote({ model: 'anthropic/claude-sonnet-4.5', provider: { max_price: { prompt: 3, completion: 15 } } }),
    117_000_000,
  ],
  ['the longest prompt', quote({ model: 'openai/gpt-4o-mini', provider: undefined }, 112_000), 19_800_000],
  ['a call with tools', quote({ tools: [{ type: 'function', function: { name: 'read' } }], n: 1 }), 6_250_000],
  ['a call that has used a tool', quote({ messages: [{ tool_calls: [{ type: 'function' }] }] }), 6_250_000],
  ['an answer as the libraries hand it out', quote({ messages: [answer] }), 6_250_000],
])('sets aside the most that %s can cost', (_call, quoted, reserveNanos) => {
  expect(quoted).toMatchObject({ ok: true, reserveNanos })
})

// `JSON.parse` makes `__proto__` a field of its own, which a literal would not. An empty `plugins`
// or `models` is refused as well, because the name alone is unknown.
it.each([
  ['a search as a part of the model', quote({ model: 'openai/gpt-5-mini:online' })],
  ['plugins', quote({ plugins: [] })],
  ['other models to fall back on', quote({ models: [] })],
  ['an odd field', quote(JSON.parse('{"__proto__": 1}'))],
  ['several answers', quote({ n: 2 })],
  ['usage that is left out', quote({ usage: { include: false } })],
  ['more about usage', quote({ usage: { include: true, more: 1 } })],
  ['dearer providers', quote({ provider: { max_price: { prompt: 1, completion: 2 } } })],
  ['a choice of providers', quote({ provider: { ...ceiling, order: ['openai'] } })],
  ['no ceiling in its field', quote({ provider: null })],
  ['a tool that OpenRouter runs', quote({ tools: [{ type: 'openrouter:web_search' }] })],
  ['no messages', quote({ messages: undefined })],
  ['a part of an unknown type', quote({ messages: [{ content: [{ type: 'thinking' }] }] })],
  ['a part whose type is null', quote({ messages: [{ type: null }] })],
  ['a picture in a tool call', quote({ messages: [{ type: 'tool_use', input: { type: 'image' } }] })],
  ['sound', quote({ messages: [{ audio: { id: 'a' } }] })],
  ['a picture that the model has made', quote({ messages: [{ ...answer, images: [{ type: 'image_url' }] }] })],
  [
    'a longer prompt than the model has a price for',
    quote({ model: 'openai/gpt-4o-mini', provider: undefined }, 112_001),
  ],
  ['another route', quote({}, 1000, 'responses')],
])('has no price for a call with %s', (_what, quoted) => {
  expect(quoted).toEqual({ ok: false, code: 'spend_unpriced' })
})

// The limit is looked at last, so this answer also means that the model, the length and the fields
// have passed.
it('asks for an output limit', () => {
  expect(quote({ max_tokens: undefined })).toEqual({ ok: false, code: 'spend_needs_output_limit' })
})

it('prices the calls to other providers as for apps on this computer', () => {
  const request = { model: 'claude-opus-5', max_tokens: 5, messages: [message], service_tier: 'auto' }
  const call = { provider: 'anthropic', route: 'messages', bytes: 9, request } as const
  // Two equal refusals would satisfy the comparison below, so the call must have a price first.
  expect(quoteCloudRequest(call)).toMatchObject({ ok: true })
  expect(quoteCloudRequest(call)).toEqual(quoteRequest(call))
})

it.each([
  ['anthropic/claude-haiku-4.5', '{"max_price":{"prompt":1,"completion":5}}'],
  ['openai/gpt-5-nano', '{"max_price":{"prompt":0.05,"completion":0.4}}'],
  ['openai/gpt-4o-mini', '{"max_price":{"prompt":0.15,"completion":0.6}}'],
  ['gpt-4o-mini', 'null'],
  ['constructor', 'null'],
])('names the dearest price for %s', (model, json) => {
  expect(JSON.stringify(openrouterProviderCeiling(model))).toBe(json)
})

// 1.5 nano-dollars round up to 2, while the tiny excess in 0.000123 × 1e9 must not make 123,001.
// `toBe` tells 0 from -0, so the result for nothing has to be a plain 0.
it.each([
  [0, 0],
  [0.000123, 123_000],
  [0.00012345, 123_450],
  [0.0000000015, 2],
  [1_000_000, 1e15],
  [1_000_000.01, null],
  [-0.01, null],
  [Number.NaN, null],
  [Number.POSITIVE_INFINITY, null],
  ['0.1', null],
  [undefined, null],
])('reads a reported cost of %s dollars', (dollars, nanos) => {
  expect(openrouterReportedNanos(dollars)).toBe(nanos)
})
