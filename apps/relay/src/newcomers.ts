import type { Server, Socket } from 'node:net'

/** Long enough for a TLS handshake over a slow network, and for the vault server's answer. */
const PATIENCE_MS = 15_000
const MOST = 2000

/**
 * Bounds the connections that aren't lines yet: strangers can open thousands and never ask for anything, or ask slowly.
 * The oldest gives way to the newest, since whoever means it needs only a moment.
 */
export function limitNewcomers(server: Server, { most = MOST, patienceMs = PATIENCE_MS } = {}) {
  /** For each of them, the function that ends it. */
  const newcomers = new Map<string, () => void>()

  server.on('connection', (socket: Socket) => {
    const farEnd = farEndOf(socket)
    function end() {
      if (newcomers.get(farEnd) !== end) return
      newcomers.delete(farEnd)
      socket.destroy()
    }
    newcomers.set(farEnd, end)
    const timer = setTimeout(end, patienceMs)
    socket.once('close', () => {
      clearTimeout(timer)
      end()
    })
    if (newcomers.size > most) newcomers.values().next().value?.()
  })

  return {
    /** The connection has become a line, and is no newcomer any more. */
    letIn: (socket: Socket) => newcomers.delete(farEndOf(socket)),
    endAll() {
      for (const end of newcomers.values()) end()
    },
  }
}

/** Identifies a connection. Over TLS its requests come with another socket object, but with the same address. */
function farEndOf({ remoteAddress, remotePort }: Socket): string {
  return `${remoteAddress} ${remotePort}`
}
