import type { Socket } from 'node:net'
import { endWhenDead } from '@orvane-tavra/tavra-agent/relay-stream'
import type { WebSocket } from 'ws'

/** How often a line is asked whether its time is over. */
const EXPIRY_CHECK_MS = 15_000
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

  endWhenDead(ws)
  const timer = setInterval(() => {
    if (Date.now() >= endsAtMs) ws.close(1000)
  }, EXPIRY_CHECK_MS)
  ws.once('close', () => clearInterval(timer))
  return line
}
