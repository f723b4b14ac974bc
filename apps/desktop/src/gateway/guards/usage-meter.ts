/**
 * Learns what a call has used from the provider's answer while it streams through.
 *
 * A dollar cap is charged with what the answer reports only when that is beyond doubt: the answer has visibly ended, its
 * final usage was there, and nothing of it was unreadable. Otherwise all that was held for the call stays spent.
 */
import type { ProviderTarget } from '../apps-and-providers.ts'
import type { GatewayCallUsage } from '../call-usage.ts'
import { isCount } from '../prices/nano-dollars.ts'
import { keyForms } from './secret-redactor.ts'
import { MAX_BODY } from './strict-json.ts'

// biome-ignore format: a table reads by its columns
const USAGE_FIELDS = [
  // name                          field                          inside
  ['input_tokens',                'input_tokens'],
  ['output_tokens',               'output_tokens'],
  ['prompt_tokens',               'prompt_tokens'],
  ['completion_tokens',           'completion_tokens'],
  ['cache_creation_input_tokens', 'cache_creation_input_tokens'],
  ['cache_read_input_tokens',     'cache_read_input_tokens'],
  ['ephemeral_5m_input_tokens',   'ephemeral_5m_input_tokens',   'cache_creation'],
  ['ephemeral_1h_input_tokens',   'ephemeral_1h_input_tokens',   'cache_creation'],
  ['prompt_cached_tokens',        'cached_tokens',               'prompt_tokens_details'],
  ['input_cached_tokens',         'cached_tokens',               'input_tokens_details'],
  ['prompt_written_tokens',       'cache_write_tokens',          'prompt_tokens_details'],
  ['input_written_tokens',        'cache_write_tokens',          'input_tokens_details'],
  ['written_30m_tokens',          'ttl_30m_tokens',              'input_tokens_details', 'cache_write_tokens_details'],
  ['written_12h_tokens',          'ttl_12h_tokens',              'input_tokens_details', 'cache_write_tokens_details'],
] as const

/** These counts say again what is in others. */
const REPEATED = [
  'total_tokens',
  'text_tokens',
  'reasoning_tokens',
  'thinking_tokens',
  'accepted_prediction_tokens',
  'rejected_prediction_tokens',
]
const KNOWN_COUNTS: ReadonlySet<string> = new Set([...USAGE_FIELDS.map(([, field]) => field), ...REPEATED])

const TERMS = ['service_tier', 'speed', 'inference_geo'] as const

type CountName = (typeof USAGE_FIELDS)[number][0]
type Counts = { [name in CountName]?: number | null }

/** The counts that an answer has reported. Anthropic says null where it has no cache. */
export interface UsageFields extends Counts {
  /** It has counted something else, too. */
  hasOtherCounts?: true
}

/** Anthropic's charge can't be known from an answer that leaves these out, but null counts as an answer. */
const NULLABLE = ['cache_creation_input_tokens', 'cache_read_input_tokens']
/** An answer that is cut at its output limit ends with the second. */
const ENDS_OF_RESPONSE: readonly unknown[] = ['response.completed', 'response.incomplete']
const MODEL = /^[A-Za-z0-9][\w.:/-]{0,99}$/

/** A provider's event, or its whole answer. Whatever is read of it may be missing, or something else. */
interface ProviderEvent extends EventPart {
  type?: unknown
  message?: EventPart | null
  response?: EventPart | null
}
interface EventPart {
  model?: unknown
  service_tier?: unknown
  usage?: Record<string, unknown> | null
}

export function createUsageMeter(
  key: string,
  call: GatewayCallUsage,
  isEventStream: boolean,
  { provider, route }: Pick<ProviderTarget, 'provider' | 'route'>,
) {
  const forms = keyForms(key)
  const decoder = new TextDecoder()
  const fields: UsageFields = {}
  /** The body so far, or the line so far of an event stream. */
  let pending = ''
  let isTooLong = false
  let hasStarted = false
  let hasEnded = false
  let hasFinalUsage = false
  let isUnreadable = false

  function read(text: string) {
    const [rest = '', ...lines] = isEventStream ? text.split('\n') : [text]
    keep(rest)
    for (const line of lines) {
      finishPending()
      keep(line)
    }
  }

  function keep(text: string) {
    isTooLong ||= pending.length + text.length > MAX_BODY
    pending = isTooLong ? '' : pending + text
  }

  function finishPending() {
    if (isTooLong) isUnreadable = true
    else if (!isEventStream) readEvent(pending)
    else if (pending.startsWith('data:')) readData(pending.slice('data:'.length).trim())
    pending = ''
    isTooLong = false
  }

  function readData(data: string) {
    if (data !== '[DONE]') readEvent(data)
    else if (route === 'chat/completions') hasEnded = true
  }

  function readEvent(json: string) {
    let event: ProviderEvent | null
    try {
      event = JSON.parse(json)
    } catch {
      isUnreadable = true
      return
    }
    hasStarted ||= event?.type === 'message_start'
    hasEnded ||= isLast(event)
    hasFinalUsage ||= isCount(finalOutput(event))
    readUsage(event?.usage ?? event?.message?.usage ?? event?.response?.usage)
    readTerms({ service_tier: event?.service_tier ?? event?.response?.service_tier })
    readModel(event?.model ?? event?.message?.model ?? event?.response?.model)
  }

  function isLast(event: ProviderEvent | null): boolean {
    if (!isEventStream) return true
    if (provider === 'anthropic') return event?.type === 'message_stop'
    return route === 'responses' && ENDS_OF_RESPONSE.includes(event?.type)
  }

  /** Returns how much the model has written, if the event is the one that says so for the whole answer. */
  function finalOutput(event: ProviderEvent | null): unknown {
    if (!isEventStream) return event?.usage?.output_tokens ?? event?.usage?.completion_tokens
    // The first event has a provisional count.
    if (provider === 'anthropic') return hasStarted && event?.type === 'message_delta' && event.usage?.output_tokens
    if (route === 'responses') return isLast(event) && event?.response?.usage?.output_tokens
    return event?.usage?.completion_tokens
  }

  function readUsage(usage: unknown) {
    if (usage === undefined || usage === null) return
    if (!isObject(usage)) {
      isUnreadable = true
      return
    }
    for (const [name, field, ...groups] of USAGE_FIELDS) {
      const counts = groups.reduce<unknown>((inner, group) => (isObject(inner) ? (inner[group] ?? {}) : inner), usage)
      if (isObject(counts)) readCount(name, counts[field])
      else isUnreadable = true
    }
    readTerms(usage)
    // OpenRouter says itself what all of it has cost.
    if (provider !== 'openrouter' && hasOtherCounts(usage)) fields.hasOtherCounts = true

    const { input_tokens: input, output_tokens: output } = fields
    const total = usage.total_tokens ?? (isCount(input) && isCount(output) ? input + output : null)
    if (isCount(total)) call.tokens = Math.max(call.tokens ?? 0, total)

    const { cost, cost_details: details } = usage
    if (isCost(cost)) call.cost = Math.max(call.cost ?? 0, cost)
    const upstreamCost = isObject(details) && details.upstream_inference_cost
    if (isCost(upstreamCost)) call.upstreamInferenceCost = Math.max(call.upstreamInferenceCost ?? 0, upstreamCost)
  }

  /** Keeps the largest count: a later event may report less than was used. */
  function readCount(name: CountName, count: unknown) {
    if (isCount(count)) fields[name] = Math.max(fields[name] ?? 0, count)
    else if (count === null && provider === 'anthropic' && NULLABLE.includes(name)) fields[name] ??= null
    else if (count !== null && count !== undefined) isUnreadable = true
  }

  /** Keeps the latest word. An answer may begin with what was asked for, and "auto" tells nothing. */
  function readTerms(part: Record<string, unknown>) {
    for (const name of TERMS) {
      const term = part[name] ?? 'auto'
      if (term !== 'auto') call.terms = { ...call.terms, [name]: String(term) }
    }
  }

  function readModel(model: unknown) {
    if (typeof model !== 'string' || !MODEL.test(model)) return
    if (!forms.some((form) => model.includes(form))) call.model = model
  }

  return {
    push: (chunk: Uint8Array) => read(decoder.decode(chunk, { stream: true })),
    end() {
      read(decoder.decode())
      finishPending()
    },
    /** Whether the last event of a stream has come. */
    get ended(): boolean {
      return hasEnded
    },
    /** Whether a charge can be worked out from the counts. Like them, it is known once the answer has ended. */
    get complete(): boolean {
      return hasEnded && hasFinalUsage && !isUnreadable
    },
    get fields(): UsageFields {
      return { ...fields }
    },
  }
}

function hasOtherCounts(usage: Record<string, unknown>): boolean {
  return Object.entries(usage).some(([name, value]) =>
    isObject(value) ? hasOtherCounts(value) : typeof value === 'number' && value > 0 && !KNOWN_COUNTS.has(name),
  )
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const isCost = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0
