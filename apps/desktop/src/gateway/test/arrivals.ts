import { subscribe, unsubscribe } from 'node:diagnostics_channel'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { onTestFinished } from 'vitest'

/**
 * Lists the requests that come in at a server of this process, as the answers that it owes them: `destroyed` says that the
 * server knows its caller has left.
 */
export function arrivalsAt(origin: string): ServerResponse[] {
  const arrived: ServerResponse[] = []
  const port = Number(new URL(origin).port)
  function note(message: unknown) {
    const { request, response } = message as { request: IncomingMessage; response: ServerResponse }
    if (request.socket.localPort === port) arrived.push(response)
  }
  subscribe('http.server.request.start', note)
  onTestFinished(() => void unsubscribe('http.server.request.start', note))
  return arrived
}
