import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'

/**
 * Far more than an honest client sends: browsers and proxies wait for an answer before they send the next request. The
 * limit also holds for the backends of other applications, since a fault in one could fill the memory as well.
 */
const MAX_SENT_AHEAD = 100

const sentAhead = new WeakMap<Socket, number>()

/**
 * Completes when everything that came earlier on the connection is answered.
 *
 * A client can send requests without waiting for answers, and Node hands them over as they arrive. If the server
 * answered thousands of them at once, the answers that the client never reads would fill the memory. If any number
 * could wait, the requests themselves would.
 */
export async function earlierAnswers({ socket }: IncomingMessage, response: ServerResponse): Promise<void> {
  // A response gets the socket only when all earlier responses are finished.
  if (response.socket) return
  const waiting = (sentAhead.get(socket) ?? 0) + 1
  sentAhead.set(socket, waiting)
  if (waiting > MAX_SENT_AHEAD) socket.destroy()
  await once(response, 'socket')
  sentAhead.set(socket, sentAhead.get(socket)! - 1)
}
