import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'

/** Far more than any client in good faith: browsers and proxies send no request before the last one is answered. */
const MAX_SENT_AHEAD = 100

const sentAhead = new WeakMap<Socket, number>()

/**
 * Completes when everything that came earlier on the connection is answered.
 *
 * Node hands out the requests of a connection as they arrive. Answered at once, thousands that a client sends ahead
 * would fill the memory with answers that it never reads; waiting without limit, with themselves.
 */
export async function turnOf({ socket }: IncomingMessage, response: ServerResponse): Promise<void> {
  // A response has no socket while an earlier one uses it.
  if (response.socket) return
  const waiting = (sentAhead.get(socket) ?? 0) + 1
  sentAhead.set(socket, waiting)
  if (waiting > MAX_SENT_AHEAD) socket.destroy()
  await once(response, 'socket')
  sentAhead.set(socket, sentAhead.get(socket)! - 1)
}
