/** The tools over HTTP: behind authentication for every network, and without it for trusted callers alone. */

import {
  type AuthInfo,
  createHttpHandler,
  createOrvaneTavraMcpServer,
  type HttpOptions,
  type McpHttpHandler,
  parsedCopyOf,
} from '../tools/protocol.ts'
import type { ToolService } from '../tools/tool-service.ts'

/** The requests with which clients open a connection, under the older and the newest revision of the protocol. */
const OPENS_CONNECTION: readonly unknown[] = ['initialize', 'server/discover']

type Maybe<T> = T | null | undefined

export interface AuthenticatedHandlerOptions<Caller extends AuthInfo> {
  /** Answers every client. Either this or `serviceForAuth` is given, never both. */
  service?: ToolService
  /** Returns the service of one authenticated client, for one request. */
  serviceForAuth?: (caller: Caller) => Maybe<ToolService>
  /** Says whose request it is, or nothing if that isn't proved. */
  authenticate: (request: Request) => Maybe<Caller> | Promise<Maybe<Caller>>
  /** The only client that is let in. */
  expectedClientId?: string
  /** Called between the messages of one body. The next one is answered once this has completed; if it fails, the others are refused. */
  beforeNextMessage?: (caller: Caller) => Promise<void>
  options?: HttpOptions
}

/**
 * Answers requests of authenticated clients.
 *
 * The keys of a client's uses change whenever it opens a connection. So a client that reconnects and counts its requests
 * from the start again never gets the answer to a use of its earlier connection.
 */
export function createAuthenticatedOrvaneTavraMcpHandler<Caller extends AuthInfo>({
  service,
  serviceForAuth,
  authenticate,
  expectedClientId,
  beforeNextMessage,
  options,
}: AuthenticatedHandlerOptions<Caller>): McpHttpHandler {
  if (!service && !serviceForAuth) throw new TypeError('service or serviceForAuth is required')
  if (service && serviceForAuth) throw new TypeError('use service or serviceForAuth, never both')
  if (typeof authenticate !== 'function') throw new TypeError('authenticate is required')

  const epochs = new Map<string, string>()

  function serverFor(authInfo?: AuthInfo) {
    if (!authInfo) throw new Error('authenticated MCP context is required')
    const own = serviceForAuth ? serviceForAuth(authInfo as Caller) : service
    if (!own) throw new Error('no Orvane Tavra service for authenticated client')
    const { clientId } = authInfo
    return createOrvaneTavraMcpServer({ service: own, requestNamespace: `${clientId}-${epochs.get(clientId)}` })
  }

  const handler = createHttpHandler(serverFor, options, async (authInfo) => beforeNextMessage?.(authInfo as Caller))

  async function fetch(request: Request): Promise<Response> {
    const caller = await callerOf(request)
    if (!caller) {
      return refusal(401, 'unauthorized', 'Orvane Tavra MCP authentication is required', {
        'www-authenticate': 'Bearer realm="orvane-tavra-mcp"',
      })
    }
    const { clientId } = caller
    if (expectedClientId && clientId !== expectedClientId) {
      return refusal(403, 'forbidden', 'This Orvane Tavra MCP companion is bound to a different client')
    }

    const parsedBody = request.method === 'POST' ? await parsedCopyOf(request, options) : undefined
    if (!epochs.has(clientId) || opensConnection(parsedBody)) epochs.set(clientId, crypto.randomUUID())
    return handler.fetch(request, { authInfo: caller, parsedBody })
  }

  async function callerOf(request: Request) {
    try {
      return await authenticate(request)
    } catch {
      return null
    }
  }

  return { ...handler, fetch }
}

/** Answers requests of anybody, so it is for callers in the same process or behind a guard of their own. */
export function createOrvaneTavraMcpHandler({
  service,
  options,
}: {
  service: ToolService
  options?: HttpOptions
}): McpHttpHandler {
  if (!service) throw new TypeError('service is required')
  const requestNamespace = `trusted-${crypto.randomUUID()}`
  return createHttpHandler(() => createOrvaneTavraMcpServer({ service, requestNamespace }), options)
}

/** Several messages in one body never open a connection. */
function opensConnection(body: unknown): boolean {
  return typeof body === 'object' && body !== null && 'method' in body && OPENS_CONNECTION.includes(body.method)
}

function refusal(status: number, error: string, description: string, headers?: Record<string, string>): Response {
  return Response.json({ error, error_description: description }, { status, headers })
}
