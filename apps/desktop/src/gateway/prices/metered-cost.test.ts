/*
 * Checks what a call counts for, in nano-dollars, once its answer is in. The quotes are made once,
 * when the module loads, and the tables pair them with token counts and with the terms that an
 * answer reports. `meteredCost` has to give the exact cost or null, while `chargeFor` always has
 * to give a number, and say whether it is known. The expected sums follow from the rates in the
 * price tables, so a changed rate changes them, too.
 */
import { expect, it } from 'vitest'
import type { AnswerTerms } from '../call-usage.ts'
import type { UsageFields } from '../guards/usage-meter.ts'
import { chargeFor, meteredCost } from './metered-cost.ts'
import { quoteCloudRequest } from './openrouter-costs.ts'
import type { CallToPrice, Quote } from './request-bound.ts'

/**
 * Makes a quote the way a real request gets one, so that `geo`, `open` and the prices fit
 * together. It throws on a refusal, since a table row without its quote would test nothing.
 */
function aQuote(provider: CallToPrice['provider'], route: string, request: Record<string, unknown>): Quote {
  // Each route needs its own name for the limit. The request is spread after it and can replace
  // it.
  const limit = route === 'responses' ? { max_output_tokens: 1 } : { max_tokens: 1, messages: [] }
  const quoted = quoteCloudRequest({ provider, route, bytes: 1, request: { ...limit, ...request } })
  if (!quoted.ok) throw new Error(quoted.code)
  return quoted.quote
}

const opus = aQuote('anthropic', 'messages', { model: 'claude-opus-4-5' })
/**
 * The request names the region itself, so its quote already includes the tenth more: 48,500,000
 * becomes 53,350,000. An answer that reports the region again must not add it twice.
 */
const opusInRegion = aQuote('anthropic', 'messages', { model: 'claude-opus-4-5', inference_geo: 'us' })
/**
 * Has two sets of rates. A prompt of 100,000 tokens still gets the low ones; 50,000 fresh, 1 read
 * and 50,000 written make 100,001 and get the high ones.
 */
const haiku = aQuote('anthropic', 'messages', { model: 'claude-haiku-5-5' })
const chat = aQuote('openai', 'chat/completions', { model: 'gpt-5' })
const cachedChat = aQuote('openai', 'chat/completions', { model: 'gpt-5.6-sol' })
/**
 * Asking for 12 hours raises what written tokens cost when the answer doesn't say how long they
 * are kept.
 */
const cachedFor12h = aQuote('openai', 'responses', { model: 'gpt-5.6-sol', prompt_cache_options: { ttl: '12h' } })
const responses = aQuote('openai', 'responses', { model: 'gpt-5' })
const openrouter = aQuote('openrouter', 'chat/completions', { model: 'openai/gpt-5-mini' })

/**
 * A null from Anthropic counts as zero, but a missing count makes the cost unknown. That is why
 * `used` alone has no cost.
 */
const noCache = { cache_read_input_tokens: null, cache_creation_input_tokens: 0 }
const used = { input_tokens: 1000, output_tokens: 500 }
const cached = { ...used, cache_read_input_tokens: 2000, cache_creation_input_tokens: 3000 }
/**
 * OpenAI counts cached tokens within the prompt, Anthropic beside it. Here 6000 are fresh:
 * 7,500,000 for them, 500,000 for the 4000 cached and 10,000,000 for the output make 18,000,000.
 */
const chatted = { prompt_tokens: 10_000, prompt_cached_tokens: 4000, completion_tokens: 1000 }
const responded = { input_tokens: 10_000, input_cached_tokens: 4000, output_tokens: 1000 }

// With two times and an unknown one, 1000 of the 3000 written tokens are charged for five minutes
// and the other 2000 for an hour, though only 500 are reported as such.
it.each<[string, Quote, UsageFields, number, AnswerTerms?]>([
  ['input and output', opus, { ...used, ...noCache }, 17_500_000],
  ['a cache kept for an unknown time', opus, cached, 48_500_000],
  [
    'a cache kept for two times and an unknown one',
    opus,
    { ...cached, ephemeral_5m_input_tokens: 1000, ephemeral_1h_input_tokens: 500 },
    44_750_000,
  ],
  ['more cache than the total says', opus, { ...used, ...noCache, ephemeral_5m_input_tokens: 200 }, 18_750_000],
  ['a call that was answered in a region', opusInRegion, cached, 53_350_000],
  ['a prompt at low rates', haiku, { ...noCache, input_tokens: 100_000, output_tokens: 0 }, 10_000_000],
  [
    'a prompt that its cache lifts to high rates',
    haiku,
    { input_tokens: 50_000, output_tokens: 0, cache_read_input_tokens: 1, cache_creation_input_tokens: 50_000 },
    75_000_050,
  ],
  ['a chat', chat, chatted, 18_000_000],
  ['a chat without a cache', chat, { prompt_tokens: 10_000, completion_tokens: 1000 }, 22_500_000],
  ['a response', responses, responded, 18_000_000],
  ['a chat that was answered faster', chat, chatted, 45_000_000, { service_tier: 'priority' }],
  ['a prompt that is written to the cache', cachedChat, { ...chatted, prompt_written_tokens: 6000 }, 51_600_000],
  [
    'one that is written for two times and an unknown one',
    cachedFor12h,
    { ...responded, input_written_tokens: 6000, written_30m_tokens: 1000, written_12h_tokens: 2000 },
    76_600_000,
  ],
  ['a call that its account has sent to a region', opus, cached, 53_350_000, { inference_geo: 'us' }],
  ['one whose region was asked for', opusInRegion, cached, 53_350_000, { inference_geo: 'us' }],
  [
    'the longest prompt that OpenAI has a price for',
    responses,
    { input_tokens: 272_000, output_tokens: 0 },
    340_000_000,
  ],
])('charges for %s', (_what, quote, counts, cost, terms) => {
  expect(meteredCost(quote, counts, terms)).toBe(cost)
})

// Each row spoils one thing in an answer that would otherwise have a cost, mostly at the very
// edge: 10,001 cached of 10,000, or 272,001 where 272,000 is still priced.
it.each<[string, Quote | null, UsageFields | null, AnswerTerms?]>([
  ['without a quote', null, cached],
  ['without counts', opus, null],
  ['that says nothing of the cache', opus, used],
  ['that says only what was read from the cache', opus, { ...used, cache_read_input_tokens: 0 }],
  ['without its output', opus, { ...cached, output_tokens: undefined }],
  ['with less than nothing', opus, { ...cached, cache_creation_input_tokens: -1 }],
  ['with half a token', opus, { ...cached, ephemeral_1h_input_tokens: 0.5 }],
  ['that costs more than a number holds', opus, { ...cached, input_tokens: Number.MAX_SAFE_INTEGER }],
  ["with the other route's names", chat, responded],
  ['without its input', responses, { output_tokens: 1000 }],
  ['with more from the cache than there was', chat, { ...chatted, prompt_cached_tokens: 10_001 }],
  ['longer than OpenAI has prices for', responses, { ...responded, input_tokens: 272_001 }],
  ['from OpenRouter', openrouter, chatted],
  ['from a tier without a price', chat, chatted, { service_tier: 'next' }],
  ['at a speed without a price', opus, cached, { speed: 'fast' }],
  ['that counts something else, too', chat, { ...chatted, hasOtherCounts: true }],
])('knows no cost of an answer %s', (_what, quote, counts, terms) => {
  expect(meteredCost(quote, counts, terms)).toBeNull()
})

const usual = { service_tier: 'default' }
const chatAtListedPrice = aQuote('openai', 'chat/completions', { model: 'gpt-5', ...usual })
/**
 * The unknown setting opens `open.other`, so even an answer that reports the usual tier is counted
 * at 600 percent.
 */
const chatWithNews = aQuote('openai', 'chat/completions', { model: 'gpt-5', something_new: true })
const opusAnywhere = aQuote('anthropic', 'messages', { model: 'claude-opus-5', inference_geo: 'global' })

// 100,000,000 are held in each row. An unknown tier takes the larger of that and six times the
// listed cost: 18,000,000 become 108,000,000, but 10,500,000 give only 63,000,000, so the held sum
// stays. The long prompt costs 750,000,000 at twice the input rate and 15,000,000 for its output.
it.each<[string, Quote, UsageFields | null, AnswerTerms | undefined, number]>([
  ['nothing', chat, null, undefined, 250_000_000],
  ['nothing but its tier', chat, null, usual, 100_000_000],
  ['nothing but a dearer tier', chat, null, { service_tier: 'priority' }, 250_000_000],
  ['nothing but a tier that nobody knows', chat, null, { service_tier: 'next' }, 600_000_000],
  ['nothing, and the request has named its tier', chatAtListedPrice, null, undefined, 100_000_000],
  ['nothing but its tier, and the request has a new setting', chatWithNews, null, usual, 600_000_000],
  ['nothing, and the account may have chosen a region, too', opus, null, undefined, 275_000_000],
  ['nothing, and the request has named its region', opusAnywhere, null, undefined, 250_000_000],
  ['that it was refused', chat, null, {}, 100_000_000],
  ['a tier that nobody knows', chat, chatted, { service_tier: 'next' }, 108_000_000],
  ['little, and a tier that nobody knows', chat, { ...chatted, prompt_tokens: 4000 }, { service_tier: 'next' }, 1e8],
  ['a longer prompt than is priced', responses, { input_tokens: 300_000, output_tokens: 1000 }, usual, 765_000_000],
])('counts at least all that was held when an answer reports %s', (_what, quote, counts, terms, nanos) => {
  expect(chargeFor({ quote, reserveNanos: 100_000_000 }, counts, terms)).toEqual({ nanos, isKnown: false })
})

it('counts the dearest tier when an answer counts its tokens and leaves that out', () => {
  const charge = (quote: Quote) => chargeFor({ quote, reserveNanos: 100_000_000 }, chatted)
  // The account may have chosen the priority tier, so 18,000,000 count at 250 percent. They aren't
  // known, since the listed price would be possible, too.
  expect(charge(chat)).toEqual({ nanos: 45_000_000, isKnown: false })
  // Here the request has named its tier, which leaves nothing open.
  expect(charge(chatAtListedPrice)).toEqual({ nanos: 18_000_000, isKnown: true })
})
