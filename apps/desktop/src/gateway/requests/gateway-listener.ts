/**
 * The address at which AI apps on this computer reach the gateway.
 *
 * Connected apps go on calling it while the vault is locked, and also when another gateway has taken the place of theirs. So
 * the port is kept until the listener is stopped: otherwise another user of the computer could listen on it, and read what the
 * apps send.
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

interface Port {
  server: Server
  origin: string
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

/** Answers requests. It has to look after its failures itself. */
export type GatewayHandler = (request: GatewayRequest) => Promise<void>

export type GatewayListener = ReturnType<typeof createGatewayListener>

export function createGatewayListener() {
  let starting: Promise<Port> | null = null
  let port: Port | null = null
  /** Who answers now. While there is nobody, no connection is taken. */
  let handler: GatewayHandler | null = null

  /**
   * Lets `handle` answer from now on. `idleMs` has to be longer than any call may wait for its provider: a connection on which
   * nothing moves for that time is ended.
   */
  async function listen(handle: GatewayHandler, idleMs: number): Promise<string> {
    handler = handle
    starting ??= open()
    try {
      port = await starting
    } catch (error) {
      starting = null
      throw error
    }
    // Otherwise an app that never reads its answer would keep its connection for ever.
    port.server.timeout = idleMs
    return port.origin
  }

  async function open(): Promise<Port> {
    let host = ''
    const server = createServer(LIMITS, (request, response) => {
      // The request before this one has no answer yet. AI apps wait for it, and thousands at once would stop everything.
      if (!handler || !response.socket) request.socket.destroy()
      else void handler({ request, response, host })
    })
    server.on('connection', (socket) => void (handler || socket.destroy()))
    server.maxConnections = MAX_SOCKETS
    server.listen(0, LOOPBACK)
    await once(server, 'listening')
    // One caller whose connection can't be taken is no reason to end the app.
    server.on('error', () => {})
    host = `${LOOPBACK}:${(server.address() as AddressInfo).port}`
    return { server, origin: `http://${host}` }
  }

  /** Ends every connection of `handle`, and takes none until the next `listen`. */
  function rest(handle: GatewayHandler) {
    if (handler !== handle) return
    handler = null
    port?.server.closeAllConnections()
  }

  /** Ends every connection too, and gives the port back. */
  async function stop(): Promise<void> {
    const opening = starting
    starting = null
    port = null
    handler = null
    const opened = await opening?.catch(() => null)
    if (!opened) return
    const closed = once(opened.server, 'close')
    opened.server.close()
    opened.server.closeAllConnections()
    await closed
  }

  return {
    listen,
    rest,
    stop,
    get origin() {
      return port?.origin ?? null
    },
  }
}
