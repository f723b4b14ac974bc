/**
 * Where the AI apps on this computer reach the tools.
 *
 * The address is open to every program on the computer, those of its other users included, and to every page in its
 * browsers. A page gives itself away by its origin or, if its own name has come to lead to this computer, by the host that
 * it asks for. A program has to know the token of an agent, and all that it then does is done as that agent.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { setTimeout as delay } from 'node:timers/promises'
import type { TavraBridgeRequest } from '@orvane-tavra/tavra-mcp/bridge'
import { OrvaneTavraBridgeProxyService } from '@orvane-tavra/tavra-mcp/bridge-proxy'
import {
  createAuthenticatedOrvaneTavraMcpHandler,
  createStaticBearerSetAuthenticator,
} from '@orvane-tavra/tavra-mcp/transports'
import { clientConfig, configuredClientIds } from '../config/load-config.ts'
import { endpointUrl, type NativeHostConfig } from '../config/native-host-config.ts'
import { assertLegacyNativeTransportPermitted } from '../config/security-mode.ts'
import { answerChallenge } from '../host-proof/host-proof.ts'

export const MAX_HTTP_BODY = 4_194_304

/** Strangers can keep a connection open only this long without a request, and only so many of them. */
const SERVER_OPTIONS = {
  headersTimeout: 10_000,
  requestTimeout: 30_000,
  connectionsCheckingInterval: 5_000,
  // Such a request is refused here, with the others.
  requireHostHeader: false,
}
const MAX_CONNECTIONS = 256

/** How long answers may take to reach their clients once the endpoint closes. The browser soon ends the process by force. */
const LAST_ANSWERS_MS = 1000

export function createNativeHostMcpServer({
  channel,
  config,
}: {
  channel: { request(message: TavraBridgeRequest): Promise<unknown> }
  config: NativeHostConfig
}) {
  if (typeof channel?.request !== 'function') throw new TypeError('channel is required')
  if (!config) throw new TypeError('config is required')
  assertLegacyNativeTransportPermitted(config)

  const agentIds = configuredClientIds(config)
  const services = new Map(
    agentIds.map((agentId) => [
      agentId,
      new OrvaneTavraBridgeProxyService({ agentId, request: (message) => channel.request(message) }),
    ]),
  )
  const authenticate = createStaticBearerSetAuthenticator({
    clients: agentIds.map((clientId) => ({ clientId, token: clientConfig(config, clientId).token })),
    scopes: ['mcp', 'orvane-tavra'],
  })
  const handler = createAuthenticatedOrvaneTavraMcpHandler({
    authenticate,
    serviceForAuth: ({ clientId }) => services.get(clientId),
    options: { maxRequestBodySize: MAX_HTTP_BODY },
  })

  const underWay = new Set<Promise<void>>()
  const server = createServer(SERVER_OPTIONS, (request, response) => {
    const answering = answer(request, response)
      .catch(() => fail(response))
      .finally(() => underWay.delete(answering))
    underWay.add(answering)
  })
  server.maxConnections = MAX_CONNECTIONS
  // Without a listener, one connection that can't be accepted would end the process.
  server.on('error', () => {})

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const { method = '', url = '', headersDistinct, signal, socket } = request
    if (url.split('?', 1)[0] !== '/mcp') return answerRefusal(response, 404, 'Not found')
    if (!isForThisComputer(request)) return answerRefusal(response, 403, 'Forbidden')

    const headers = Object.entries(headersDistinct).flatMap(([name, values = []]) =>
      values.map((value): [string, string] => [name, value]),
    )
    let asked = new Request(new URL(url, endpointUrl(socket.localPort!)), { method, headers, signal })
    if (method !== 'GET' && method !== 'HEAD') {
      // What a stranger sends takes up no memory.
      const body = await readBody(request, { keep: authenticate(asked) !== null })
      if (!body) return answerRefusal(response, 413, 'Request too large')
      asked = new Request(asked, { body })
    }

    const answered = answerChallenge(asked, config.clients) ?? (await handler.fetch(asked))
    response.writeHead(answered.status, Object.fromEntries(answered.headers))
    await pipeline(answered.body ?? [], response)
  }

  async function listen() {
    await once(server.listen(config.port, '127.0.0.1'), 'listening')
  }

  /** Lets answers that are ready go out first, since closing the handler would abort them. */
  async function close() {
    const closed = server.listening && new Promise((resolve) => server.close(resolve))
    await Promise.race([Promise.all(underWay), delay(LAST_ANSWERS_MS, null, { ref: false })])
    await handler.close()
    server.closeAllConnections()
    await closed
  }

  return { server, handler, listen, close }
}

function isForThisComputer({ headersDistinct, socket }: IncomingMessage): boolean {
  const { host = [], origin = [] } = headersDistinct
  const hosts = ['127.0.0.1', 'localhost'].map((name) => `${name}:${socket.localPort}`)
  const origins = ['', ...hosts.map((name) => `http://${name}`)]
  return host.length === 1 && hosts.includes(host[0]!) && origin.every((given) => origins.includes(given))
}

/**
 * Returns nothing for a body that is too long. It is read to its end all the same, since many clients look for an answer
 * only then.
 */
async function readBody(request: IncomingMessage, { keep }: { keep: boolean }): Promise<Buffer<ArrayBuffer> | null> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of request) {
    size += piece.length
    if (keep && size <= MAX_HTTP_BODY) pieces.push(piece)
  }
  return size > MAX_HTTP_BODY ? null : Buffer.concat(pieces)
}

function answerRefusal(response: ServerResponse, status: number, text: string) {
  response.statusCode = status
  response.setHeader('content-type', 'text/plain').end(text)
}

function fail(response: ServerResponse) {
  // A second set of headers would end the process.
  if (response.headersSent) response.destroy()
  else answerRefusal(response, 500, 'Orvane Tavra MCP host error')
}
