/**
 * One line to the relay. It waits there for an agent, carries that agent's TLS session, and ends with it.
 *
 * The relay sends nothing before an agent has come, so the first bytes are the agent's. It sees only ciphertext: the session
 * ends here, by the ticket's own key.
 */
import { type SecureContext, TLSSocket } from 'node:tls'
import { relayStream } from '@orvane-tavra/tavra-agent/relay-stream'
import type { WebSocket } from 'ws'

/** In this order. A line is `free` while it waits for an agent. */
export type LinePhase = 'opening' | 'free' | 'handshake' | 'session'

interface RelayLineOptions {
  /** A new socket, which isn't open yet. */
  socket: WebSocket
  secureContext: SecureContext
  /** How long an agent may take until its session is secure. */
  handshakeMs: number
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
/** So a line that died silently is noticed within 45 seconds, and no proxy on the way takes a waiting line for a dead one. */
const PING_MS = 15_000
const MOST_UNANSWERED = 2
/** How long the relay may take to answer a close. */
const CLOSE_MS = 1000
/** The route is unknown, or the token is for another one. Anything else may pass. */
const REFUSALS = [401, 403]

export function openRelayLine(options: RelayLineOptions): RelayLine {
  const { socket, secureContext, handshakeMs, onPhase, onSession, onEnd } = options
  let phase: LinePhase = 'opening'
  let isRefused = false
  let session: TLSSocket | undefined
  let unanswered = 0
  let pingTimer: NodeJS.Timeout | undefined
  /** Ends a line whose relay doesn't answer, or whose agent doesn't finish its handshake. */
  let deadline = setTimeout(() => socket.terminate(), OPEN_MS).unref()

  function enter(next: LinePhase) {
    phase = next
    onPhase(next)
  }

  function ping() {
    // Behind an answer that a slow agent hasn't taken yet, a ping can't be answered either.
    if (socket.bufferedAmount > 0 || socket.isPaused) return
    if (unanswered === MOST_UNANSWERED) return socket.terminate()
    unanswered++
    socket.ping()
  }

  function carrySession() {
    session = new TLSSocket(relayStream(socket), { isServer: true, secureContext })
    // Whatever goes wrong with a session ends it, and with it the line.
    session.on('error', () => {})
    session.once('close', close)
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
  socket.once('open', () => {
    clearTimeout(deadline)
    pingTimer = setInterval(ping, PING_MS).unref()
    socket.once('message', () => {
      deadline = setTimeout(close, handshakeMs).unref()
      enter('handshake')
    })
    carrySession()
    enter('free')
  })
  for (const sign of ['message', 'ping', 'pong'] as const) {
    socket.on(sign, () => {
      unanswered = 0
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
