import type { Server } from 'node:http'
import type { Socket } from 'node:net'

/**
 * Proxies use a connection again for up to two minutes after its last request. If the server closes first, a request
 * sent at that moment is lost.
 */
const KEPT_UNUSED_MS = 130_000

/**
 * Keeps unused connections open for as long as proxies use them again, and makes the server's `close` wait for open
 * requests only. By itself Node's `close` also waits for connections without any request, which browsers open in
 * advance, and for connections that stay open after their last answer.
 */
export function tendConnections(server: Server): void {
  server.keepAliveTimeout = KEPT_UNUSED_MS
  const unused = new Map<string, Socket>()
  server.on('connection', (socket) => {
    const farEnd = farEndOf(socket)
    unused.set(farEnd, socket)
    socket.once('close', () => unused.delete(farEnd))
  })
  server.on('request', ({ socket }, response) => {
    unused.delete(farEndOf(socket))
    response.once('close', () => {
      if (!server.listening) server.closeIdleConnections()
    })
  })

  const close = server.close.bind(server)
  server.close = (whenClosed) => {
    close(whenClosed)
    for (const socket of unused.values()) socket.destroy()
    return server
  }
}

/** Identifies a connection. Over TLS its requests come with another socket object, but with the same address. */
function farEndOf({ remoteAddress, remotePort }: Socket): string {
  return `${remoteAddress} ${remotePort}`
}
