/**
 * What a call has cost, by what its answer reports.
 *
 * A cap in dollars counts all of it, also beyond what was held for the call. Where the answer doesn't tell the price, at least
 * all that was held stays spent.
 */
import type { UsageFields } from '../guards/usage-meter.ts'
import { isCount, nanos } from './nano-dollars.ts'
import { type AnthropicPrice, anthropicRates, OPENAI_MAX_INPUT } from './price-tables.ts'
import type { Quote } from './request-bound.ts'

type OpenAiQuote = Extract<Quote, { provider: 'openai' }>

export interface Charge {
  nanos: number
  /** Whether the call has cost exactly this. */
  isKnown: boolean
}

/**
 * How many tenths of the listed price a call costs, by the tier or the speed at which it was answered. The account's own
 * settings may choose another than the request.
 */
const TENTHS: Readonly<Record<string, ReadonlyMap<string, number>>> = {
  openai: new Map([
    ['auto', 10],
    ['default', 10],
    ['flex', 10],
    ['scale', 10],
    // Up to this, by the model.
    ['priority', 25],
    ['fast', 25],
  ]),
  anthropic: new Map([
    ['standard', 10],
    ['batch', 10],
  ]),
}
/** No tier costs more that has a price. */
const MOST_TENTHS = 60

/** Anthropic takes a tenth more for a chosen region. */
const ANYWHERE = ['global', 'not_available']

/** What to count for an answer under a cap in dollars. `usage` is null when nothing of it can be relied on. */
export function chargeFor(
  { quote, reserveNanos }: { quote: Quote; reserveNanos: number },
  usage: UsageFields | null,
): Charge {
  const cost = meteredCost(quote, usage)
  if (cost !== null) return { nanos: cost, isKnown: true }
  const most = usage && costAt(tenthsOf(quote, usage) ?? MOST_TENTHS, quote, usage)
  return { nanos: Math.max(reserveNanos, most ?? 0), isKnown: false }
}

/** What a call has cost in nano-dollars, or null if the answer doesn't tell. */
export function meteredCost(quote: Quote | null | undefined, usage: UsageFields | null | undefined): number | null {
  if (!quote || !usage || usage.hasOtherCounts) return null
  if (quote.provider === 'openai' && isLong(openaiCounts(quote.route, usage))) return null
  const tenths = tenthsOf(quote, usage)
  return tenths && costAt(tenths, quote, usage)
}

function tenthsOf({ provider }: Quote, { service_tier: tier, speed }: UsageFields): number | null {
  const tenths = [tier, speed].map((term) => (term === undefined ? 10 : TENTHS[provider]?.get(term)))
  return tenths.every((known) => known !== undefined) ? Math.max(...tenths) : null
}

function costAt(tenths: number, quote: Quote, usage: UsageFields): number | null {
  const cost = listedCost(quote, usage)
  return cost && Math.min(Math.ceil((cost * tenths) / 10), Number.MAX_SAFE_INTEGER)
}

function listedCost(quote: Quote, usage: UsageFields): number | null {
  if (quote.provider === 'anthropic') return anthropicCost(quote.price, quote.geo, usage)
  if (quote.provider === 'openai') return openaiCost(quote, openaiCounts(quote.route, usage))
  // OpenRouter's prices are upper bounds. It reports itself what it has charged.
  return null
}

function anthropicCost(price: AnthropicPrice, geo: boolean, usage: UsageFields): number | null {
  const { input_tokens: input, output_tokens: output, inference_geo: region = 'global' } = usage
  const { ephemeral_5m_input_tokens: for5m = 0, ephemeral_1h_input_tokens: for1h = 0 } = usage
  // An answer without these two may still have used the cache.
  const read = zeroIfNull(usage.cache_read_input_tokens)
  const written = zeroIfNull(usage.cache_creation_input_tokens)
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
    geo || !ANYWHERE.includes(region),
  )
}

const zeroIfNull = (count: number | null | undefined) => (count === null ? 0 : count)

type OpenAiCounts = ReturnType<typeof openaiCounts>

/** OpenAI's two routes have other names for the same counts. */
function openaiCounts(route: string, usage: UsageFields) {
  const { written_30m_tokens: for30m, written_12h_tokens: for12h } = usage
  const isChat = route === 'chat/completions'
  return {
    input: isChat ? usage.prompt_tokens : usage.input_tokens,
    cached: isChat ? usage.prompt_cached_tokens : usage.input_cached_tokens,
    written: isChat ? usage.prompt_written_tokens : usage.input_written_tokens,
    for30m,
    for12h,
    output: isChat ? usage.completion_tokens : usage.output_tokens,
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
