/**
 * The HTTP server that agents talk to. It never listens: it gets their sessions from the relay's lines, once they are secure.
 *
 * Each session belongs to one ticket, and what comes in on it is judged by that ticket's admission alone.
 */
import { createServer } from 'node:http'
import type { TLSSocket } from 'node:tls'
import type { TicketAdmission } from './ticket-admission.ts'

/** In milliseconds. None of them limits how long an answer takes. */
export interface AgentServerLimits {
  headersTimeout: number
  requestTimeout: number
  /** Between an answer and the next request. */
  keepAliveTimeout: number
  /** How often the first two are looked at. */
  connectionsCheckingInterval: number
}

const LIMITS: AgentServerLimits = {
  headersTimeout: 10_000,
  requestTimeout: 15_000,
  keepAliveTimeout: 5000,
  connectionsCheckingInterval: 1000,
}
const MAX_HEADERS = 50

/** `onCall` is told when a call begins. */
export function createAgentServer({ onCall, limits = LIMITS }: { onCall: () => void; limits?: AgentServerLimits }) {
  const admissions = new WeakMap<object, TicketAdmission<never>>()
  let inFlight = 0

  const server = createServer(limits, async (request, response) => {
    // The request before this one has no answer yet. Agents wait for it, and thousands at once would stop everything.
    if (!response.socket) return void request.socket.destroy()
    inFlight++
    try {
      onCall()
      await admissions.get(request.socket)!.handle(request, response)
    } catch {
      response.destroy()
    } finally {
      inFlight--
    }
  })
  server.maxHeadersCount = MAX_HEADERS
  // Node looks after the limits of requests only from here on, and this server has nothing to listen to.
  server.emit('listening')

  return {
    inFlight: () => inFlight,
    /** Serves an agent from its first request on. */
    serve(session: TLSSocket, admission: TicketAdmission<never>) {
      admissions.set(session, admission)
      server.emit('connection', session)
    },
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
