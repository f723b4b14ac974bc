/**
 * One line to the relay. It waits there for an agent, carries that agent's TLS session, and ends with it.
 *
 * The relay sends nothing before an agent has come, so the first bytes are the agent's. It sees only ciphertext: the session
 * ends here, by the ticket's own key.
 */
import { type SecureContext, TLSSocket } from 'node:tls'
import { relayStream } from '@orvane-tavra/tavra-agent/relay-stream'
import type { WebSocket } from 'ws'
import { giveWay } from '../../vault/give-way.ts'

/** In this order. A line is `free` while it waits for an agent. */
export type LinePhase = 'opening' | 'free' | 'handshake' | 'session'

interface RelayLineOptions {
  /** A new socket, which isn't open yet. */
  socket: WebSocket
  secureContext: SecureContext
  onPhase(phase: LinePhase): void
  /** An agent has come and has seen the ticket's key. */
  onSession(session: TLSSocket): void
  /** Tells how far the line had come, and whether the relay has refused it for good. */
  onEnd(phase: LinePhase, isRefused: boolean): void
}

export interface RelayLine {
  close(): void
}

const OPEN_MS = 10_000
/** How long an agent may take until its session is secure. */
const HANDSHAKE_MS = 10_000
/** So often the relay is asked for a sign of life. No proxy on the way takes a waiting line for a dead one then. */
const PING_MS = 15_000
/** After this many pings without one, a line counts as dead: 45 seconds after its last. */
const SILENT_PINGS = 2
/** The same for a relay that has much to read, for a slow agent. It finds a ping only behind all that. */
const READING_PINGS = 20
const MUCH_TO_READ_BYTES = 64 * 1024
/** How long the relay may take to answer a close. */
const CLOSE_MS = 1000
/** The route is unknown, or the token is for another one. Anything else may pass. */
const REFUSALS = [401, 403]

export function openRelayLine(options: RelayLineOptions): RelayLine {
  const { socket, secureContext, onPhase, onSession, onEnd } = options
  let phase: LinePhase = 'opening'
  let isRefused = false
  let session: TLSSocket | undefined
  let unanswered = 0
  let sentBytes = () => 0
  /** How much had been sent when the relay gave its latest sign of life. */
  let sentBeforeSign = 0
  let pingTimer: NodeJS.Timeout | undefined
  /** Ends a line whose relay doesn't answer, or whose agent doesn't finish its handshake. */
  let deadline = setTimeout(() => socket.terminate(), OPEN_MS).unref()

  function enter(next: LinePhase) {
    phase = next
    onPhase(next)
  }

  function ping() {
    const patience = sentBytes() - sentBeforeSign > MUCH_TO_READ_BYTES ? READING_PINGS : SILENT_PINGS
    // A paused line isn't read, so nothing can be heard from it.
    if (socket.isPaused) unanswered = 0
    if (unanswered >= patience) return socket.terminate()
    unanswered++
    socket.ping()
  }

  function carrySession() {
    session = new TLSSocket(relayStream(socket, giveWay), { isServer: true, secureContext })
    // Whatever goes wrong with a session ends it, and with it the line.
    session.on('error', () => {})
    // Whoever reads slowly may still need minutes for the end of an answer. The relay answers the close behind it.
    session.once('close', () => socket.close(1000))
    session.once('secure', () => {
      clearTimeout(deadline)
      enter('session')
      onSession(session!)
    })
  }

  function close() {
    session?.destroy()
    socket.close(1000)
    setTimeout(() => socket.terminate(), CLOSE_MS).unref()
  }

  socket.on('unexpected-response', (_request, { statusCode = 0 }) => {
    isRefused = REFUSALS.includes(statusCode)
    socket.terminate()
  })
  socket.once('upgrade', ({ socket: wire }) => {
    sentBytes = () => wire.bytesWritten
  })
  socket.once('open', () => {
    clearTimeout(deadline)
    pingTimer = setInterval(ping, PING_MS).unref()
    socket.once('message', () => {
      deadline = setTimeout(close, HANDSHAKE_MS).unref()
      enter('handshake')
    })
    carrySession()
    enter('free')
  })
  for (const sign of ['message', 'ping', 'pong'] as const) {
    socket.on(sign, () => {
      unanswered = 0
      sentBeforeSign = sentBytes()
    })
  }
  // The close that follows tells enough.
  socket.on('error', () => {})
  socket.once('close', () => {
    clearInterval(pingTimer)
    clearTimeout(deadline)
    session?.destroy()
    onEnd(phase, isRefused)
  })
  return { close }
}
