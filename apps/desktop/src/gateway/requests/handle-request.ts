/** What happens with each request of an AI app, beginning with who may send one. */
import type { IncomingMessage } from 'node:http'
import { bearerOf } from '../connections/bearer.ts'
import type { GatewayConnection } from '../connections/connections.ts'
import { refuse } from '../gateway-error.ts'
import { answerRefusal } from './answer-refusal.ts'
import type { GatewayRequest } from './gateway-listener.ts'
import type { GatewayParts } from './gateway-parts.ts'
import { callProvider } from './provider-call.ts'
import { reportUsage } from './usage-report.ts'

const USAGE_PATH = '/tavra/usage'

export function createRequestHandler(gateway: GatewayParts) {
  return async function handle(incoming: GatewayRequest): Promise<void> {
    try {
      assertLocal(incoming)
      const isUsage = incoming.request.url === USAGE_PATH
      if (!isUsage) await gateway.audit.ready()
      // Apps that don't wait would otherwise keep all others waiting.
      if (incoming.response.destroyed) return
      const connection = connectionOf(incoming.request, gateway)
      await (isUsage ? reportUsage : callProvider)({ ...incoming, connection }, gateway)
    } catch (error) {
      answerRefusal(incoming, error)
    }
  }
}

/** Pages in a browser can send requests here too, but these name an origin, or a host of their own. */
function assertLocal({ request, host }: GatewayRequest) {
  const { method, headers, socket } = request
  const isLocal = socket.remoteAddress === '127.0.0.1' && headers.host === host && headers.origin === undefined
  if (!isLocal || method !== 'POST') refuse(403, 'local_app_only')
}

function connectionOf(request: IncomingMessage, { connections }: GatewayParts): GatewayConnection {
  const connection = connections.withToken(bearerOf(request))
  if (!connection || connections.isDead(connection)) refuse(401, 'app_unauthorized')
  return connection
}
