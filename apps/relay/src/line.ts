import type { Socket } from 'node:net'
import type { WebSocket } from 'ws'

/** Every line gets a ping this often, so that either end can tell that the other is still there. */
const PING_MS = 15_000
/** After this many pings without a sign of life, a line counts as dead: within a minute. */
const SILENT_PINGS = 2
/** The same for an end that still has much to read: it can't answer a ping before it has read what stands before it. */
const READING_PINGS = 20
const MUCH_TO_READ_BYTES = 64 * 1024
const MAX_QUEUED_FRAMES = 64
/** What a frame takes that waits to be sent, besides its bytes. */
const QUEUED_FRAME_BYTES = 512
/** A ping or pong has this much before its own bytes. */
const CONTROL_HEADER_BYTES = 6

/** An open WebSocket to a PC or an agent. */
export interface Line {
  readonly ws: WebSocket
  readonly socket: Socket
  /** Gets each frame that arrives. */
  receive: (frame: Buffer) => void
  /** How much has arrived and hasn't been passed on: unfinished frames, and what waits for a PC. */
  arrivedBytes: number
  send(frame: Buffer): void
  /** Whether the end reads more slowly than it is sent to. If so, `whenSent` is called once it has caught up. */
  isBehind(whenSent: () => void): boolean
  /** How much memory this line takes for what arrives and what its end hasn't read yet. */
  heldBytes(): number
}

/** Returns the line over a WebSocket, which ends at `endsAtMs` at the latest. */
export function createLine(ws: WebSocket, socket: Socket, endsAtMs = Number.POSITIVE_INFINITY): Line {
  let unansweredPings = 0
  let sentUnansweredBytes = 0
  let queuedFrames = 0
  let whenSent: (() => void) | undefined
  function frameSent() {
    queuedFrames--
    if (queuedFrames > 0 || !whenSent) return
    whenSent()
    whenSent = undefined
  }
  const line: Line = {
    ws,
    socket,
    receive: () => {},
    arrivedBytes: 0,
    send(frame) {
      sentUnansweredBytes += frame.length
      queuedFrames++
      ws.send(frame, frameSent)
    },
    isBehind(callback) {
      if (queuedFrames <= MAX_QUEUED_FRAMES && !socket.writableNeedDrain) return false
      whenSent = callback
      return true
    },
    heldBytes: () => line.arrivedBytes + socket.writableLength + queuedFrames * QUEUED_FRAME_BYTES,
  }

  // Before the WebSocket's own listener, which hands on the frames that the bytes complete.
  socket.prependListener('data', (bytes: Buffer) => {
    unansweredPings = 0
    sentUnansweredBytes = 0
    line.arrivedBytes += bytes.length
  })
  function forgetControlFrame(data: Buffer) {
    line.arrivedBytes = Math.max(0, line.arrivedBytes - data.length - CONTROL_HEADER_BYTES)
  }
  ws.on('ping', forgetControlFrame)
  ws.on('pong', forgetControlFrame)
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
