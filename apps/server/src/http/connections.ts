import type { Server, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { noteConnection } from './turns.ts'

/**
 * Proxies use a connection again for up to two minutes after its last request. If the server closes first, a request
 * sent at that moment is lost.
 */
const KEPT_UNUSED_MS = 130_000

/**
 * Keeps unused connections open for as long as proxies use them again, and makes the server's `close` wait for open
 * requests only. By itself Node's `close` also waits for connections without any request, which browsers open in
 * advance, and for connections that stay open after their last answer.
 *
 * Another server may hand this one its requests, which come on connections that Node counts to the other server. `close`
 * waits for these requests too, and `closeAllConnections` breaks them off.
 */
export function tendConnections(server: Server): void {
  server.keepAliveTimeout = KEPT_UNUSED_MS
  const unused = new Map<string, Socket>()
  server.on('connection', (socket) => {
    noteConnection()
    const farEnd = farEndOf(socket)
    unused.set(farEnd, socket)
    socket.once('close', () => unused.delete(farEnd))
  })

  const open = new Set<ServerResponse>()
  server.on('request', ({ socket }, response) => {
    unused.delete(farEndOf(socket))
    // If the client sent the request ahead, the response gets the connection after all earlier ones.
    if (response.socket) follow(response)
    else response.once('socket', () => follow(response))
  })

  function follow(response: ServerResponse) {
    // The client may have left before another server handed the request over.
    if (response.closed) return
    open.add(response)
    response.once('close', () => {
      open.delete(response)
      if (!server.listening) server.closeIdleConnections()
    })
  }

  const close = server.close.bind(server)
  server.close = (whenClosed) => {
    close(async (error) => {
      await Promise.all(Array.from(open, (response) => new Promise((resolve) => response.once('close', resolve))))
      whenClosed?.(error)
    })
    for (const socket of unused.values()) socket.destroy()
    return server
  }

  const closeAllConnections = server.closeAllConnections.bind(server)
  server.closeAllConnections = () => {
    closeAllConnections()
    for (const response of open) response.destroy()
  }
}

/** Runs `work` as soon as the server is told to close, before it waits for open requests. */
export function whenClosing(server: Server, work: () => void): void {
  const close = server.close.bind(server)
  server.close = (whenClosed) => {
    work()
    return close(whenClosed)
  }
}

/** Identifies a connection. Over TLS its requests come with another socket object, but with the same address. */
function farEndOf({ remoteAddress, remotePort }: Socket): string {
  return `${remoteAddress} ${remotePort}`
}
