/**
 * The most that a call can cost, known from the request alone.
 *
 * An app with a cap in dollars calls a provider only once this amount is set aside. A request that could cost more than the
 * tokens of its own text and of the longest answer has no such bound, and is refused.
 */

import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { isWithin } from '../../lib/plain-records.ts'
import type { KeyProvider } from '../apps-and-providers.ts'
import { hasAnthropicExtras, openAnthropicTerms } from './anthropic-requests.ts'
import { isCount, nanos, type TokensAtRate } from './nano-dollars.ts'
import { dearestInput, hasOpenAiExtras, openOpenAiTerms } from './openai-requests.ts'
import {
  type AnthropicPrice,
  anthropicPrice,
  anthropicRates,
  OPENAI_MAX_INPUT,
  type OpenAiPrice,
  type OpenRouterPrice,
  openaiPrice,
} from './price-tables.ts'
import type { OpenTerms, RequestBody } from './request-parts.ts'

/** What a provider may add to a prompt by itself, such as its words about tools. */
export const INPUT_OVERHEAD_TOKENS = 16_000

/** The longest answer that a request may ask for. */
export const MAX_OUTPUT_TOKENS = 1_000_000

export interface CallToPrice {
  provider: KeyProvider
  route: string
  /** The length of the request's body. A text never has more tokens than bytes. */
  bytes: number
  /** The parsed body. */
  request: unknown
}

/**
 * The prices by which a call is charged. `meteredCost` takes them once the answer is there. `inputMax` is the most that a token
 * of the prompt can cost.
 */
export type Quote = Readonly<
  { route: string; geo: boolean; open: OpenTerms } & (
    | { provider: 'anthropic'; price: AnthropicPrice }
    | { provider: 'openai'; price: OpenAiPrice; inputMax: number }
    | { provider: 'openrouter'; price: OpenRouterPrice }
  )
>

export type QuotedCall =
  { ok: true; reserveNanos: number; quote: Quote } | { ok: false; code: 'spend_unpriced' | 'spend_needs_output_limit' }

export const UNPRICED: QuotedCall = Object.freeze({ ok: false, code: 'spend_unpriced' })
export const NEEDS_OUTPUT_LIMIT: QuotedCall = Object.freeze({ ok: false, code: 'spend_needs_output_limit' })

/** Returns what to set aside for a call from an app on this computer, or why the call can't be priced. */
export function quoteRequest({ provider, route, bytes, request }: CallToPrice): QuotedCall {
  if (!isCount(bytes) || !isPlainObject(request)) return UNPRICED
  const input = bytes + INPUT_OVERHEAD_TOKENS
  if (provider === 'anthropic' && route === 'messages') return quoteAnthropic(route, input, request)
  if (provider === 'openai' && ['chat/completions', 'responses'].includes(route)) {
    return quoteOpenAi(route, input, request)
  }
  return UNPRICED
}

function quoteAnthropic(route: string, input: number, request: RequestBody): QuotedCall {
  const price = anthropicPrice(request.model)
  if (!price || hasAnthropicExtras(request)) return UNPRICED
  const output = outputLimit(route, request)
  if (!output) return NEEDS_OUTPUT_LIMIT

  const rates = anthropicRates(price, input)
  const geo = (request.inference_geo ?? 'global') !== 'global'
  const quote = { provider: 'anthropic', route, price, geo, open: openAnthropicTerms(request) } as const
  // A prompt costs most if all of it is written to the cache for an hour.
  return quoted(quote, [input, rates.write1h], [output, rates.output])
}

function quoteOpenAi(route: string, input: number, request: RequestBody): QuotedCall {
  const price = openaiPrice(request.model)
  if (!price || input > OPENAI_MAX_INPUT || hasOpenAiExtras(request)) return UNPRICED
  const output = outputLimit(route, request)
  if (!output) return NEEDS_OUTPUT_LIMIT
  const inputMax = dearestInput(price, request)
  const quote = { provider: 'openai', route, price, inputMax, geo: false, open: openOpenAiTerms(request) } as const
  return quoted(quote, [input, inputMax], [output, price.output])
}

/** The longest answer in tokens that a request allows, or null if it doesn't say. Where two fields say it, the larger counts. */
export function outputLimit(route: string, request: RequestBody): number | null {
  const limits = outputFields(route, request).filter((limit) => limit != null)
  const isLimited = limits.length > 0 && limits.every((limit) => isWithin(limit, MAX_OUTPUT_TOKENS))
  return isLimited ? Math.max(...limits) : null
}

function outputFields(route: string, request: RequestBody): unknown[] {
  if (route === 'messages') return [request.max_tokens]
  if (route === 'responses') return [request.max_output_tokens]
  return [request.max_completion_tokens, request.max_tokens]
}

/** Answers a call with its prices and the most that it can cost. */
export function quoted(quote: Quote, ...most: TokensAtRate[]): QuotedCall {
  const reserveNanos = nanos(most, quote.geo)
  return reserveNanos ? { ok: true, reserveNanos, quote: Object.freeze(quote) } : UNPRICED
}
