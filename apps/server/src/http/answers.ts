/**
 * Answers, and the one place that writes them.
 *
 * A handler returns what it wants to say. Unless an answer says otherwise, pages of the web vault may read it, and
 * only they.
 */
import { once } from 'node:events'
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { countedAs } from './callers.ts'
import { hold } from './held-memory.ts'
import { keepTurn } from './turns.ts'

export interface Answer {
  status: number
  headers: OutgoingHttpHeaders
  /** Carries the headers that let pages of the web vault read it. */
  cors: boolean
  /** Text that comes in pieces is written as it comes, no faster than the client takes it. See `json-in-pieces.ts`. */
  body?: string | Buffer | AsyncIterable<string>
  /** In bytes, what a body that comes in pieces keeps in memory until the client has taken all of it. */
  keeps?: number
}

/** How long a client may go on sending a body that nobody reads. */
const UNREAD_BODY_MS = 5000

const JSON_HEADERS = { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' }

export function json(status: number, value: unknown, headers?: OutgoingHttpHeaders): Answer {
  return jsonText(status, JSON.stringify(value), headers)
}

export function jsonText(status: number, body: string | AsyncIterable<string>, headers?: OutgoingHttpHeaders): Answer {
  return { status, headers: { ...JSON_HEADERS, ...headers }, cors: true, body }
}

export function corsHeadersFor(webOrigin: string): OutgoingHttpHeaders {
  return {
    'access-control-allow-origin': webOrigin,
    'access-control-allow-headers':
      'authorization,content-type,dpop,mcp-protocol-version,mcp-session-id,dpop-nonce,www-authenticate,x-orvane-tavra-user,x-orvane-tavra-approval-contract',
    'access-control-expose-headers': 'mcp-protocol-version,mcp-session-id,dpop-nonce,www-authenticate',
    'access-control-allow-methods': 'GET,PUT,POST,OPTIONS',
  }
}

/** Fails when the client has gone or the body breaks off. The caller then has to close the connection. */
export async function sendAnswer(
  request: IncomingMessage,
  response: ServerResponse,
  { status, headers, cors, body, keeps = 0 }: Answer,
  corsHeaders: OutgoingHttpHeaders,
): Promise<void> {
  const allHeaders = { ...(cors ? corsHeaders : {}), ...headers }
  const { group } = countedAs(request)
  if (body === undefined) {
    response.writeHead(status, allHeaders).end()
  } else if (typeof body !== 'string' && !Buffer.isBuffer(body)) {
    await pipeline(piecesInTurns(body, keeps, request, response), response.writeHead(status, allHeaders))
  } else {
    const size = Buffer.byteLength(body)
    allHeaders['content-length'] = size
    response.writeHead(status, allHeaders)
    const closesEarly = (headers.connection === 'close' || !response.shouldKeepAlive) && !request.complete
    // A text with as many bytes as characters is plain ASCII. Latin-1 writes the same bytes, only much faster.
    const encoding = size === body.length ? 'latin1' : 'utf8'
    if (closesEarly) response.write(body, encoding)
    else response.end(body, encoding)
    // Most clients have taken the whole answer by now. The rest stays in memory until they do.
    if (response.writableLength > 0) hold(response, response.writableLength, group)
    if (closesEarly) {
      await discardBody(request)
      response.end()
    }
  }
}

async function* piecesInTurns(
  pieces: AsyncIterable<string>,
  keeps: number,
  request: IncomingMessage,
  response: ServerResponse,
) {
  const { group } = countedAs(request)
  for await (const piece of pieces) {
    if (piece !== '') {
      hold(response, keeps + piece.length, group)
      yield piece
    }
    // All answers of a caller have one share of the server's time, however many there are at once.
    await keepTurn(request)
  }
}

/**
 * Waits for the rest of a body without keeping it. If the server closed while the client is still sending, the
 * connection would be reset, and the client could lose the answer before reading it.
 */
async function discardBody(request: IncomingMessage): Promise<void> {
  request.resume()
  await once(request, 'end', { signal: AbortSignal.timeout(UNREAD_BODY_MS) }).catch(() => {})
}
