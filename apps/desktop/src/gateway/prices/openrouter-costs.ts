/**
 * What calls to OpenRouter cost. Only cloud tickets may make them under a cap in dollars.
 *
 * OpenRouter charges for much besides tokens, so a call has a bound only if every field of it is known and all of it is text.
 * It also passes calls on to providers with prices of their own. The ceiling in a call's `provider` field keeps it from those
 * that are dearer than the listed price.
 */

import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { isCount } from './nano-dollars.ts'
import { openrouterPrice } from './price-tables.ts'
import {
  type CallToPrice,
  INPUT_OVERHEAD_TOKENS,
  NEEDS_OUTPUT_LIMIT,
  outputLimit,
  type QuotedCall,
  quoted,
  quoteRequest,
  UNPRICED,
} from './request-bound.ts'
import { holdsOther, type KnownParts } from './request-content.ts'
import { isListOf, NOTHING_OPEN } from './request-parts.ts'

const CONVERSATION: KnownParts = {
  types: new Set([
    'text',
    'function',
    'reasoning.text',
    'reasoning.summary',
    'reasoning.encrypted',
    // Where the model has read what it says.
    'url_citation',
    // How long a part is cached. The dearest price of a prompt includes that.
    'ephemeral',
  ]),
  fields: new Set(['content', 'tool_calls', 'function', 'cache_control']),
}

const OPENROUTER_FIELDS = new Set([
  'model',
  'messages',
  'max_tokens',
  'max_completion_tokens',
  'stream',
  'stream_options',
  'temperature',
  'top_p',
  'stop',
  'seed',
  'usage',
  'provider',
  'frequency_penalty',
  'presence_penalty',
  'tools',
  'tool_choice',
  'parallel_tool_calls',
  'response_format',
  'n',
  'user',
])

/** Returns what to set aside for a call with a cloud ticket, or why the call can't be priced. */
export function quoteCloudRequest(call: CallToPrice): QuotedCall {
  if (call.provider !== 'openrouter') return quoteRequest(call)

  const { provider, route, bytes, request } = call
  if (route !== 'chat/completions' || !isCount(bytes) || !isPlainObject(request)) return UNPRICED
  const input = bytes + INPUT_OVERHEAD_TOKENS
  const price = openrouterPrice(request.model)
  if (!price || input > price.maxInput || hasExtras(request)) return UNPRICED
  const output = outputLimit(route, request)
  if (!output) return NEEDS_OUTPUT_LIMIT
  // The account can't lift the ceiling, and OpenRouter says itself what a call has cost.
  const quote = { provider, route, price, geo: false, open: NOTHING_OPEN } as const
  return quoted(quote, [input, price.inputMax], [output, price.output])
}

/** Whether a request can cost more than its tokens at the listed prices. */
function hasExtras(request: Record<string, unknown>): boolean {
  const { model, messages, n, usage, provider, tools } = request
  if (!Object.keys(request).every((field) => OPENROUTER_FIELDS.has(field))) return true
  if ((n ?? 1) !== 1) return true
  if (usage !== undefined && JSON.stringify(usage) !== '{"include":true}') return true
  const ceiling = openrouterProviderCeiling(model)
  if (provider !== undefined && JSON.stringify(provider) !== JSON.stringify(ceiling)) return true
  if (!isListOf(tools ?? [], (tool) => tool.type === 'function')) return true
  return !Array.isArray(messages) || holdsOther(messages, CONVERSATION)
}

/** What a request for a model has to say in its `provider` field, or null if the model has no price here. */
export function openrouterProviderCeiling(model: unknown) {
  const price = openrouterPrice(model)
  // In dollars per million tokens.
  return price && { max_price: { prompt: price.input / 1000, completion: price.output / 1000 } }
}

/** What OpenRouter says that it has charged, from dollars to nano-dollars. */
export function openrouterReportedNanos(dollars: unknown): number | null {
  if (typeof dollars !== 'number' || !(dollars >= 0 && dollars <= 1_000_000)) return null
  // A product such as 123000.00000000001 is a whole number that has been calculated inexactly.
  return Math.max(0, Math.ceil(dollars * 1e9 - 1e-6))
}
