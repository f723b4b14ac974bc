/**
 * The lines that one ticket has to the relay. One waits there for the next agent, the others carry agents' sessions.
 *
 * A line that was lost is opened anew, sooner after an agent's fault than after the relay's. Nobody can drive their number
 * up: there are six at the most, also while agents come and say nothing.
 */
import type { SecureContext, TLSSocket } from 'node:tls'
import type { WebSocket } from 'ws'
import { CloudTicketFailure } from '../ticket-admission.ts'
import { type LinePhase, openRelayLine, type RelayLine } from './relay-line.ts'

export type RelayState = 'connecting' | 'connected' | 'offline'

export interface TicketLinesOptions {
  /** Opens a socket to the ticket's place at the relay. */
  openSocket(): WebSocket
  secureContext: SecureContext
  onSession(session: TLSSocket): void
  /** The relay doesn't know the ticket's place any more, and never will again. */
  onRefused(): void
}

const MAX_LINES = 6
const RETRY_MS = 2000
const FAILURES_UNTIL_OFFLINE = 3

export type TicketLines = ReturnType<typeof createTicketLines>

export function createTicketLines(options: TicketLinesOptions) {
  const { openSocket, secureContext, onSession, onRefused } = options
  const lines = new Set<RelayLine>()
  let free: RelayLine | null = null
  let isOn = false
  let state: RelayState = 'connecting'
  /** Lines in a row that were lost before an agent came. */
  let failures = 0
  /** Agents in a row whose session never became secure. */
  let failedHandshakes = 0
  let retryTimer: NodeJS.Timeout | undefined
  let opened = observed()

  /** Sees to it that a line waits for the next agent. */
  function keepOneFree() {
    if (!isOn || free || lines.size >= MAX_LINES) return
    clearTimeout(retryTimer)
    retryTimer = undefined
    const line = openRelayLine({
      socket: openSocket(),
      secureContext,
      onSession,
      onPhase: (phase) => lines.has(line) && follow(line, phase),
      onEnd: (phase, isRefused) => lines.delete(line) && replace(line, phase, isRefused),
    })
    lines.add(line)
    free = line
  }

  function follow(line: RelayLine, phase: LinePhase) {
    if (phase === 'free') {
      failures = 0
      state = 'connected'
      opened.resolve()
      return
    }
    if (free === line) free = null
    if (phase === 'session') failedHandshakes = 0
    // Whoever sends no proper handshakes gets the next line only after a while.
    if (failedHandshakes === 0) keepOneFree()
  }

  function replace(line: RelayLine, phase: LinePhase, isRefused: boolean) {
    if (free === line) free = null
    // When the relay goes down, all lines break at once. The next try is planned with the first; the others mustn't delay it.
    if ((phase === 'session' || phase === 'handshake') && failures > 0 && retryTimer) return
    if (phase === 'session') return keepOneFree()
    if (phase === 'handshake') {
      failedHandshakes++
      return retryIn(failedHandshakes === 1 ? 0 : Math.min(5000, RETRY_MS * 2 ** (failedHandshakes - 2)))
    }
    failures++
    state = phase === 'opening' && failures >= FAILURES_UNTIL_OFFLINE ? 'offline' : 'connecting'
    opened.reject(
      isRefused ? new CloudTicketFailure('relay_refused', 502) : new CloudTicketFailure('relay_offline', 502),
    )
    if (isRefused) onRefused()
    else retryIn(Math.min(30_000, RETRY_MS * 2 ** failures))
  }

  function retryIn(delayMs: number) {
    clearTimeout(retryTimer)
    retryTimer = setTimeout(() => {
      retryTimer = undefined
      keepOneFree()
    }, delayMs).unref()
  }

  return {
    /** Completes when the relay has taken the first line, and fails when it hasn't. Nobody has to look at it. */
    start(): Promise<void> {
      if (isOn) return opened.promise
      isOn = true
      failures = 0
      failedHandshakes = 0
      state = 'connecting'
      opened = observed()
      keepOneFree()
      return opened.promise
    },
    /** Cuts every session, too. */
    stop() {
      isOn = false
      clearTimeout(retryTimer)
      opened.reject(new CloudTicketFailure('relay_offline', 502))
      const ended = [...lines]
      lines.clear()
      free = null
      for (const line of ended) line.close()
    },
    keepOneFree,
    /** Ends the line that waits for an agent. The next one comes some seconds later. */
    closeFree: () => free?.close(),
    get state() {
      return state
    },
  }
}

/** Nobody has to look at this promise. */
function observed() {
  const opened = Promise.withResolvers<void>()
  opened.promise.catch(() => {})
  return opened
}
