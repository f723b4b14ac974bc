import type { Server } from 'node:http'
import type { Socket } from 'node:net'

/**
 * Makes the server's `close` wait for open requests and for nothing else. By itself Node also waits for connections
 * that have never sent a request, as browsers open them in advance, and keeps those that were busy alive for seconds.
 */
export function closePromptly(server: Server): void {
  const unused = new Set<Socket>()
  server.on('connection', (socket) => {
    unused.add(socket)
    socket.once('close', () => unused.delete(socket))
  })
  server.on('request', ({ socket }, response) => {
    unused.delete(socket)
    response.once('close', () => {
      if (!server.listening) server.closeIdleConnections()
    })
  })

  const close = server.close.bind(server)
  server.close = (whenClosed) => {
    close(whenClosed)
    for (const socket of unused) socket.destroy()
    return server
  }
}
