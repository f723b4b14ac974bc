/**
 * Which requests to OpenAI cost no more than their tokens at the listed prices. The tables name what is known to be so, by the
 * types of OpenAI's own client library. A request with anything else has no price.
 */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import type { OpenAiPrice } from './price-tables.ts'
import { holdsOther, type KnownParts } from './request-content.ts'
import { hasNewSetting, hasOtherParts, isListOf, type OpenTerms, type RequestBody } from './request-parts.ts'

/** What stands in a conversation, of both routes. Parts whose type is null are none. */
const CONVERSATION: KnownParts = {
  types: new Set([
    null,
    'message',
    'text',
    'input_text',
    'output_text',
    'refusal',
    'reasoning',
    'reasoning_text',
    'summary_text',
    'function',
    'function_call',
    'function_call_output',
    'custom',
    'custom_tool_call',
    'custom_tool_call_output',
    'local_shell_call',
    'local_shell_call_output',
    // What a shell is to do, and who has called a tool: the model itself.
    'exec',
    'direct',
    // Where the model has read what it says.
    'url_citation',
  ]),
  fields: new Set(['content', 'output', 'caller', 'prompt_cache_breakpoint']),
  answers: new Set(['reasoning', 'function_call', 'custom_tool_call', 'local_shell_call']),
  data: new Set(['env']),
}

/** The tools that the app runs itself. */
const CLIENT_TOOLS = new Set<unknown>(['function', 'custom', 'local_shell'])

const TOOL_PARTS = new Set(['function', 'custom', 'parameters', 'output_schema', 'format', 'allowed_callers'])

const TOOL_CHOICES: KnownParts = {
  types: new Set([...CLIENT_TOOLS, 'allowed_tools']),
  fields: new Set(['function', 'custom', 'allowed_tools', 'tools']),
}

/** The settings with parts of their own. */
const SETTINGS = new Set([
  'messages',
  'input',
  'instructions',
  'tools',
  'tool_choice',
  'functions',
  'function_call',
  'reasoning',
  'text',
  'response_format',
  'modalities',
  'moderation',
  'stop',
  'logit_bias',
  'include',
  'stream_options',
  'prompt_cache_options',
  'image',
  'metadata',
  'client_metadata',
  'storage_routing',
  // It can only ask for a discount.
  'background_options',
])

/** The plain settings. Of all others, nobody knows what they make of a price. */
// biome-ignore format: many short rows
const PLAIN_SETTINGS = new Set([
  'model', 'max_tokens', 'max_completion_tokens', 'max_output_tokens', 'n', 'service_tier', 'parallel_tool_calls',
  'max_tool_calls', 'reasoning_effort', 'verbosity', 'seed', 'temperature', 'top_p', 'frequency_penalty',
  'presence_penalty', 'logprobs', 'top_logprobs', 'stream', 'prompt_cache_key', 'prompt_cache_retention', 'truncation',
  'store', 'background', 'user', 'safety_identifier',
])

const REASONING = new Set(['effort', 'summary', 'generate_summary', 'context', 'mode'])

const LISTED_TIERS: readonly unknown[] = ['auto', 'default']

/** Other models than these may judge a text for a price of their own. */
const FREE_MODERATION = /^(omni|text)-moderation-/

/** Whether a request can cost more than its tokens at the listed prices. */
export function hasOpenAiExtras(request: RequestBody): boolean {
  const { n, service_tier: tier, modalities, moderation, reasoning, tools, tool_choice: choice } = request
  // Tools may come with the conversation, too.
  const items = Array.isArray(request.input) ? request.input : [request.input]
  const addedTools = items.filter((item) => item?.type === 'additional_tools').map((item) => item.tools)
  const conversation = items.filter((item) => item?.type !== 'additional_tools')
  if (hasOtherParts(request, SETTINGS)) return true
  if ((n ?? 1) !== 1 || !LISTED_TIERS.includes(tier ?? 'auto')) return true
  if (Array.isArray(modalities) && modalities.some((modality) => modality !== 'text')) return true
  if (moderation != null && !isFreeModeration(moderation)) return true
  if (thinksLonger(reasoning)) return true
  if (![tools, ...addedTools].every(areOfClient) || holdsOther(choice, TOOL_CHOICES)) return true
  // These name text that OpenAI has stored. It counts as part of the prompt, but not of the body.
  if (request.previous_response_id != null || request.conversation != null || request.prompt != null) return true
  if (Array.isArray(request.input) && conversation.some(isStored)) return true
  return [request.messages, conversation, request.instructions].some((content) => holdsOther(content, CONVERSATION))
}

/** What a request doesn't say of its price. */
export function openOpenAiTerms(request: RequestBody): OpenTerms {
  const tier = (request.service_tier ?? 'auto') === 'auto'
  return { tier, region: false, other: hasNewSetting(request, SETTINGS, PLAIN_SETTINGS) }
}

const isFreeModeration = (moderation: unknown) =>
  isPlainObject(moderation) && FREE_MODERATION.test(String(moderation.model))

const areOfClient = (tools: unknown) =>
  isListOf(tools ?? [], (tool) => CLIENT_TOOLS.has(tool.type) && !hasOtherParts(tool, TOOL_PARTS))

/** Whether the model is to think in a way of which nobody knows that it keeps to the limit of the answer. */
function thinksLonger(reasoning: unknown): boolean {
  if (!isPlainObject(reasoning)) return false
  return (reasoning.mode ?? 'standard') !== 'standard' || !Object.keys(reasoning).every((name) => REASONING.has(name))
}

/**
 * Whether an item of a conversation only names what OpenAI has stored. A reference may leave out its type; whatever else does
 * is a message, which has a role. Thoughts are in the request if they come encrypted.
 */
function isStored(item: RequestBody | null): boolean {
  if (item?.type === 'reasoning') return !item.encrypted_content
  return item?.type == null && item?.role == null
}

/** The most that a token of a prompt can cost: the model may write all of it to the prompt cache, and does so by itself. */
export function dearestInput({ input, write30m = input, write12h = input }: OpenAiPrice, request: RequestBody): number {
  const { prompt_cache_options: options, messages, input: items } = request
  return write12h > write30m && isKeptLonger([options, messages, items]) ? write12h : write30m
}

/** Whether anything in a request asks, for all of it or for a part, that the prompt cache keeps it for longer than half an hour. */
function isKeptLonger(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i++) if (isKeptLonger(value[i])) return true
    return false
  }
  const fields = value as Record<string, unknown>
  for (const name in fields) {
    const field = fields[name]
    if (name === 'ttl' ? typeof field === 'string' && field !== '30m' : isKeptLonger(field)) return true
  }
  return false
}
