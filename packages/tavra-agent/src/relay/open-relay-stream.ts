/** An agent's way to the relay. It shows no credential there: the ticket's bearer goes to the PC alone. */
import { once } from 'node:events'
import type { Duplex } from 'node:stream'
import { WebSocket } from 'ws'
import { RelayError, relayStream, SOCKET_OPTIONS } from './relay-stream.ts'

export interface RelayStreamOptions {
  /** Such as "wss://relay.example". */
  relayUrl: string
  routeId: string
  WebSocketImpl?: typeof WebSocket
  timeoutMs?: number
  /** Ends the wait for the relay. The stream itself is ended by `destroy`. */
  signal?: AbortSignal
}

/** Returns the stream to the route's PC once the relay has taken the connection. */
export async function openRelayStream(options: RelayStreamOptions): Promise<Duplex> {
  const { relayUrl, routeId, WebSocketImpl = WebSocket, timeoutMs = 15_000, signal } = options
  if (signal?.aborted) throw new RelayError('cancelled')
  const url = `${relayUrl}/v1/agent/${routeId}`
  if (!URL.canParse(url)) throw new RelayError()
  const socket = new WebSocketImpl(url, SOCKET_OPTIONS)
  const stream = relayStream(socket)
  // Whoever uses the stream sees its errors there. One that nobody listened for would end the process.
  stream.on('error', () => {})

  const cancel = () => stream.destroy(new RelayError('cancelled'))
  signal?.addEventListener('abort', cancel)
  const timer = setTimeout(() => stream.destroy(new RelayError('relay connection timed out')), timeoutMs)
  try {
    await once(socket, 'open')
    return stream
  } catch {
    throw stream.errored ?? new RelayError()
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
  }
}
