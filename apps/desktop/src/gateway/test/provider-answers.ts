/** How the AI providers answer a question, whole or as a stream of events, in the forms that their client libraries read. */
import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Message, MessageDeltaUsage, RawMessageStreamEvent, Usage } from '@anthropic-ai/sdk/resources'
import type { ChatCompletion, ChatCompletionChunk, CompletionUsage, CreateEmbeddingResponse } from 'openai/resources'
import type {
  Response,
  ResponseOutputMessage,
  ResponseOutputText,
  ResponseUsage,
} from 'openai/resources/responses/responses'

export interface ProviderRequest {
  method: string
  /** Begins with the provider's id, such as `/openai/chat/completions`. */
  path: string
  headers: IncomingHttpHeaders
  body: string
}

interface PlayedAnswer {
  text: string
  embedding: number[]
  /** Those that are read from the prompt cache, or written to it, are a part of the `input`. */
  tokens: { input: number; cached: number; written?: number; output: number }
  /** How the account has its calls served. */
  tier?: 'default' | 'priority'
  region?: string
}

/** What every question gets, unless a test wants something else. */
export const ANSWER: PlayedAnswer = {
  text: 'Hello from the provider.',
  embedding: [0.25, -0.5, 1],
  tokens: { input: 1000, cached: 200, output: 34 },
}

interface Question extends Readonly<PlayedAnswer> {
  model: string
  stream?: boolean
  stream_options?: { include_usage?: boolean }
  input?: unknown
  encoding_format?: string
}

/** An event that is a text is sent as it stands. */
interface Answer {
  whole: object
  events?: readonly (object | string)[]
}

const ANSWERS: Record<string, (question: Question) => Answer> = {
  '/openai/chat/completions': chatCompletion,
  '/openai/responses': response,
  '/openai/embeddings': embeddings,
  '/openrouter/chat/completions': routedChatCompletion,
  '/anthropic/messages': message,
}

/** Answers a request as the provider in its path does. A test may name another text, or tokens that nobody has used. */
export async function answerAsProvider(
  { path, body }: ProviderRequest,
  response: ServerResponse,
  answer: Partial<PlayedAnswer> = {},
) {
  // The library of Anthropic adds the version to any address.
  const route = path.replace(/\?.*/, '').replace('/anthropic/v1/', '/anthropic/')
  const answerTo = ANSWERS[route]
  if (!answerTo) {
    response.writeHead(404, { 'content-type': 'application/json' })
    response.end('{"error":{"type":"not_found_error","message":"Not found"}}')
    return
  }
  const question: Question = { ...JSON.parse(body), ...ANSWER, ...answer }
  const { whole, events } = answerTo(question)
  if (!question.stream || !events) {
    response.writeHead(200, { 'content-type': 'application/json' })
    response.end(JSON.stringify(whole))
    return
  }
  response.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8' })
  await sendPieces(response, events.map(serverSentEvent))
}

/** Sends an answer so that a reader in this process gets each piece by itself, however it is cut. */
export async function sendPieces(response: ServerResponse, pieces: Iterable<string | Buffer>) {
  for (const piece of pieces) {
    await new Promise<void>((sent, fail) => response.write(piece, (error) => (error ? fail(error) : sent())))
    // The piece arrives in the first turn and is read in the second. What comes sooner would be joined to it.
    await nextTurn()
    await nextTurn()
  }
  response.end()
}

/** Events that have a type are named by it. */
function serverSentEvent(event: string | { type?: string }): string {
  if (typeof event === 'string') return event
  return `${event.type ? `event: ${event.type}\n` : ''}data: ${JSON.stringify(event)}\n\n`
}

const wordsOf = (text: string) => text.split(/(?<= )/)

function chatCompletion({ model, text, tokens, tier = 'default', stream_options }: Question, costs = {}) {
  const usage: CompletionUsage = {
    prompt_tokens: tokens.input,
    completion_tokens: tokens.output,
    total_tokens: tokens.input + tokens.output,
    prompt_tokens_details: { cached_tokens: tokens.cached, cache_write_tokens: tokens.written ?? 0, audio_tokens: 0 },
    completion_tokens_details: { reasoning_tokens: 0, audio_tokens: 0 },
    ...costs,
  }
  const identity = { id: 'chatcmpl-7Qx2', created: 1_772_357_400, model, service_tier: tier }
  const content = { role: 'assistant', content: text, refusal: null } as const
  const whole: ChatCompletion = {
    ...identity,
    object: 'chat.completion',
    choices: [{ index: 0, message: content, logprobs: null, finish_reason: 'stop' }],
    usage,
  }

  type Choice = ChatCompletionChunk.Choice
  const chunk = (choices: Choice[], used: CompletionUsage | null = null): ChatCompletionChunk => {
    const reported = stream_options?.include_usage ? { usage: used } : {}
    return { ...identity, object: 'chat.completion.chunk', choices, ...reported }
  }
  const delta = (delta: Choice['delta'], finish_reason: Choice['finish_reason'] = null) =>
    chunk([{ index: 0, delta, logprobs: null, finish_reason }])
  const events = [
    delta({ role: 'assistant', content: '', refusal: null }),
    ...wordsOf(text).map((word) => delta({ content: word })),
    delta({}, 'stop'),
    ...(stream_options?.include_usage ? [chunk([], usage)] : []),
    'data: [DONE]\n\n',
  ]
  return { whole, events }
}

/** OpenRouter always says what a call has cost, and sends comments while it looks for somebody who answers. */
function routedChatCompletion(question: Question): Answer {
  const costs = { cost: 0.00125, is_byok: false, cost_details: { upstream_inference_cost: null } }
  const { whole, events } = chatCompletion({ ...question, stream_options: { include_usage: true } }, costs)
  return { whole, events: [': OPENROUTER PROCESSING\n\n', ...events] }
}

function response({ model, text, tokens, tier = 'default' }: Question): Answer {
  const usage: ResponseUsage = {
    input_tokens: tokens.input,
    input_tokens_details: { cached_tokens: tokens.cached, cache_write_tokens: tokens.written ?? 0 },
    output_tokens: tokens.output,
    output_tokens_details: { reasoning_tokens: 0 },
    total_tokens: tokens.input + tokens.output,
  }
  const part: ResponseOutputText = { type: 'output_text', text, annotations: [], logprobs: [] }
  const begun: ResponseOutputMessage = {
    id: 'msg_7Qx2',
    type: 'message',
    status: 'in_progress',
    content: [],
    role: 'assistant',
  }
  const item: ResponseOutputMessage = { ...begun, status: 'completed', content: [part] }
  // The library itself adds `output_text`.
  const inProgress: Omit<Response, 'output_text'> = {
    id: 'resp_7Qx2',
    object: 'response',
    created_at: 1_772_357_400,
    status: 'in_progress',
    access_programs: null,
    error: null,
    incomplete_details: null,
    instructions: null,
    metadata: {},
    model,
    output: [],
    parallel_tool_calls: true,
    service_tier: 'auto',
    temperature: 1,
    tool_choice: 'auto',
    tools: [],
    top_p: 1,
  }
  const whole = { ...inProgress, status: 'completed', service_tier: tier, output: [item], usage }

  const place = { item_id: item.id, output_index: 0, content_index: 0 }
  const events = [
    { type: 'response.created', response: inProgress },
    { type: 'response.in_progress', response: inProgress },
    { type: 'response.output_item.added', output_index: 0, item: begun },
    { type: 'response.content_part.added', ...place, part: { ...part, text: '' } },
    ...wordsOf(text).map((delta) => ({ type: 'response.output_text.delta', ...place, delta, logprobs: [] })),
    { type: 'response.output_text.done', ...place, text, logprobs: [] },
    { type: 'response.content_part.done', ...place, part },
    { type: 'response.output_item.done', output_index: 0, item },
    { type: 'response.completed', response: whole },
  ]
  return { whole, events: events.map((event, sequence_number) => ({ ...event, sequence_number })) }
}

function embeddings({ model, input, embedding, tokens, encoding_format }: Question): Answer {
  // OpenAI's library asks for Base64 by itself, and makes numbers of it for its caller.
  const encoded = Buffer.from(new Float32Array(embedding).buffer).toString('base64') as unknown as number[]
  const sent = encoding_format === 'base64' ? encoded : embedding
  const whole: CreateEmbeddingResponse = {
    object: 'list',
    data: [input].flat().map((_, index) => ({ object: 'embedding', index, embedding: sent })),
    model,
    usage: { prompt_tokens: tokens.input, total_tokens: tokens.input },
  }
  return { whole }
}

function message({ model, text, tokens, region = 'global' }: Question): Answer {
  const { input, cached, written = 0 } = tokens
  const counts = {
    input_tokens: input - cached - written,
    cache_creation_input_tokens: written,
    cache_read_input_tokens: cached,
    output_tokens: tokens.output,
    output_tokens_details: null,
    server_tool_use: null,
  } satisfies MessageDeltaUsage
  const usage: Usage = {
    ...counts,
    cache_creation: { ephemeral_5m_input_tokens: 0, ephemeral_1h_input_tokens: written },
    inference_geo: region,
    service_tier: 'standard',
    speed: 'standard',
  }
  const end = { container: null, stop_details: null, stop_reason: 'end_turn', stop_sequence: null } as const
  const whole: Message = {
    id: 'msg_7Qx2',
    type: 'message',
    role: 'assistant',
    model,
    content: [{ type: 'text', text, citations: null }],
    diagnostics: null,
    ...end,
    usage,
  }
  const begun: Message = { ...whole, content: [], stop_reason: null, usage: { ...usage, output_tokens: 1 } }
  const events: (RawMessageStreamEvent | { type: 'ping' })[] = [
    { type: 'message_start', message: begun },
    { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '', citations: null } },
    { type: 'ping' },
    ...wordsOf(text).map((word) => {
      return { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: word } } as const
    }),
    { type: 'content_block_stop', index: 0 },
    { type: 'message_delta', delta: end, usage: counts },
    { type: 'message_stop' },
  ]
  return { whole, events }
}
