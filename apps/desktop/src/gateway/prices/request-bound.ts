/**
 * The most that a call can cost, known from the request alone.
 *
 * An app with a cap in dollars calls a provider only once this amount is set aside. A request that could cost more than the
 * tokens of its own text and of the longest answer has no such bound, and is refused.
 */

import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { isWithin } from '../../lib/plain-records.ts'
import type { KeyProvider } from '../apps-and-providers.ts'
import { isCount, nanos, type TokensAtRate } from './nano-dollars.ts'
import {
  type AnthropicPrice,
  anthropicPrice,
  anthropicRates,
  OPENAI_MAX_INPUT,
  type OpenAiPrice,
  type OpenRouterPrice,
  openaiPrice,
} from './price-tables.ts'
import { outOfBand } from './request-content.ts'

/** What a provider may add to a prompt by itself, such as its words about tools. */
export const INPUT_OVERHEAD_TOKENS = 16_000

/** The longest answer that a request may ask for. */
export const MAX_OUTPUT_TOKENS = 1_000_000

/** Anthropic runs these tools itself and charges for them. Those that the app runs have any other type, or none. */
const SERVER_TOOL = /^(web_search|web_fetch|code_execution|computer_toolset|browser_toolset)/

/** At OpenAI, the app runs these tools and no others. */
const OPENAI_CLIENT_TOOLS: readonly unknown[] = ['function', 'custom', 'local_shell']

const OPENAI_LISTED_TIERS: readonly unknown[] = ['auto', 'default']

type RequestBody = Record<string, unknown>

export interface CallToPrice {
  provider: KeyProvider
  route: string
  /** The length of the request's body. A text never has more tokens than bytes. */
  bytes: number
  /** The parsed body. */
  request: unknown
}

/** The prices by which a call is charged. `meteredCost` takes them once the answer is there. */
export type Quote = Readonly<
  { route: string; geo: boolean } & (
    | { provider: 'anthropic'; price: AnthropicPrice }
    | { provider: 'openai'; price: OpenAiPrice }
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
  // A prompt costs most if all of it is written to the cache for an hour.
  return quoted({ provider: 'anthropic', route, price, geo }, [input, rates.write1h], [output, rates.output])
}

function quoteOpenAi(route: string, input: number, request: RequestBody): QuotedCall {
  const price = openaiPrice(request.model)
  if (!price || input > OPENAI_MAX_INPUT || hasOpenAiExtras(request)) return UNPRICED
  const output = outputLimit(route, request)
  if (!output) return NEEDS_OUTPUT_LIMIT
  return quoted({ provider: 'openai', route, price, geo: false }, [input, price.input], [output, price.output])
}

/** Whether a request can cost more than its tokens at the listed prices. */
function hasAnthropicExtras(request: RequestBody): boolean {
  if ((request.speed ?? 'standard') !== 'standard') return true
  if (Object.hasOwn(request, 'mcp_servers')) return true
  if (!isListOf(request.tools ?? [], isAnthropicClientTool)) return true
  return outOfBand(request.system) || outOfBand(request.messages)
}

function hasOpenAiExtras(request: RequestBody): boolean {
  if ((request.n ?? 1) !== 1) return true
  if (!OPENAI_LISTED_TIERS.includes(request.service_tier ?? 'auto')) return true
  if (hasToolsOfOpenAi(request) || request.web_search_options != null) return true
  // What of it isn't in the answer is charged at the price of the answer, beyond its limit.
  if (request.prediction != null) return true
  // These name text that OpenAI has stored. It counts as part of the prompt, but not of the body.
  if (request.previous_response_id != null || request.conversation != null || request.prompt != null) return true
  if (Array.isArray(request.input) && request.input.some(isReference)) return true
  return outOfBand(request.messages) || outOfBand(request.input) || outOfBand(request.instructions)
}

/** OpenAI charges for the tools that it runs. They stand in the request, or in any item of the conversation. */
function hasToolsOfOpenAi({ tools, input }: RequestBody): boolean {
  const lists = [tools, ...(Array.isArray(input) ? input.map((item) => item?.tools) : [])]
  return !lists.every((list) => isListOf(list ?? [], (tool) => OPENAI_CLIENT_TOOLS.includes(tool.type)))
}

/** A reference to a stored item may leave out its type. Whatever else does is a message, which has a role. */
const isReference = (item: RequestBody | null) => item?.type == null && item?.role == null

const isAnthropicClientTool = ({ type }: RequestBody) =>
  type === undefined || (typeof type === 'string' && !SERVER_TOOL.test(type))

export function isListOf(value: unknown, isRight: (element: RequestBody) => boolean): boolean {
  return Array.isArray(value) && value.every((element) => isPlainObject(element) && isRight(element))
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
