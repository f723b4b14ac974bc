import type { Server } from 'node:http'
import type { Socket } from 'node:net'

/** Proxies keep a connection for up to two minutes after its last request. One that this end closes first costs a request. */
const KEPT_UNUSED_MS = 130_000

/**
 * Keeps connections for as long as others may want to use them again, and makes the server's `close` wait for open requests
 * and for nothing else. By itself Node also waits for connections that have never sent a request, as browsers open them in
 * advance, and keeps those that were busy alive.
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

/** Tells connections apart. Over TLS a request comes with another socket object than its connection did. */
function farEndOf({ remoteAddress, remotePort }: Socket): string {
  return `${remoteAddress} ${remotePort}`
}
