/**
 * All that the providers' own libraries can put into a request, and whether it has a price under a cap in dollars. When a newer
 * library knows more, this file doesn't compile until somebody has judged that, too.
 */
import type { ContentBlockParam, MessageCreateParams, ToolChoice, ToolUnion } from '@anthropic-ai/sdk/resources'
import type {
  BetaContentBlockParam,
  MessageCreateParams as BetaMessageCreateParams,
  BetaToolChoice,
  BetaToolUnion,
} from '@anthropic-ai/sdk/resources/beta/messages/messages'
import type {
  ChatCompletionContentPart,
  ChatCompletionCreateParams,
  ChatCompletionTool,
  ChatCompletionToolChoiceOption,
} from 'openai/resources'
import type {
  ResponseCreateParams,
  ResponseInputItem,
  ResponseUserInputContent,
  Tool,
} from 'openai/resources/responses/responses'
import { expect, it } from 'vitest'
import { quoteRequest } from './request-bound.ts'

/**
 * Distributes over a union and collects the literal in the `type` of each member. `Extract` drops
 * the undefined or null of an optional `type`, and a member that is a plain word, such as the
 * choice 'auto', adds nothing.
 */
type TypesOf<Part> = Part extends { type?: infer Type } ? Extract<Type, string> : never
/**
 * Record demands a key for each type in the union, so a type that a library adds, and one that it
 * drops, both stop the compiler at the table that judges them.
 */
type Judged<Part> = Readonly<Record<TypesOf<Part>, boolean>>

/** A value that the setting can have, and whether a request with it has a price. */
type Setting = readonly [value: unknown, isPriced: boolean]
/**
 * A bare `keyof` of a union would give only the names that all its members share. `Params extends
 * unknown` takes the members one by one, so a setting that only the streaming or only the beta
 * variant knows needs a row, too.
 */
type Settings<Params> = Readonly<Record<Params extends unknown ? keyof Params : never, Setting>>

/**
 * All three routes take this one, since it has a role and plain text but no `type`. Tests that
 * judge the messages themselves replace it.
 */
const message = { role: 'user', content: 'Hi' }
/**
 * A tool's result without its `output`. The rows that use it add an output or another field, so
 * that what they add decides the verdict.
 */
const CALLED = { type: 'function_call_output', call_id: 'call_1' }

/**
 * Hands over the request as an object, not as JSON, the way that `quoteRequest` takes it.
 */
function quote(provider: 'openai' | 'anthropic', route: string, request: object) {
  // The size is always given as 1000 bytes, whatever the request holds. So a verdict can't change
  // because a row is longer than another; only the provider, the route and the request differ.
  return quoteRequest({ provider, route, bytes: 1000, request })
}
/**
 * The changes are spread last and replace a default whole. With { messages: [...] } nothing of the
 * first message is left, while the model and the limit of one token stay.
 */
const quoteChat = (changes: object) =>
  quote('openai', 'chat/completions', { model: 'gpt-5', max_tokens: 1, messages: [message], ...changes })
/**
 * This route has other names for the same things: `max_output_tokens` for the limit and `input`
 * for the messages. A change under the chat's names would add a setting here instead of replacing
 * one.
 */
const quoteResponse = (changes: object) =>
  quote('openai', 'responses', { model: 'gpt-5', max_output_tokens: 1, input: [message], ...changes })
/**
 * Anthropic's model and route, with the limit under the chat's name `max_tokens`. A row can thus
 * change one setting and still leave a request with a model, a limit and a message.
 */
const quoteMessage = (changes: object) =>
  quote('anthropic', 'messages', { model: 'claude-opus-5', max_tokens: 1, messages: [message], ...changes })

/**
 * Only `ok` counts, so a refusal for whatever reason reads as false. A false row means something
 * because a row of the same shape with another type or value is priced. Whether a priced request
 * held an unknown setting is lost here; only the last test looks at that.
 */
const isChatPriced = (changes: object) => quoteChat(changes).ok
/**
 * The same for a response. It also serves for single items, parts and tools, which the caller
 * first wraps into `input` or `tools`.
 */
const isResponsePriced = (changes: object) => quoteResponse(changes).ok
/**
 * The same for Anthropic's messages, where instructions go into `system` and not among the
 * messages.
 */
const isMessagePriced = (changes: object) => quoteMessage(changes).ok

// biome-ignore format: many short rows
const RESPONSE_ITEMS: Judged<ResponseInputItem> = {
  message: true, function_call: true, function_call_output: true, custom_tool_call: true, custom_tool_call_output: true,
  local_shell_call: true, local_shell_call_output: true,
  // Without their text, thoughts are stored at OpenAI.
  reasoning: false, item_reference: false, compaction: false, compaction_trigger: false, additional_tools: true,
  configuration_update: false, reasoning_deadline: false, current_time_reminder: false, clock_call: false,
  clock_call_output: false, file_search_call: false, computer_call: false, computer_call_output: false,
  web_search_call: false, tool_search_call: false, tool_search_output: false, image_generation_call: false,
  code_interpreter_call: false, shell_call: false, shell_call_output: false, apply_patch_call: false,
  apply_patch_call_output: false, mcp_list_tools: false, mcp_approval_request: false, mcp_approval_response: false,
  mcp_call: false, program: false, program_output: false, video_metadata_call: false, video_metadata_call_output: false,
  video_read_call: false, video_read_call_output: false,
}
// biome-ignore format: many short rows
const RESPONSE_PARTS: Judged<ResponseUserInputContent> = {
  input_text: true, input_image: false, input_file: false, input_audio: false, input_video_reference: false,
}
// biome-ignore format: many short rows
const RESPONSE_TOOLS: Judged<Tool> = {
  function: true, custom: true, local_shell: true,
  file_search: false, computer: false, computer_use_preview: false, web_search: false, web_search_2025_08_26: false,
  web_search_preview: false, web_search_preview_2025_03_11: false, shell: false, tool_search: false, apply_patch: false,
  namespace: false, mcp: false, code_interpreter: false, clock: false, programmatic_tool_calling: false,
  image_generation: false, video_read: false,
}
// biome-ignore format: many short rows
const RESPONSE_TOOL_CHOICES: Judged<ResponseCreateParams['tool_choice']> = {
  function: true, custom: true, allowed_tools: true,
  file_search: false, web_search_preview: false, web_search_preview_2025_03_11: false, computer: false,
  computer_use: false, computer_use_preview: false, image_generation: false, code_interpreter: false, mcp: false,
  programmatic_tool_calling: false, apply_patch: false, shell: false,
}
/**
 * Only text is priced. A picture, a recording or a file can cost more tokens than the few bytes
 * that name it, so the size of the request says nothing of its price.
 */
const CHAT_PARTS: Judged<ChatCompletionContentPart> = { text: true, image_url: false, input_audio: false, file: false }
/**
 * Both kinds are run by the app and not by OpenAI, so they add nothing but the text that describes
 * them.
 */
const CHAT_TOOLS: Judged<ChatCompletionTool> = { function: true, custom: true }
/**
 * The library also allows plain words here, such as 'auto'. They have no `type` and so no key in
 * this table; 'auto' has its row in OPENAI_SETTINGS.
 */
const CHAT_TOOL_CHOICES: Judged<ChatCompletionToolChoiceOption> = { function: true, custom: true, allowed_tools: true }

// biome-ignore format: many short rows
const BLOCKS: Judged<ContentBlockParam | BetaContentBlockParam> = {
  text: true, thinking: true, redacted_thinking: true, tool_use: true, tool_result: true, search_result: true,
  image: false, document: false, container_upload: false, server_tool_use: false, web_search_tool_result: false,
  web_fetch_tool_result: false, code_execution_tool_result: false, bash_code_execution_tool_result: false,
  text_editor_code_execution_tool_result: false, tool_search_tool_result: false, advisor_tool_result: false,
  mcp_tool_use: false, mcp_tool_result: false, mcp_tool_listing: false, compaction: false, tool_addition: false,
  tool_removal: false, fallback: false,
}
// biome-ignore format: many short rows
const MESSAGE_TOOLS: Judged<ToolUnion | BetaToolUnion> = {
  custom: true, bash_20241022: true, bash_20250124: true, text_editor_20241022: true, text_editor_20250124: true,
  text_editor_20250429: true, text_editor_20250728: true, computer_20241022: true, computer_20250124: true,
  computer_20251124: true, memory_20250818: true, wait_20261101: true,
  browser_toolset_20260801: false, computer_toolset_20260801: false, code_execution_20250522: false,
  code_execution_20250825: false, code_execution_20260120: false, code_execution_20260521: false,
  web_search_20250305: false, web_search_20260209: false, web_search_20260318: false, web_fetch_20250910: false,
  web_fetch_20260209: false, web_fetch_20260309: false, web_fetch_20260318: false, advisor_20260301: false,
  tool_search_tool_bm25: false, tool_search_tool_bm25_20251119: false, tool_search_tool_regex: false,
  tool_search_tool_regex_20251119: false, mcp_toolset: false,
}
/**
 * Anthropic wraps even the simple choices into objects, so 'auto', 'any' and 'none' are keys here,
 * unlike in OpenAI's tables.
 */
const MESSAGE_TOOL_CHOICES: Judged<ToolChoice | BetaToolChoice> = { auto: true, any: true, tool: true, none: true }

// Each row names a table and puts one bare part at its place in an otherwise plain request.
// RESPONSE_PARTS and BLOCKS come twice, since the same kind can stand in two places: in a message
// or a tool's result, and in a message or the instructions. Their verdicts must hold in both, so a
// type that should be judged differently by place would need a table of its own.
it.each<[string, Readonly<Record<string, boolean>>, (part: { type: string }) => boolean]>([
  ['items of a response', RESPONSE_ITEMS, (item) => isResponsePriced({ input: [message, item] })],
  ['parts of its messages', RESPONSE_PARTS, (part) => isResponsePriced({ input: [{ role: 'user', content: [part] }] })],
  ['results of its tools', RESPONSE_PARTS, (part) => isResponsePriced({ input: [{ ...CALLED, output: [part] }] })],
  ['tools of a response', RESPONSE_TOOLS, (tool) => isResponsePriced({ tools: [tool] })],
  ['choices among them', RESPONSE_TOOL_CHOICES, (choice) => isResponsePriced({ tool_choice: choice })],
  ['parts of a chat', CHAT_PARTS, (part) => isChatPriced({ messages: [{ role: 'user', content: [part] }] })],
  ['tools of a chat', CHAT_TOOLS, (tool) => isChatPriced({ tools: [tool] })],
  ['choices among the tools of a chat', CHAT_TOOL_CHOICES, (choice) => isChatPriced({ tool_choice: choice })],
  ['blocks of a message', BLOCKS, (block) => isMessagePriced({ messages: [{ role: 'user', content: [block] }] })],
  ['instructions', BLOCKS, (block) => isMessagePriced({ system: [block] })],
  ['tools of a message', MESSAGE_TOOLS, (tool) => isMessagePriced({ tools: [tool] })],
  ['choices among the tools of a message', MESSAGE_TOOL_CHOICES, (choice) => isMessagePriced({ tool_choice: choice })],
])('prices only those %s that cost no more than their text', (_what, judged, isPricedWith) => {
  // The types come from the table, so a row that the compiler demands is tested without a change
  // here.
  const types = Object.keys(judged)
  // The part has nothing but its `type`, so the verdict rests on that alone. For CHAT_PARTS the
  // result has to be { text: true, image_url: false, input_audio: false, file: false }. Comparing
  // the whole object shows every wrong type at once, where a loop of checks would stop at the
  // first.
  expect(Object.fromEntries(types.map((type) => [type, isPricedWith({ type })]))).toEqual(judged)
  // Unknown types have to be refused, not guessed at: a library or an app may be newer than these
  // tables, and its new part may cost more than its text.
  expect(isPricedWith({ type: 'something_new' })).toBe(false)
})

/**
 * A schema whose property is called 'video' and has the type 'image'. Those are words of the app's
 * own schema and no media, so a search for such words through the whole request would refuse it
 * wrongly. It stands in a chat's `functions` and `response_format`, a response's `text`, and a
 * message's `output_config` and `output_format`, all of them priced.
 */
const schema = { type: 'json_schema', schema: { type: 'object', properties: { video: { type: 'image' } } } }

/** What both of OpenAI's routes know. */
const OPENAI_SETTINGS = {
  model: ['gpt-5', true],
  metadata: [{ a: 'b' }, true],
  moderation: [{ model: 'omni-moderation-latest', policy: { input: { mode: 'block' } } }, true],
  parallel_tool_calls: [true, true],
  prompt_cache_key: ['key', true],
  prompt_cache_options: [{ mode: 'explicit', ttl: '12h' }, true],
  prompt_cache_retention: ['24h', true],
  safety_identifier: ['ada', true],
  service_tier: ['priority', false],
  store: [true, true],
  stream: [true, true],
  stream_options: [{ include_obfuscation: false }, true],
  temperature: [1, true],
  tool_choice: ['auto', true],
  tools: [[], true],
  top_logprobs: [2, true],
  top_p: [1, true],
  user: ['ada', true],
} as const

/**
 * A verdict belongs to the value in its row, not to the setting as such. `n` is refused with 2,
 * which asks for two answers and so for twice the output, and `modalities` with 'audio' in it. The
 * rows that both routes share come from the spread, so a change there changes the test of
 * responses, too.
 */
const CHAT_SETTINGS: Settings<ChatCompletionCreateParams> = {
  ...OPENAI_SETTINGS,
  messages: [[message], true],
  audio: [{ format: 'mp3', voice: 'ash' }, false],
  frequency_penalty: [1, true],
  function_call: [{ name: 'read' }, true],
  functions: [[{ name: 'read', parameters: schema }], true],
  logit_bias: [{ 50256: -100 }, true],
  logprobs: [true, true],
  max_completion_tokens: [5, true],
  max_tokens: [5, true],
  modalities: [['text', 'audio'], false],
  n: [2, false],
  prediction: [{ type: 'content', content: 'Hi' }, false],
  presence_penalty: [1, true],
  reasoning_effort: ['high', true],
  response_format: [schema, true],
  seed: [1, true],
  stop: [['end'], true],
  verbosity: ['low', true],
  web_search_options: [{}, false],
}

/**
 * `conversation`, `previous_response_id` and `prompt` are refused although they are short: they
 * point to content that is stored at OpenAI, which the size of the request doesn't include.
 * `reasoning` is refused for the pair of effort and mode 'pro' in its row, which doesn't say that
 * an effort alone has no price.
 */
const RESPONSE_SETTINGS: Settings<ResponseCreateParams> = {
  ...OPENAI_SETTINGS,
  access_programs: [{ cyber: 'daybreak_red' }, false],
  background: [true, true],
  background_options: [{ completion_window: '8h' }, true],
  context_management: [[{ type: 'compaction' }], false],
  conversation: ['conv_1', false],
  image: [{ context_compression: 'enabled' }, true],
  include: [['reasoning.encrypted_content'], true],
  input: ['Hi', true],
  instructions: ['Be kind.', true],
  max_output_tokens: [5, true],
  max_tool_calls: [5, true],
  previous_response_id: ['resp_1', false],
  prompt: [{ id: 'pmpt_1' }, false],
  reasoning: [{ effort: 'high', mode: 'pro' }, false],
  storage_routing: [{ routing_key: 'a' }, true],
  text: [{ verbosity: 'low', format: schema }, true],
  truncation: ['auto', true],
}

/**
 * The union joins the plain and the beta library, so a setting that either of them knows needs a
 * row. Rows ask only for a price, not whether Anthropic would take the request: `thinking` has a
 * budget of 1024 tokens here beside a `max_tokens` of 1. An empty list isn't harmless by itself
 * either, as `mcp_servers` is refused with one while `tools` is priced.
 */
const MESSAGE_SETTINGS: Settings<MessageCreateParams | BetaMessageCreateParams> = {
  model: ['claude-opus-5', true],
  messages: [[message], true],
  max_tokens: [5, true],
  // The library sends these two as headers, and no header of an app is passed on.
  betas: [['compact-2026-01-12'], false],
  user_profile_id: ['ada', true],
  workspace_id: ['work', true],
  billing_policy: [{ type: 'billing_policy', bill_to: 'self' }, false],
  cache_control: [{ type: 'ephemeral', ttl: '1h' }, true],
  compaction: [{ type: 'summarize' }, false],
  container: ['container_1', false],
  context_management: [{ edits: [{ type: 'compact_20260112' }] }, false],
  diagnostics: [{ previous_message_id: null }, true],
  fallback_credit_token: ['token', true],
  fallbacks: ['default', false],
  inference_geo: ['us', true],
  mcp_servers: [[], false],
  metadata: [{ user_id: 'ada' }, true],
  output_config: [{ effort: 'high', format: schema }, true],
  output_format: [schema, true],
  resumption: [{ type: 'enabled', token: 'token' }, false],
  server_timeout_minutes: [5, true],
  service_tier: ['auto', true],
  speed: ['fast', false],
  stop_sequences: [['end'], true],
  stream: [true, true],
  system: ['Be kind.', true],
  thinking: [{ type: 'enabled', budget_tokens: 1024 }, true],
  thread: [{ type: 'continue', previous_message_id: 'msg_1' }, false],
  tool_choice: [{ type: 'auto' }, true],
  tools: [[], true],
}

// Each row has two requests that differ only in the value of an unknown field `more`. A number, a
// word or a flag can't carry content, but an object or a list could, so even an empty one is
// refused. The tool has no `type`, which Anthropic allows for an app's own tools.
it.each<[string, (changes: object) => boolean, object, object]>([
  [
    'parts of a chat',
    isChatPriced,
    { messages: [{ ...message, name: 'ada' }] },
    { messages: [{ ...message, more: {} }] },
  ],
  ['items of a response', isResponsePriced, { input: [{ ...CALLED, more: 1 }] }, { input: [{ ...CALLED, more: [] }] }],
  [
    'blocks of a message',
    isMessagePriced,
    { system: [{ type: 'text', more: 1 }] },
    { system: [{ type: 'text', more: {} }] },
  ],
  ['tools', isMessagePriced, { tools: [{ name: 'a', more: true }] }, { tools: [{ name: 'a', more: { url: 'x' } }] }],
])('lets %s have new plain settings, but no new parts', (_what, isPricedWith, plain, parts) => {
  // One comparison for both, so that a failure shows whether the plain value was refused or the
  // part let through.
  expect([isPricedWith(plain), isPricedWith(parts)]).toEqual([true, false])
})

/**
 * With its encrypted text the thought is complete in the request and has a price. The bare { type:
 * 'reasoning' } in RESPONSE_ITEMS has none.
 */
const thought = { type: 'reasoning', summary: [], encrypted_content: 'gAAAA' }
/**
 * Data of an app that looks like a part: it has a `type` that no table knows and a key called
 * 'video'. Below `parsed` and `parsed_arguments` neither may lead to a refusal.
 */
const data = { type: 'invoice', video: 'none' }

/** What a library has read out of an answer, and what the next one may add to it. */
const ADDED = [
  { parsed: data },
  { parsed_arguments: data },
  { annotations: [] },
  { something_new: { of: [{ it: 1 }] } },
]
/** What costs more than its text. */
const PICTURES = [{ something_new: [{ type: 'image' }] }, { something_new: { file_id: 'a' } }, { audio: { id: 'a' } }]

// biome-ignore format: a table reads by its columns
it.each<[string, (more: object) => boolean]>([
  ['a chat',             (more) => isChatPriced({ messages: [{ role: 'assistant', content: 'Hi', ...more }] })],
  ['a chat with a tool', (more) => isChatPriced({ messages: [{ role: 'assistant', tool_calls: [{ function: more }] }] })],
  ['a response',         (more) => isResponsePriced({ input: [{ ...thought, ...more }] })],
  ['a tool in it',       (more) => isResponsePriced({ input: [{ type: 'function_call', ...more }] })],
  ['a message',          (more) => isMessagePriced({ messages: [{ role: 'assistant', content: [{ type: 'text', ...more }] }] })],
])('prices an answer that is sent back with whatever the library has added: %s', (_what, isPricedWith) => {
  // `every` and `some` make one wrong verdict enough to fail: each addition has to be priced, and
  // not one of the pictures. Here an unknown field may hold nested objects, unlike in the user's
  // messages and tool results above, because apps send answers back as their library has read
  // them. A picture, a file or a recording below such a field still has to be found.
  expect([ADDED.every(isPricedWith), PICTURES.some(isPricedWith)]).toEqual([true, false])
})

// The model inside `moderation` is a second one that the request can name, beside the one that
// answers.
it('takes no model to moderate a text that costs something', () => {
  // The name of the model decides. The same setting with 'omni-moderation-latest', which is free,
  // is priced in OPENAI_SETTINGS.
  expect(isResponsePriced({ moderation: { model: 'gpt-5' } })).toBe(false)
})

// Tries the settings one at a time on top of the defaults, so nothing here tells how two of them
// work together.
it.each([
  ['a chat', CHAT_SETTINGS, quoteChat],
  ['a response', RESPONSE_SETTINGS, quoteResponse],
  ['a message', MESSAGE_SETTINGS, quoteMessage],
])(
  'prices %s with any setting that can’t make it dearer',
  (_what, settings: Readonly<Record<string, Setting>>, quoteWith) => {
    // Gives one of three verdicts: false for a refusal, true for a price with all settings known,
    // and 'new' for a price with one that isn't. A null under an unknown name gives true, so it
    // counts as not set.
    const judge = (name: string, value: unknown) => {
      const quoted = quoteWith({ [name]: value })
      // `open.other` marks a quote whose request has a setting that nobody has judged.
      // `mostPercent` then assumes the dearest terms for the call, so 'new' isn't as good as true.
      return quoted.ok && (quoted.quote.open.other ? 'new' : true)
    }
    const judged = Object.entries(settings)
    // A row with true therefore also fails on 'new': the setting has to be known by its name, not
    // just let through as a plain value. Names stay beside the verdicts so that a failure tells
    // which setting it was.
    expect(judged.map(([name, [value]]) => [name, judge(name, value)])).toEqual(
      judged.map(([name, [, isPriced]]) => [name, isPriced]),
    )
    // A new version of an app may bring a plain setting, but no parts that nobody knows.
    expect([true, 'word', null, {}, []].map((value) => judge('something_new', value))).toEqual([
      'new',
      'new',
      true,
      false,
      false,
    ])
  },
)
