/*
 * Asks one short question through several client libraries and reduces each reply to a plain text
 * or a list of numbers. A row of the table joins a name, a function that makes the call and the
 * value it has to return, in the order that `it.each` hands to a test. Each call builds a new
 * client from the `Access` it is given, so the rows work against any server that has the providers
 * under `/openai`, `/openrouter` and `/anthropic`.
 */
import { createAnthropic } from '@ai-sdk/anthropic'
import { createOpenAI } from '@ai-sdk/openai'
import Anthropic from '@anthropic-ai/sdk'
import { embed, generateText, type LanguageModel, streamText } from 'ai'
import OpenAI from 'openai'
import { ANSWER } from './provider-answers.ts'

/** Where an app sends its calls, and what it shows there instead of a key. */
interface Access {
  url: string
  token: string
}

const prompt = 'Who are you?'
const messages = [{ role: 'user', content: prompt } as const]
const toGpt = { model: 'gpt-5', messages }
/**
 * Anthropic's API demands `max_tokens`, while the calls to OpenAI go without a limit.
 */
const toClaude = { model: 'claude-opus-5', messages, max_tokens: 1000 }
/**
 * Serves for a response and for an embedding, as both take a `model` and an `input`.
 */
const input = { model: 'gpt-5', input: prompt }

/**
 * Without retries a failed call is reported at once, and a test that lists the requests finds one
 * for each call.
 */
const openai = ({ url, token }: Access) => new OpenAI({ baseURL: `${url}/openai`, apiKey: token, maxRetries: 0 })
const openRouter = ({ url, token }: Access) =>
  new OpenAI({ baseURL: `${url}/openrouter`, apiKey: token, maxRetries: 0 })
/**
 * `authToken` is sent as `Authorization: Bearer`, where `apiKey` would go into `x-api-key`.
 */
const anthropic = ({ url, token }: Access) =>
  new Anthropic({ baseURL: `${url}/anthropic`, authToken: token, maxRetries: 0 })
/**
 * Leaves the API to the row: `gpt(at)('gpt-5')` uses responses, `.chat` chat completions and
 * `.embedding` embeddings.
 */
const gpt = ({ url, token }: Access) => createOpenAI({ baseURL: `${url}/openai`, apiKey: token })
const claude = ({ url, token }: Access) =>
  createAnthropic({ baseURL: `${url}/anthropic`, authToken: token })('claude-opus-5')

const textOf = ({ choices: [choice] }: OpenAI.ChatCompletion) => choice?.message.content
const chat = async (client: OpenAI) => textOf(await client.chat.completions.create(toGpt))
/**
 * The library joins the streamed chunks into a whole completion, so `textOf` can read both kinds.
 */
const streamedChat = async (client: OpenAI) => textOf(await client.chat.completions.stream(toGpt).finalChatCompletion())

/**
 * Gives false when the first block isn't a text, and undefined or false never equals an expected
 * answer.
 */
const textOfMessage = ({ content: [block] }: Anthropic.Message) => block?.type === 'text' && block.text

const text = async (model: LanguageModel) => (await generateText({ model, prompt, maxRetries: 0 })).text
/**
 * `streamText` returns before the reply is there. Its `text` is a promise that settles when the
 * stream has been read to the end.
 */
const streamedText = async (model: LanguageModel) => streamText({ model, prompt, maxRetries: 0 }).text

/** The client libraries that AI apps are built on: what each asks for, how, and the answer that it hands to the app. */
// biome-ignore format: a table reads by its columns
export const AI_CLIENTS: [string, (at: Access) => Promise<unknown>, unknown][] = [
  ['openai: a chat',                     (at) => chat(openai(at)), ANSWER.text],
  ['openai: a streamed chat',            (at) => streamedChat(openai(at)), ANSWER.text],
  ['openai: a chat at OpenRouter',       (at) => chat(openRouter(at)), ANSWER.text],
  ['openai: a streamed one there',       (at) => streamedChat(openRouter(at)), ANSWER.text],
  ['openai: a response',                 async (at) => (await openai(at).responses.create(input)).output_text, ANSWER.text],
  ['openai: a streamed response',        async (at) => (await openai(at).responses.stream(input).finalResponse()).output_text, ANSWER.text],
  ['openai: an embedding',               async (at) => (await openai(at).embeddings.create(input)).data[0]?.embedding, ANSWER.embedding],
  ['@anthropic-ai/sdk: a message',       async (at) => textOfMessage(await anthropic(at).messages.create(toClaude)), ANSWER.text],
  ['@anthropic-ai/sdk: a streamed one',  async (at) => textOfMessage(await anthropic(at).messages.stream(toClaude).finalMessage()), ANSWER.text],
  ['ai: a chat at OpenAI',               (at) => text(gpt(at).chat('gpt-5')), ANSWER.text],
  ['ai: a streamed chat at OpenAI',      (at) => streamedText(gpt(at).chat('gpt-5')), ANSWER.text],
  ['ai: a response of OpenAI',           (at) => text(gpt(at)('gpt-5')), ANSWER.text],
  ['ai: a streamed response of OpenAI',  (at) => streamedText(gpt(at)('gpt-5')), ANSWER.text],
  ['ai: an embedding of OpenAI',         async (at) => (await embed({ model: gpt(at).embedding('gpt-5'), value: prompt })).embedding, ANSWER.embedding],
  ['ai: a message of Anthropic',         (at) => text(claude(at)), ANSWER.text],
  ['ai: a streamed one of Anthropic',    (at) => streamedText(claude(at)), ANSWER.text],
]
