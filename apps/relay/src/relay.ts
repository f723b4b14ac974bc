import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createTlsServer } from 'node:https'
import type { Socket } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { RELAY_REFUSAL_CODE, SOCKET_OPTIONS } from '@orvane-tavra/tavra-agent/relay-stream'
import { WebSocketServer } from 'ws'
import { createLine, type Line } from './line.ts'
import { limitNewcomers } from './newcomers.ts'
import type { Registrations } from './registrations.ts'
import { createRoutes } from './routes.ts'
import type { Identity } from './settings.ts'

/** A frame that comes in many tiny pieces would take a hundred times its size. */
const FRAME_LIMITS = { maxFragments: 1024, maxBufferedChunks: 4096 }
const PATH = /^\/v1\/(pc|agent)\/([0-9a-f]{32})$/
const REGISTRATION = /^Bearer ([\w-]{43})$/i

/** All lines together hold this much at most. An honest one holds less than a tenth of a megabyte. */
const MAX_HELD_BYTES = 256 * 1024 * 1024
const HELD_CHECK_MS = 250
/** The clocks of relay and vault server may differ. */
const EXPIRY_LEEWAY_MS = 60_000
/** How long calls may go on when the relay stops. */
const LAST_CALLS_MS = 8000

interface RelayOptions {
  tls?: Identity | undefined
  registrations: Registrations
  maxHeldBytes?: number | undefined
}

/**
 * The relay: it joins each agent to a line of the owner's PC and passes on what they send, which is TLS between the two.
 *
 * A PC must have registered its route with the vault server, which is asked before the line opens. An agent shows nothing
 * here: the PC judges it.
 */
export function createRelay({ tls, registrations, maxHeldBytes = MAX_HELD_BYTES }: RelayOptions) {
  const server = tls ? createTlsServer(tls, answerPlainRequest) : createServer(answerPlainRequest)
  const newcomers = limitNewcomers(server)
  const webSockets = new WebSocketServer({ noServer: true, clientTracking: false, ...SOCKET_OPTIONS, ...FRAME_LIMITS })
  const routes = createRoutes()
  const lines = new Set<Line>()

  server.on('upgrade', (request: IncomingMessage, socket: Socket, head: Buffer) => {
    // Until it is a line, a connection that breaks off is nobody's business.
    socket.on('error', () => socket.destroy())
    const [, end, routeId] = PATH.exec(request.url!) ?? []
    if (!routeId) answerRefusal(socket, '404 Not Found')
    else if (end === 'pc') admitPc(routeId, request, socket, head).catch(() => socket.destroy())
    else admitAgent(routeId, request, socket, head)
  })

  /** Refuses with an answer to the upgrade, since an open line would look like success to the PC. */
  async function admitPc(routeId: string, request: IncomingMessage, socket: Socket, head: Buffer) {
    const [, token] = REGISTRATION.exec(request.headers.authorization ?? '') ?? []
    if (!token) return answerRefusal(socket, '401 Unauthorized')
    const registration = await registrations.find(token).catch(() => undefined)
    if (registration === undefined) return answerRefusal(socket, '503 Service Unavailable')
    if (registration === null) return answerRefusal(socket, '401 Unauthorized')
    if (registration.routeId !== routeId) return answerRefusal(socket, '403 Forbidden')
    webSockets.handleUpgrade(request, socket, head, (ws) => {
      routes.addPc(routeId, open(createLine(ws, socket, registration.expiresAtMs + EXPIRY_LEEWAY_MS)))
    })
  }

  function admitAgent(routeId: string, request: IncomingMessage, socket: Socket, head: Buffer) {
    webSockets.handleUpgrade(request, socket, head, (ws) => {
      if (routes.hasRoomFor(routeId)) return routes.addAgent(routeId, open(createLine(ws, socket)))
      ws.close(RELAY_REFUSAL_CODE)
      // It stays a newcomer, and what it still sends is thrown away.
      socket.removeAllListeners('data').resume().end()
    })
  }

  function open(line: Line): Line {
    newcomers.letIn(line.socket)
    lines.add(line)
    line.ws.once('close', () => lines.delete(line))
    return line
  }

  /** Cuts off whoever holds the most, when slow readers and unfinished frames take too much memory. */
  function limitHeldBytes() {
    let total = 0
    for (const line of lines) total += line.heldBytes()
    if (total <= maxHeldBytes) return
    for (const line of [...lines].sort((a, b) => b.heldBytes() - a.heldBytes())) {
      total -= line.heldBytes()
      line.ws.terminate()
      if (total <= maxHeldBytes) return
    }
  }
  const heldCheck = setInterval(limitHeldBytes, HELD_CHECK_MS).unref()

  /** Takes nobody in any more, and lets calls end that are under way. */
  async function close() {
    const closed = once(server, 'close')
    server.close()
    newcomers.endAll()
    routes.endIdleLines()
    await Promise.race([closed, wait(LAST_CALLS_MS, undefined, { ref: false })])
    for (const line of lines) line.ws.terminate()
    newcomers.endAll()
    await closed
    clearInterval(heldCheck)
  }

  return { server, close }
}

function answerPlainRequest(_request: IncomingMessage, response: ServerResponse) {
  response.writeHead(426, { connection: 'close', upgrade: 'websocket' }).end()
}

function answerRefusal(socket: Socket, status: string) {
  socket.once('finish', () => socket.destroy())
  socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`)
}
