/**
 * The address at which AI apps on this computer reach the gateway.
 *
 * Connected apps go on calling it while the vault is locked. So the port is kept as long as the gateway is there: otherwise
 * another user of the computer could listen on it, and read what the apps send.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

/** A request and the answer to it. */
export interface Exchange {
  request: IncomingMessage
  response: ServerResponse
}

export interface GatewayRequest extends Exchange {
  /** What the request has to name as its host. */
  host: string
}

const LOOPBACK = '127.0.0.1'
const MAX_SOCKETS = 64
const LIMITS = {
  headersTimeout: 10_000,
  requestTimeout: 15_000,
  /** Node looks for callers that don't finish only now and then. */
  connectionsCheckingInterval: 1000,
  /** How much of a body waits in memory. If it comes byte by byte, each of them takes half a kilobyte there. */
  highWaterMark: 4096,
}

/**
 * `handle` has to look after its failures itself. `idleMs` has to be longer than any call may wait for its provider: a
 * connection on which nothing moves for that time is ended.
 */
export function createGatewayListener(handle: (request: GatewayRequest) => Promise<void>, idleMs: number) {
  let running: { server: Server; origin: string } | null = null
  let isResting = false

  async function listen(): Promise<string> {
    isResting = false
    if (running) return running.origin
    let host = ''
    const server = createServer(LIMITS, (request, response) => {
      // The request before this one has no answer yet. AI apps wait for it, and thousands at once would stop everything.
      if (!response.socket) request.socket.destroy()
      else void handle({ request, response, host })
    })
    server.on('connection', (socket) => void (isResting && socket.destroy()))
    server.maxConnections = MAX_SOCKETS
    // Otherwise an app that never reads its answer would keep its connection for ever.
    server.timeout = idleMs
    server.listen(0, LOOPBACK)
    await once(server, 'listening')
    // One caller whose connection can't be taken is no reason to end the app.
    server.on('error', () => {})
    host = `${LOOPBACK}:${(server.address() as AddressInfo).port}`
    running = { server, origin: `http://${host}` }
    return running.origin
  }

  /** Ends every connection, and takes none until the next `listen`. */
  function rest() {
    isResting = true
    running?.server.closeAllConnections()
  }

  /** Ends every connection too, and gives the port back. */
  async function stop(): Promise<void> {
    const server = running?.server
    running = null
    if (!server) return
    const closed = once(server, 'close')
    server.close()
    server.closeAllConnections()
    await closed
  }

  return {
    listen,
    rest,
    stop,
    get origin() {
      return running?.origin ?? null
    },
  }
}
