/**
 * One line to the relay. It waits there for an agent, carries that agent's TLS session, and ends with it.
 *
 * The relay sends nothing before an agent has come, so the first bytes are the agent's. It sees only ciphertext: the session
 * ends here, by the ticket's own key.
 */
import { type SecureContext, TLSSocket } from 'node:tls'
import { relayStream } from '@orvane-tavra/tavra-agent/relay-stream'
import type { WebSocket } from 'ws'
import { giveWay } from '../../lib/give-way.ts'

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
/** How long the relay may take to answer a close. */
const CLOSE_MS = 1000
/** The route is unknown, or the token is for another one. Anything else may pass. */
const REFUSALS = [401, 403]

export function openRelayLine(options: RelayLineOptions): RelayLine {
  const { socket, secureContext, onPhase, onSession, onEnd } = options
  let phase: LinePhase = 'opening'
  let isRefused = false
  let session: TLSSocket | undefined
  /** Ends a line whose relay doesn't answer, or whose agent doesn't finish its handshake. */
  let deadline = setTimeout(() => socket.terminate(), OPEN_MS).unref()

  function enter(next: LinePhase) {
    phase = next
    onPhase(next)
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
  socket.once('open', () => {
    clearTimeout(deadline)
    socket.once('message', () => {
      deadline = setTimeout(close, HANDSHAKE_MS).unref()
      enter('handshake')
    })
    carrySession()
    enter('free')
  })
  // The close that follows tells enough.
  socket.on('error', () => {})
  socket.once('close', () => {
    clearTimeout(deadline)
    session?.destroy()
    onEnd(phase, isRefused)
  })
  return { close }
}
