/**
 * The local address that an agent calls as if it were its AI provider.
 *
 * Each request gets a way of its own to the owner's PC: one connection to the relay, and through it one TLS session,
 * which only the PC can answer. Nothing is tried twice, since a call may have cost money although its answer was lost.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse, request as sendRequest } from 'node:http'
import type { AddressInfo } from 'node:net'
import { addAbortSignal, finished } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { WebSocket } from 'ws'
import { openRelayStream } from '../relay/open-relay-stream.ts'
import { RelayRefusal } from '../relay/relay-stream.ts'
import type { Ticket } from '../ticket/ticket-string.ts'
import { connectPinned, PinMismatch } from './connect-pinned.ts'
import { endToEndHeaders, forwardedRequest } from './forwarded-request.ts'

export interface AgentProxyOptions {
  ticket: Ticket
  /** 0 takes any free port. */
  port?: number
  relayUrl?: string
  WebSocketImpl?: typeof WebSocket
  /** How long the relay may take, and then the PC for its part of the handshake. */
  connectTimeoutMs?: number
  /** From the arrival of a request to the last byte of its answer. Models can write for minutes. */
  requestTimeoutMs?: number
}

const LOOPBACK = '127.0.0.1'
const LIMITS = {
  // A request's own deadline is the only one: a large body may take its time.
  requestTimeout: 0,
  // Longer than AI libraries keep an idle connection. If the server closes first, a request sent at that moment is lost.
  keepAliveTimeout: 60_000,
}

/** A web page could send a request here. */
class NotDirect extends Error {}
class GaveUp extends Error {}

// The first match answers.
const REFUSALS: [kind: new () => Error, status: number, message: string][] = [
  [NotDirect, 403, 'tavra-agent only serves direct local requests'],
  [GaveUp, 504, "tavra-agent gave up waiting for the owner's PC"],
  [RelayRefusal, 503, new RelayRefusal().message],
  [PinMismatch, 502, `tavra-agent refused: ${new PinMismatch().message}`],
  [Error, 502, "tavra-agent could not reach the owner's PC"],
]

export function createAgentProxy(options: AgentProxyOptions) {
  const { ticket, port = 0, connectTimeoutMs: timeoutMs = 15_000, requestTimeoutMs = 600_000, WebSocketImpl } = options
  const { relayUrl = `wss://${ticket.relayAuthority}` } = options
  const server = createServer(LIMITS, (request, response) => void serve(request, response))

  /** Always answers, or cuts an answer that has begun. */
  async function serve(request: IncomingMessage, response: ServerResponse) {
    const call = new AbortController()
    const deadline = setTimeout(() => {
      call.abort(new GaveUp())
      if (response.headersSent) response.destroy()
    }, requestTimeoutMs)
    // Also when the caller hangs up. In place before any wait, so nothing reaches the PC for a caller that has gone.
    response.once('close', () => {
      clearTimeout(deadline)
      call.abort()
    })

    try {
      assertDirect(request)
      const answer = await ask(request, call.signal)
      response.writeHead(answer.statusCode!, answer.statusMessage, endToEndHeaders(answer.headers))
      response.flushHeaders()
      // Clients of HTTP 1.0 would take an orderly end of the connection for the answer's.
      answer.once('error', () => response.socket?.resetAndDestroy())
      await pipeline(answer, response)
    } catch (error) {
      answerRefusal(request, response, call.signal.aborted ? call.signal.reason : error)
    } finally {
      // An answer can come before the whole request was sent.
      request.unpipe()
      request.resume()
    }
  }

  /**
   * A page in a browser names itself in "origin", or names another host if it had its own name point to this one. What it only
   * shows, such as a picture, has no origin, but browsers say in "sec-fetch-site" that it's for a page.
   */
  function assertDirect({ headers }: IncomingMessage) {
    const { port } = server.address() as AddressInfo
    const isOurs = [`${LOOPBACK}:${port}`, `localhost:${port}`].includes(headers.host?.toLowerCase() ?? '')
    const isForPage = headers.origin !== undefined || headers['sec-fetch-site'] !== undefined
    if (!isOurs || isForPage) throw new NotDirect()
  }

  /** Sends the request to the PC and returns its answer, of which only the headers have come. */
  async function ask(request: IncomingMessage, signal: AbortSignal): Promise<IncomingMessage> {
    const stream = await openRelayStream({ relayUrl, routeId: ticket.routeId, timeoutMs, signal, WebSocketImpl })
    addAbortSignal(signal, stream)
    const session = await connectPinned(stream, ticket.pin, { timeoutMs })
    addAbortSignal(signal, session)
    signal.throwIfAborted()

    const toPc = sendRequest({ ...forwardedRequest(request, ticket.bearer), createConnection: () => session })
    // Before the answer, `once` reports an error. After it, the answer itself tells whether it is whole.
    toPc.on('error', () => {})
    request.pipe(toPc)
    const [answer] = await once(toPc, 'response')
    return answer
  }

  return {
    server,

    async listen(): Promise<number> {
      server.listen(port, LOOPBACK)
      await once(server, 'listening')
      // One caller whose connection can't be taken is no reason to end.
      server.on('error', () => {})
      return (server.address() as AddressInfo).port
    },

    /** Ends every call too. */
    close(): Promise<void> {
      return new Promise((closed) => {
        server.close(() => closed())
        server.closeAllConnections()
      })
    },
  }
}

function answerRefusal(request: IncomingMessage, response: ServerResponse, error: Error) {
  if (response.destroyed) return
  if (response.headersSent) return response.destroy()
  const [, status, message] = REFUSALS.find(([kind]) => error instanceof kind)!
  const body = JSON.stringify({ error: { message, type: 'tavra_agent_error' } })
  const headers = { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body), connection: 'close' }
  response.writeHead(status, headers).write(body)
  // The connection closes with the answer's end, and a caller that is still sending then would never read it.
  if (error instanceof GaveUp) response.end()
  else finished(request, () => response.end())
}
