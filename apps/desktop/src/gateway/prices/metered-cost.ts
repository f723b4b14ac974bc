/**
 * What a call has cost, by what its answer reports.
 *
 * A cap in dollars counts all of it, also beyond what was held for the call. Where the answer doesn't tell the price, at least
 * all that was held stays spent.
 */
import type { AnswerTerms } from '../call-usage.ts'
import type { UsageFields } from '../guards/usage-meter.ts'
import { isCount, nanos } from './nano-dollars.ts'
import { type AnthropicPrice, anthropicRates, OPENAI_MAX_INPUT } from './price-tables.ts'
import type { Quote } from './request-bound.ts'
import { NOTHING_OPEN } from './request-parts.ts'

type OpenAiQuote = Extract<Quote, { provider: 'openai' }>

export interface Charge {
  nanos: number
  /** Whether the call has cost exactly this. */
  isKnown: boolean
}

/** The dearest tier that an account can choose for all its calls. What it costs depends on the model: up to this. */
const PRIORITY = 250

/** What a call costs by the tier or the speed at which it was answered, in percent of the listed price. */
const PERCENT: Readonly<Record<'openai' | 'anthropic', ReadonlyMap<string, number>>> = {
  openai: new Map([
    ['default', 100],
    ['flex', 100],
    ['scale', 100],
    ['priority', PRIORITY],
    ['fast', PRIORITY],
  ]),
  anthropic: new Map([
    ['standard', 100],
    ['batch', 100],
    // It has no list price. This is what others take.
    ['priority', PRIORITY],
  ]),
}
/** No tier costs more that has a price. */
export const MOST_PERCENT = 600

/** Anthropic takes a tenth more for a region. */
const REGION = 110
const ANYWHERE = ['global', 'not_available']

/**
 * What to count for a call under a cap in dollars. `counts` are null when the answer has none that can be relied on. Whatever
 * the answer doesn't tell of its terms, the call has cost the most that the account can have made of it.
 */
export function chargeFor(
  { quote, reserveNanos }: { quote: Quote; reserveNanos: number },
  counts: UsageFields | null,
  terms?: AnswerTerms,
): Charge {
  // A provider that has refused a call names none. Nothing makes a refusal dearer than what is held for the call.
  const isRefused = terms && Object.keys(terms).length === 0
  if (isRefused) return { nanos: reserveNanos, isKnown: false }
  const listed = counts && listedCost(quote, counts)
  if (listed === null) return { nanos: atPercent(reserveNanos, mostPercent(quote, terms)), isKnown: false }

  const percent = percentOf(quote, terms, quote.open)
  const cost = meteredCost(quote, counts)
  if (cost !== null && percent !== null) {
    return { nanos: atPercent(cost, percent), isKnown: percent === percentOf(quote, terms) }
  }
  // It has counted what has no price here, so at least all that was held stays spent.
  const most = Math.max(atPercent(reserveNanos, percent ?? 100), atPercent(listed, percent ?? MOST_PERCENT))
  return { nanos: most, isKnown: false }
}

/** The most that a call can cost in percent of what is held for it, as far as its answer has told its terms. */
export function mostPercent(quote: Quote, terms?: AnswerTerms): number {
  return quote.open.other ? MOST_PERCENT : (percentOf(quote, terms, quote.open) ?? MOST_PERCENT)
}

/** What a call has cost in nano-dollars, or null if the answer doesn't tell. */
export function meteredCost(
  quote: Quote | null | undefined,
  counts: UsageFields | null | undefined,
  terms?: AnswerTerms,
): number | null {
  if (!quote || !counts || counts.hasOtherCounts) return null
  if (quote.provider === 'openai' && isLong(openaiCounts(quote.route, counts))) return null
  const cost = listedCost(quote, counts)
  const percent = percentOf(quote, terms)
  return cost === null || percent === null ? null : atPercent(cost, percent)
}

/**
 * What the terms of a call make of its listed price. What they don't tell costs nothing more unless it was `open`. Returns null
 * when nobody knows what the tier or the speed costs.
 */
function percentOf({ provider, geo }: Quote, terms: AnswerTerms = {}, open = NOTHING_OPEN): number | null {
  // It says itself what it has charged.
  if (provider === 'openrouter') return 100
  const { service_tier: tier, speed, inference_geo: region } = terms
  const known = PERCENT[provider]
  const tierPercent = tier === undefined ? (open.tier ? PRIORITY : 100) : known.get(tier)
  const speedPercent = speed === undefined ? 100 : known.get(speed)
  if (!tierPercent || !speedPercent) return null
  const isInRegion = region === undefined ? open.region : !ANYWHERE.includes(region)
  // The request may have asked for a region itself. Then its price includes that.
  return (Math.max(tierPercent, speedPercent) * (isInRegion && !geo ? REGION : 100)) / 100
}

function atPercent(nanos: number, percent: number): number {
  return Math.min(Math.ceil((nanos * percent) / 100), Number.MAX_SAFE_INTEGER)
}

function listedCost(quote: Quote, counts: UsageFields): number | null {
  if (quote.provider === 'anthropic') return anthropicCost(quote.price, quote.geo, counts)
  if (quote.provider === 'openai') return openaiCost(quote, openaiCounts(quote.route, counts))
  // OpenRouter's prices are upper bounds. It reports itself what it has charged.
  return null
}

function anthropicCost(price: AnthropicPrice, geo: boolean, counts: UsageFields): number | null {
  const { input_tokens: input, output_tokens: output } = counts
  const { ephemeral_5m_input_tokens: for5m = 0, ephemeral_1h_input_tokens: for1h = 0 } = counts
  // An answer without these two may still have used the cache.
  const read = zeroIfNull(counts.cache_read_input_tokens)
  const written = zeroIfNull(counts.cache_creation_input_tokens)
  if (!isCount(input) || !isCount(output) || !isCount(read) || !isCount(written)) return null
  if (!isCount(for5m) || !isCount(for1h)) return null

  // What isn't said to be kept for five minutes is charged as kept for an hour.
  const atMostFor1h = Math.max(for1h, written - for5m)
  const rates = anthropicRates(price, input + read + for5m + atMostFor1h)
  return nanos(
    [
      [input, rates.input],
      [for5m, rates.write5m],
      [atMostFor1h, rates.write1h],
      [read, rates.read],
      [output, rates.output],
    ],
    geo,
  )
}

const zeroIfNull = (count: number | null | undefined) => (count === null ? 0 : count)

type OpenAiCounts = ReturnType<typeof openaiCounts>

/** OpenAI's two routes have other names for the same counts. */
function openaiCounts(route: string, counts: UsageFields) {
  const { written_30m_tokens: for30m, written_12h_tokens: for12h } = counts
  const isChat = route === 'chat/completions'
  return {
    input: isChat ? counts.prompt_tokens : counts.input_tokens,
    cached: isChat ? counts.prompt_cached_tokens : counts.input_cached_tokens,
    written: isChat ? counts.prompt_written_tokens : counts.input_written_tokens,
    for30m,
    for12h,
    output: isChat ? counts.completion_tokens : counts.output_tokens,
  }
}

const isLong = ({ input }: OpenAiCounts) => isCount(input) && input > OPENAI_MAX_INPUT

function openaiCost({ price, inputMax }: OpenAiQuote, counts: OpenAiCounts): number | null {
  const { input, cached = 0, written = 0, for30m = 0, for12h = 0, output } = counts
  if (!isCount(input) || !isCount(cached) || !isCount(output)) return null
  if (!isCount(written) || !isCount(for30m) || !isCount(for12h) || cached > input) return null
  const { write30m = price.input, write12h = price.input } = price
  // What isn't said to be kept for so long is charged as kept for as long as the request may have asked.
  const forUnknown = Math.max(0, written - for30m - for12h)
  const fresh = Math.max(0, input - cached - for30m - for12h - forUnknown)
  // A long prompt costs twice as much, and its answer half as much again.
  const [inputTimes, outputTimes] = isLong(counts) ? [2, 1.5] : [1, 1]
  return nanos([
    [fresh, inputTimes * price.input],
    [for30m, inputTimes * write30m],
    [for12h, inputTimes * write12h],
    [forUnknown, inputTimes * inputMax],
    [cached, inputTimes * price.cached],
    [output, outputTimes * price.output],
  ])
}
