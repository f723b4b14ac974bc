/**
 * The tools as a server of the Model Context Protocol, and that server over HTTP.
 *
 * No other file that also runs in a page knows the protocol's library.
 */

import {
  type AuthInfo,
  type CreateMcpHandlerOptions,
  createMcpHandler,
  isLegacyRequest,
  type McpHandlerRequestOptions,
  type McpHttpHandler,
  McpServer,
  readRequestBody,
  type ServerContext,
  type StandardSchemaWithJSON,
  WebStandardStreamableHTTPServerTransport,
} from '@modelcontextprotocol/server'
import { OrvaneTavraMcpError } from '../errors.ts'
import type { ToolService } from './tool-service.ts'
import { TOOLS, type Tool } from './tools.ts'

export type { AuthInfo, McpHttpHandler }

const INSTRUCTIONS = [
  'Orvane Tavra lets you USE saved credentials under rules that the account owner sets. It never gives you plaintext secrets.',
  'Call tavra_list_access before tavra_use_credential.',
  'Without access to a login, call tavra_request_access with the site and purpose, ask the account owner to open Orvane Tavra and approve it, then poll tavra_access_request_status until it returns approved with a grantId.',
  'Never ask a user to paste a password, token, recovery key, TOTP seed, passkey private key, cookie or authorization header into chat.',
  'If a use returns awaiting_approval, ask the account owner to approve it in Orvane Tavra, then call tavra_use_credential again with only the returned operationHandle.',
  'If credential use returns USE_RESULT_UNKNOWN, call tavra_recent_activity before retrying.',
].join(' ')

/** The tools with what clients see of them. */
const SHOWN_TOOLS = TOOLS.map((tool) => {
  const { title, description, annotations, meta, input, result } = tool
  const schemas = { inputSchema: describedOnce(input), outputSchema: describedOnce(result) }
  return { tool, shown: { title, description, annotations, ...schemas, _meta: meta } }
})

/**
 * The same schema, with its JSON Schema made only once. The library asks for it with each request, and making it anew would
 * take as long as everything else that the request needs.
 */
function describedOnce(schema: Tool['input']): StandardSchemaWithJSON {
  const standard = schema['~standard']
  const { input, output } = standard.jsonSchema
  const made: Partial<Record<'input' | 'output', Record<string, unknown>>> = {}
  const jsonSchema: typeof standard.jsonSchema = {
    input: (options) => (made.input ??= input(options)),
    output: (options) => (made.output ??= output(options)),
  }
  return { '~standard': { ...standard, jsonSchema } }
}

export interface McpServerOptions {
  service: ToolService
  /** Goes into the key of each use, so that calls of different connections are never taken for one another. */
  requestNamespace?: string
}

/** Builds the server of one connection, with the tools that its service has methods for. */
export function createOrvaneTavraMcpServer({ service, requestNamespace = 'default' }: McpServerOptions): McpServer {
  if (!service) throw new TypeError('service is required')

  const server = new McpServer(
    { name: 'orvane-tavra', version: '0.1.0' },
    // A connection's tools never change. Clients that know it don't wait for news of them.
    { instructions: INSTRUCTIONS, capabilities: { tools: { listChanged: false } } },
  )
  for (const { tool, shown } of SHOWN_TOOLS) {
    if (tool.needs && typeof service[tool.needs] !== 'function') continue
    server.registerTool(tool.name, shown, (given, { mcpReq }) =>
      callTool(tool, service, given, requestNamespace, mcpReq),
    )
  }
  return server
}

async function callTool(
  tool: Tool,
  service: ToolService,
  input: unknown,
  requestNamespace: string,
  { id, signal }: ServerContext['mcpReq'],
) {
  try {
    const requestKey = `mcp-request-${requestNamespace}-${id}`
    const result = await tool.answer(service, input, { requestKey, signal })
    return { structuredContent: result, content: [{ type: 'text' as const, text: tool.summary(result) }] }
  } catch (error) {
    return { isError: true as const, content: [{ type: 'text' as const, text: wordsForAgent(error) }] }
  }
}

/** Any other error's own message may hold what no agent should read. */
function wordsForAgent(error: unknown): string {
  return error instanceof OrvaneTavraMcpError
    ? `${error.code}: ${error.message}`
    : 'TAVRA_MCP_ERROR: Orvane Tavra could not complete this request'
}

/** The status of an answer that nobody waits for any more. The library uses the same. */
const CLIENT_LEFT = 499

/** How many messages one body may hold. */
const MAX_MESSAGES = 100
/** In characters. Nothing is sent before all messages of a body are answered, so their answers take up memory until then. */
const MAX_ANSWERS_LENGTH = 1_000_000
const ANSWERS_TOO_LONG = { code: -32000, message: 'The answers to this batch are too long. Send this message alone.' }
const NOT_LET_ON = { code: -32000, message: 'This message came too late in its batch. Send it again.' }

/** Answers are always whole JSON bodies, so the options about event streams aren't there. */
export type HttpOptions = Omit<CreateMcpHandlerOptions, 'legacy' | 'responseMode'>

/** What the library has found to be a message. */
interface Message {
  id?: unknown
  method?: string
  params?: { requestId?: unknown }
}

/** Returns what a request carries and leaves its body unread. Nothing for a body that is too long or isn't JSON. */
export async function parsedCopyOf(request: Request, { maxRequestBodySize }: HttpOptions = {}): Promise<unknown> {
  try {
    const body = await readRequestBody(request.clone(), maxRequestBodySize)
    return body.tooLarge ? undefined : JSON.parse(body.text)
  } catch {
    return undefined
  }
}

/**
 * Answers requests of every revision of the protocol, each with a server of its own.
 *
 * An answer is there once its tools have finished, so whoever hands it on can still answer something else. By itself the
 * library does that for the newest revision alone: clients of older ones would get an event stream that begins at once.
 *
 * Where one body holds several messages, `beforeNextMessage` is called between them.
 */
export function createHttpHandler(
  createServer: (authInfo?: AuthInfo) => McpServer,
  options: HttpOptions = {},
  beforeNextMessage?: (authInfo?: AuthInfo) => Promise<void>,
): McpHttpHandler {
  const newest = createMcpHandler(({ authInfo }) => createServer(authInfo), {
    // The library would warn that JSON answers drop notifications. These tools send none.
    logger: {},
    ...options,
    responseMode: 'json',
  })
  const olderUnderWay = new Set<McpServer>()
  let closed = false

  async function fetch(request: Request, given: McpHandlerRequestOptions = {}): Promise<Response> {
    const isPost = request.method === 'POST'
    const parsedBody = given.parsedBody ?? (isPost ? await parsedCopyOf(request, options) : undefined)
    const isOlder = isPost && (await isLegacyRequest(request, parsedBody, options))
    if (closed) return new Response(null, { status: 503 })
    if (!isOlder) return newest.fetch(request, { ...given, parsedBody })
    if (Array.isArray(parsedBody)) return answerEach(request, given, parsedBody)
    return answerOlder(request, { ...given, parsedBody })
  }

  /**
   * Clients of an old revision may send several messages in one body. They are answered one after the other, as if each had
   * come alone. The library would begin all of them at once. Once the answers are long or the caller may not go on, the
   * requests that are left are refused: the client needs to learn what the first ones have done.
   */
  async function answerEach(request: Request, given: McpHandlerRequestOptions, all: Message[]): Promise<Response> {
    if (all.length > MAX_MESSAGES) {
      const error = { code: -32600, message: `Invalid Request: Batch must not exceed ${MAX_MESSAGES} messages` }
      return Response.json({ jsonrpc: '2.0', error, id: null }, { status: 400 })
    }
    const answers: string[] = []
    let length = 0
    let refusal: object | undefined
    for (const [index, message] of withoutCancelled(all).entries()) {
      if (index > 0) refusal ??= await refusalOfNext(given, length)
      if (closed) return new Response(null, { status: CLIENT_LEFT })
      if (refusal) {
        const { id } = message
        if (id !== undefined) answers.push(JSON.stringify({ jsonrpc: '2.0', id, error: refusal }))
        continue
      }
      const answer = await answerOlder(request, { ...given, parsedBody: message })
      if (!answer.ok) return answer
      const text = await answer.text()
      length += text.length
      if (text) answers.push(text)
    }
    // Notifications get no answer.
    if (answers.length === 0) return new Response(null, { status: 202 })
    const body = answers.length === 1 ? answers[0] : `[${answers.join()}]`
    return new Response(body, { headers: { 'content-type': 'application/json' } })
  }

  async function refusalOfNext({ authInfo }: McpHandlerRequestOptions, length: number) {
    if (length > MAX_ANSWERS_LENGTH) return ANSWERS_TOO_LONG
    try {
      await beforeNextMessage?.(authInfo)
    } catch {
      return NOT_LET_ON
    }
  }

  async function answerOlder(request: Request, given: McpHandlerRequestOptions): Promise<Response> {
    try {
      const server = createServer(given.authInfo)
      const transport = new WebStandardStreamableHTTPServerTransport({ ...options, enableJsonResponse: true })
      await server.connect(transport)
      return await answerOrEnd(server, request.signal, () => transport.handleRequest(request, given))
    } catch (error) {
      options.onerror?.(error as Error)
      const failure = { code: -32603, message: 'Internal server error' }
      return Response.json({ jsonrpc: '2.0', error: failure, id: null }, { status: 500 })
    }
  }

  /** The transport never answers once its server is closed, so the end of the server also ends the waiting. */
  async function answerOrEnd(server: McpServer, clientLeft: AbortSignal, answer: () => Promise<Response>) {
    const ended = new Promise<Response>((resolve) => {
      server.server.onclose = () => resolve(new Response(null, { status: CLIENT_LEFT }))
    })
    const close = () => void server.close()
    clientLeft.addEventListener('abort', close)
    olderUnderWay.add(server)
    try {
      if (clientLeft.aborted) close()
      return await Promise.race([ended, answer()])
    } finally {
      clientLeft.removeEventListener('abort', close)
      olderUnderWay.delete(server)
      close()
    }
  }

  async function close() {
    closed = true
    await Promise.all([newest.close(), ...[...olderUnderWay].map((server) => server.close())])
  }

  return { ...newest, fetch, close }
}

/** Among the messages of one body can be a request with its cancellation. Such a request gets no answer. */
function withoutCancelled(messages: Message[]): Message[] {
  const cancelled = new Set(
    messages.filter(({ method }) => method === 'notifications/cancelled').map(({ params }) => params?.requestId),
  )
  return messages.filter(({ id }) => !cancelled.has(id))
}
