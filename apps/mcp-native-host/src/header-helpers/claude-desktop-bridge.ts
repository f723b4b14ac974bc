/**
 * Connects Claude Desktop, which starts its tools as programs and writes to their standard input, to the tools' address
 * on this computer.
 *
 * One message is under way at a time. So the answers keep the order of the requests, and each request carries the
 * session and the protocol version that the answers before it named. For every message the bearer file is read, so that a
 * new token counts at once, and the native host proves itself, since the browser may have been closed meanwhile.
 */
import { isLoopbackName } from '@orvane-tavra/agent-broker/loopback'
import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import { USE_RESULT_UNKNOWN } from '@orvane-tavra/tavra-mcp/errors'
import { configPathInUse } from '../config/config-file.ts'
import { DEFAULT_PORT, endpointUrl } from '../config/native-host-config.ts'
import type { SystemUser } from '../system-user.ts'
import { type ClientHeaders, type ClientHeadersOptions, clientHeaders } from './header-helper.ts'

export const DEFAULT_URL = endpointUrl(DEFAULT_PORT)

/** JSON-RPC's code for a failure on the side that answers. */
const INTERNAL_ERROR = -32603

/** The request didn't reach the tools. After any other failure they may have done what it asked for. */
class NothingDone extends Error {}

export interface BridgeOptions {
  url?: string
  /** Returns the headers for this address, or fails if it isn't the native host's. */
  headers: (sentTo: { url: string }) => Promise<ClientHeaders>
  fetchImpl?: typeof fetch
  /** Takes one line, with its line break. */
  write?: (line: string) => void
}

export function claudeDesktopHeaders(options: ClientHeadersOptions): Promise<ClientHeaders> {
  return clientHeaders(AgentId.CLAUDE_DESKTOP, 'Claude Desktop', options)
}

/** Returns the address in its normal form. The token goes nowhere but to this computer. */
export function assertLoopback(url: string): string {
  const { protocol, hostname, href } = new URL(url)
  if (protocol !== 'http:' || !isLoopbackName(hostname)) {
    throw new Error('Orvane Tavra Claude Desktop bridge only forwards to a loopback http:// endpoint')
  }
  return href
}

/** Returns the messages in an answer, which is JSON or a stream of events with JSON in them. */
export function parseMessages(contentType: string | null, body: string): unknown[] {
  const isEventStream = /text\/event-stream/i.test(contentType ?? '')
  const texts = isEventStream ? body.split(/\r?\n\r?\n/).map(eventData) : [body]
  return texts.filter((text) => text.trim()).flatMap(parseAnswer)
}

function eventData(event: string): string {
  const lines = event.split(/\r?\n/).filter((line) => line.startsWith('data:'))
  return lines.map((line) => line.slice('data:'.length).trimStart()).join('\n')
}

/** Returns one message, or those of a batch. */
function parseAnswer(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // The parser's own error would quote the answer.
    throw new Error('Orvane Tavra MCP endpoint returned no valid JSON')
  }
}

export function createBridge({
  url = DEFAULT_URL,
  headers,
  fetchImpl = fetch,
  write = (line) => process.stdout.write(line),
}: BridgeOptions) {
  const target = new URL(assertLoopback(url))
  // The native host listens at this address alone. Under the other names of this computer, somebody else may answer.
  target.hostname = '127.0.0.1'
  let sessionId: string | undefined
  let protocolVersion: string | undefined
  let queue = Promise.resolve()

  /** Forwards one line now and writes what comes back. Never fails: a request that does gets an error for an answer. */
  async function forward(line: string): Promise<void> {
    let message: unknown
    try {
      message = JSON.parse(line)
    } catch {
      return
    }
    // Nobody waits for an answer to a notification. A batch has no id of its own.
    const id = (message as { id?: unknown } | null)?.id ?? null
    try {
      const answers = await send(message)
      if (!answers.length && id !== null) throw new Error('Orvane Tavra MCP endpoint returned no answer')
      for (const answer of answers) {
        protocolVersion = negotiatedVersion(answer) ?? protocolVersion
        writeMessage(answer)
      }
    } catch (error) {
      if (id === null) return
      const mayHaveUsed = isCredentialUse(message) && !(error instanceof NothingDone)
      const reason = mayHaveUsed
        ? `USE_RESULT_UNKNOWN: ${USE_RESULT_UNKNOWN}`
        : (error as Error)?.message || 'request failed'
      writeMessage({ jsonrpc: '2.0', id, error: { code: INTERNAL_ERROR, message: `Orvane Tavra bridge: ${reason}` } })
    }
  }

  async function send(message: unknown): Promise<unknown[]> {
    const authorization = await headers({ url: target.href }).catch((error) => {
      throw new NothingDone(error.message)
    })
    const response = await fetchImpl(target.href, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        Accept: 'application/json, text/event-stream',
        ...authorization,
        ...(sessionId && { 'Mcp-Session-Id': sessionId }),
        ...(protocolVersion && { 'MCP-Protocol-Version': protocolVersion }),
      },
      body: JSON.stringify(message),
      // A redirect could lead away from this computer.
      redirect: 'error',
    }).catch((error) => {
      throw error?.cause?.code === 'ECONNREFUSED' ? new NothingDone(error.message) : error
    })
    sessionId = response.headers.get('mcp-session-id') ?? sessionId
    const body = await response.text()
    if (!response.ok) {
      const message = `Orvane Tavra MCP endpoint returned HTTP ${response.status}`
      // 499 stands for a call that had begun when the host closed.
      throw response.status < 499 ? new NothingDone(message) : new Error(message)
    }
    return parseMessages(response.headers.get('content-type'), body)
  }

  function writeMessage(message: unknown) {
    write(`${JSON.stringify(message)}\n`)
  }

  return {
    forward,
    /** Forwards a line after those before it. */
    enqueue(line: string): Promise<void> {
      queue = queue.then(() => forward(line))
      return queue
    },
    get sessionId() {
      return sessionId
    },
  }
}

function isCredentialUse(message: unknown): boolean {
  const { method, params } = (message ?? {}) as { method?: unknown; params?: { name?: unknown } }
  return method === 'tools/call' && params?.name === 'tavra_use_credential'
}

function negotiatedVersion(message: unknown): string | undefined {
  const version = (message as { result?: { protocolVersion?: unknown } } | null)?.result?.protocolVersion
  return typeof version === 'string' && version ? version : undefined
}

/** Forwards what arrives on standard input, to the address after `--url=` if there is one, until the input has ended. */
export async function runClaudeDesktopBridge(args: readonly string[], user: SystemUser): Promise<void> {
  // When the app has stopped reading, what it had asked for is still sent.
  process.stdout.on('error', () => {})
  const option = '--url='
  const url = args.find((arg) => arg.startsWith(option))?.slice(option.length)
  try {
    const bridge = createBridge({
      url: url || DEFAULT_URL,
      headers: ({ url }) => claudeDesktopHeaders({ url, configPath: configPathInUse(user) }),
    })
    let done = Promise.resolve()
    for await (const line of linesOf(process.stdin)) done = bridge.enqueue(line)
    await done
  } catch (error) {
    process.stderr.write(`${(error as Error).message}\n`)
    process.exitCode = 1
  }
}

/** Node's `readline` also ends a line at U+2028 and U+2029, which JSON may hold as they are. */
async function* linesOf(input: NodeJS.ReadStream): AsyncGenerator<string> {
  let begun = ''
  for await (const text of input.setEncoding('utf8')) {
    const lines = `${begun}${text}`.split('\n')
    begun = lines.pop()!
    yield* lines
  }
  yield begun
}
