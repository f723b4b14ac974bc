import type { Socket } from 'node:net'
import type { WebSocket } from 'ws'

/** Every line gets a ping this often, so that either end can tell that the other is still there. */
const PING_MS = 15_000
/** After this many pings without a sign of life, a line counts as dead: within a minute. */
const SILENT_PINGS = 3
/** The same for an end that still has much to read: it can't answer a ping before it has read what stands before it. */
const READING_PINGS = 20
const MUCH_TO_READ_BYTES = 64 * 1024

/** An open WebSocket to a PC or an agent. */
export interface Line {
  readonly ws: WebSocket
  readonly socket: Socket
  /** Gets each frame that arrives. */
  receive: (frame: Buffer) => void
  /** How much has arrived and hasn't been passed on: unfinished frames, and what waits for a PC. */
  heldBytes: number
  send(frame: Buffer): void
}

/** Returns the line over a WebSocket, which ends at `endsAtMs` at the latest. */
export function createLine(ws: WebSocket, socket: Socket, endsAtMs = Number.POSITIVE_INFINITY): Line {
  let unansweredPings = 0
  let sentUnansweredBytes = 0
  const line: Line = {
    ws,
    socket,
    receive: () => {},
    heldBytes: 0,
    send(frame) {
      sentUnansweredBytes += frame.length
      ws.send(frame)
    },
  }

  // Before the WebSocket's own listener, which hands on the frames that the bytes complete.
  socket.prependListener('data', (bytes: Buffer) => {
    unansweredPings = 0
    sentUnansweredBytes = 0
    line.heldBytes += bytes.length
  })
  ws.on('message', (frame: Buffer, isBinary) => {
    if (isBinary) line.receive(frame)
    else ws.close(1003)
  })
  // The 'close' event follows, and says all there is to do.
  ws.on('error', () => ws.terminate())

  const timer = setInterval(() => {
    const patience = sentUnansweredBytes > MUCH_TO_READ_BYTES ? READING_PINGS : SILENT_PINGS
    // A paused line isn't read, so nothing can be heard from it.
    if (ws.isPaused) unansweredPings = 0
    if (unansweredPings >= patience) return ws.terminate()
    if (Date.now() >= endsAtMs) return ws.close(1000)
    unansweredPings++
    ws.ping()
  }, PING_MS)
  ws.once('close', () => clearInterval(timer))
  return line
}
