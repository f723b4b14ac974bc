/** An owner's PC with one ticket and no provider, and beside it a plain HTTPS server that answers the same. */
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { SOCKET_OPTIONS } from '@orvane-tavra/tavra-agent/relay-stream'
import { WebSocket } from 'ws'
import { createAgentServer } from '../apps/desktop/src/cloud-tickets/agent-server.ts'
import { createTicketLines } from '../apps/desktop/src/cloud-tickets/relay/ticket-lines.ts'
import type { TicketAdmission } from '../apps/desktop/src/cloud-tickets/ticket-admission.ts'
import { createTicketTls } from '../apps/desktop/src/cloud-tickets/tls/ticket-tls.ts'

/**
 * The order is that of the `fork` call in `relay.figure.ts`; both have to change together.
 */
const [cert = '', key = '', ca = '', relayPort = '', routeId = ''] = process.argv.slice(2)

/**
 * `throughRoad` in `relay.figure.ts` compares the body to `hello` and throws at anything else.
 */
const admission = { handle: async (_request, response) => void response.end('hello') } as TicketAdmission<never>
const agents = createAgentServer({ onCall() {} })
const tls = await createTicketTls({ validityMs: 60 * 60_000 })
const lines = createTicketLines({
  // The relay process cuts the route's id back out of the token: 32 hex digits, then 11 letters
  // `x` to make 43.
  openSocket: () =>
    new WebSocket(`wss://127.0.0.1:${relayPort}/v1/pc/${routeId}`, {
      headers: { authorization: `Bearer ${routeId.padEnd(43, 'x')}` },
      ca,
      ...SOCKET_OPTIONS,
    }),
  secureContext: tls.secureContext!,
  onSession: (session) => agents.serve(session, admission),
  onRefused: () => process.exit(1),
})
// The lines are started before the message below goes out. The parent takes that message as the
// sign that it may call, and pins the agent to `spki`.
await lines.start()

const plain = createServer({ cert, key }, (_request, response) => void response.end('hello'))
plain.listen(0, '127.0.0.1', () =>
  process.send!({ spki: tls.spkiSha256, plain: (plain.address() as AddressInfo).port }),
)
