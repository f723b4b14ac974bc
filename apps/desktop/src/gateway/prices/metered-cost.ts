import type { UsageFields } from '../guards/usage-meter.ts'
import { isCount, nanos } from './nano-dollars.ts'
import { type AnthropicPrice, anthropicRates, OPENAI_MAX_INPUT, type OpenAiPrice } from './price-tables.ts'
import type { Quote } from './request-bound.ts'

/** What a call has cost in nano-dollars, or null if the counts don't tell. */
export function meteredCost(quote: Quote | null | undefined, counts: UsageFields | null | undefined): number | null {
  if (!quote || !counts) return null
  if (quote.provider === 'anthropic') return anthropicCost(quote.price, quote.geo, counts)
  if (quote.provider === 'openai') return openaiCost(quote.price, openaiCounts(quote.route, counts))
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

/** OpenAI's two routes have other names for the same counts. */
function openaiCounts(route: string, counts: UsageFields) {
  return route === 'chat/completions'
    ? { input: counts.prompt_tokens, cached: counts.prompt_cached_tokens, output: counts.completion_tokens }
    : { input: counts.input_tokens, cached: counts.input_cached_tokens, output: counts.output_tokens }
}

function openaiCost(price: OpenAiPrice, { input, cached = 0, output }: ReturnType<typeof openaiCounts>): number | null {
  if (!isCount(input) || !isCount(cached) || !isCount(output)) return null
  if (input > OPENAI_MAX_INPUT || cached > input) return null
  return nanos([
    [input - cached, price.input],
    [cached, price.cached],
    [output, price.output],
  ])
}
