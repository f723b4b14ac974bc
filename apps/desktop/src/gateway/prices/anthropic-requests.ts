/**
 * Which requests to Anthropic cost no more than their tokens at the listed prices. The tables name what is known to be so, by
 * the types of Anthropic's own client library. A request with anything else has no price.
 */
import { holdsOther, type KnownParts } from './request-content.ts'
import { hasNewSetting, hasOtherParts, isListOf, type OpenTerms, type RequestBody } from './request-parts.ts'

/** What stands in `messages` and `system`. Parts whose type is null are none. */
const CONVERSATION: KnownParts = {
  types: new Set([
    null,
    'text',
    'thinking',
    'redacted_thinking',
    'tool_use',
    'tool_result',
    'search_result',
    // How long a part is cached, and who has called a tool: the model itself.
    'ephemeral',
    'direct',
    // Where the model has read what it says.
    'char_location',
    'page_location',
    'content_block_location',
    'search_result_location',
    'web_search_result_location',
  ]),
  fields: new Set(['content', 'citations', 'cache_control', 'caller']),
  // The arguments of a tool call.
  data: new Set(['input']),
}

/** The tools that the app runs itself. For Anthropic's own, the model may be called again and again. */
const CLIENT_TOOLS = new Set<unknown>([
  undefined,
  'custom',
  'bash_20241022',
  'bash_20250124',
  'text_editor_20241022',
  'text_editor_20250124',
  'text_editor_20250429',
  'text_editor_20250728',
  'computer_20241022',
  'computer_20250124',
  'computer_20251124',
  'memory_20250818',
  'wait_20261101',
])

const TOOL_PARTS = new Set(['input_schema', 'input_examples', 'cache_control', 'allowed_callers'])

const TOOL_CHOICES: KnownParts = { types: new Set(['auto', 'any', 'tool', 'none']), fields: new Set() }

/** The settings with parts of their own. */
const SETTINGS = new Set([
  'messages',
  'system',
  'tools',
  'tool_choice',
  'thinking',
  'output_config',
  'output_format',
  'stop_sequences',
  'cache_control',
  'metadata',
  'diagnostics',
])

/** The plain settings. Of all others, nobody knows what they make of a price. */
// biome-ignore format: many short rows
const PLAIN_SETTINGS = new Set([
  'model', 'max_tokens', 'service_tier', 'inference_geo', 'speed', 'temperature', 'top_p', 'top_k', 'stream',
  'server_timeout_minutes', 'user_profile_id', 'workspace_id', 'fallback_credit_token',
])

const LISTED_TIERS: readonly unknown[] = ['auto', 'standard_only']

/** Whether a request can cost more than its tokens at the listed prices. */
export function hasAnthropicExtras(request: RequestBody): boolean {
  const { service_tier: tier, speed, container, fallbacks, tools, tool_choice: choice, system, messages } = request
  if (hasOtherParts(request, SETTINGS)) return true
  if ((speed ?? 'standard') !== 'standard' || !LISTED_TIERS.includes(tier ?? 'auto')) return true
  if (Object.hasOwn(request, 'mcp_servers')) return true
  // A container has files that the model reads, and another model that answers instead has a price of its own.
  if (container != null || fallbacks != null) return true
  if (!isListOf(tools ?? [], isClientTool) || holdsOther(choice, TOOL_CHOICES)) return true
  return holdsOther(system, CONVERSATION) || holdsOther(messages, CONVERSATION)
}

/** What a request doesn't say of its price. */
export function openAnthropicTerms(request: RequestBody): OpenTerms {
  const tier = (request.service_tier ?? 'auto') === 'auto'
  return { tier, region: request.inference_geo == null, other: hasNewSetting(request, SETTINGS, PLAIN_SETTINGS) }
}

const isClientTool = (tool: RequestBody) => CLIENT_TOOLS.has(tool.type) && !hasOtherParts(tool, TOOL_PARTS)
