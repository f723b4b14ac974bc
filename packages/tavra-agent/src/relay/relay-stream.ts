/**
 * The bytes that go through the relay, as a stream. Agent and PC both put their TLS session on it.
 *
 * - A write ends when its frame has left this program, so a slow reader at the other end slows the writer down.
 * - What nobody reads here stays with the sender: the socket is paused meanwhile.
 * - Frames are binary. A text frame ends the stream, since no end of ours sends one.
 */
import { Duplex, finished } from 'node:stream'
import type { WebSocket } from 'ws'

/** With this code the relay closes an agent's socket when no PC serves its route. */
export const RELAY_REFUSAL_CODE = 4404
/** The relay ends a line with larger frames. */
export const MAX_FRAME_BYTES = 1024 * 1024
/** For every WebSocket of agent, relay and PC. */
export const SOCKET_OPTIONS = {
  perMessageDeflate: false,
  maxPayload: MAX_FRAME_BYTES,
  /** A slow reader finds the close only behind all that it still has to read. */
  closeTimeout: 300_000,
  // Whoever sends thousands of tiny frames at once would hold up everything else in the program that reads them.
  allowSynchronousEvents: false,
}

/** Each end of a line says this often that it is there, also one that reads nothing just now. */
const PING_MS = 15_000
/** After this many pings of its own without a sign of the other, an end takes the line for dead: within 45 seconds. */
const SILENT_PINGS = 2
/** What is read at a time. Even this little can hold thousands of parts of a request. */
const PIECE_BYTES = 16 * 1024

/** No PC serves the ticket's route. */
export class RelayRefusal extends Error {
  override name = 'RelayRefusal'

  constructor() {
    super("tavra is locked or offline on the owner's PC")
  }
}

/** The relay can't be reached, or doesn't do as agreed. */
export class RelayError extends Error {
  override name = 'RelayError'

  constructor(message = 'could not reach the relay') {
    super(message)
  }
}

/**
 * Ends an open line soon after its other end has gone without a word. PC, agent and relay all do this, so it doesn't matter
 * for how long an AI provider is silent.
 */
export function endWhenDead(socket: WebSocket) {
  let silentPings = 0
  for (const sign of ['message', 'ping', 'pong'] as const) {
    socket.on(sign, () => {
      silentPings = 0
    })
  }
  const timer = setInterval(() => {
    // Whoever doesn't read can't hear anything.
    if (socket.isPaused) silentPings = 0
    if (silentPings === SILENT_PINGS) return socket.terminate()
    silentPings++
    socket.ping()
  }, PING_MS).unref()
  socket.once('close', () => clearInterval(timer))
}

/**
 * Returns the stream over a `ws` socket that is open or opening, and was made with `SOCKET_OPTIONS`. Ending or destroying
 * the stream closes the socket. `giveWay` is waited for before each piece, for a program that has more to do.
 */
export function relayStream(socket: WebSocket, giveWay: () => Promise<void> = async () => {}): Duplex {
  let hasReceived = false
  /** What nobody has read yet. Null is the end. */
  const arrived: (Buffer | null)[] = []
  let isWanted = false

  async function passOn() {
    if (!isWanted || arrived.length === 0) return
    isWanted = false
    await giveWay()
    if (stream.destroyed) return
    stream.push(arrived.shift())
    if (arrived.length === 0) socket.resume()
  }

  const stream = new Duplex({
    read() {
      isWanted = true
      void passOn()
    },
    write(chunk: Buffer, _encoding, done) {
      if (socket.readyState === socket.CONNECTING) socket.once('open', () => send(chunk, done))
      else send(chunk, done)
    },
    final(done) {
      close()
      done()
    },
    destroy(error, done) {
      close()
      done(error)
    },
  })

  function send(chunk: Buffer, done: (error?: Error) => void) {
    const frame = chunk.subarray(0, MAX_FRAME_BYTES)
    socket.send(frame, (error) => {
      // The relay has closed the socket. Its code comes with the close and says why, and the other end may have answered
      // before: whoever reads learns both first.
      if (error) return finished(stream, { writable: false }, () => done(new RelayError()))
      if (frame.length < chunk.length) return send(chunk.subarray(frame.length), done)
      done()
    })
  }

  function close() {
    if (socket.readyState === socket.CONNECTING || socket.readyState === socket.OPEN) socket.close(1000)
    // The other end's answer to the close stands behind whatever was still on its way.
    socket.resume()
  }

  socket.on('message', (data: Buffer, isBinary) => {
    if (stream.destroyed) return
    if (!isBinary) return stream.destroy(new RelayError('relay sent a non-binary frame'))
    hasReceived ||= data.length > 0
    for (let at = 0; at < data.length; at += PIECE_BYTES) arrived.push(data.subarray(at, at + PIECE_BYTES))
    if (arrived.length > 1) socket.pause()
    void passOn()
  })
  socket.on('close', (code) => {
    if (code === RELAY_REFUSAL_CODE && !hasReceived) stream.destroy(new RelayRefusal())
    else arrived.push(null)
    void passOn()
  })
  socket.on('error', () => stream.destroy(new RelayError()))
  if (socket.readyState === socket.CONNECTING) socket.once('open', () => endWhenDead(socket))
  else endWhenDead(socket)
  return stream
}
