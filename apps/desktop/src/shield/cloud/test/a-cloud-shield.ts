import { type ClientRequest, type IncomingMessage, request } from 'node:http'
import { connect } from 'node:tls'
import type { CloudTicketRequest } from '@orvane-tavra/desktop-bridge'
import { relayStream } from '@orvane-tavra/tavra-agent/relay-stream'
import { parseTicket } from '@orvane-tavra/tavra-agent/ticket'
import type { startAccountServer } from '../../../../../server/test/account-server.ts'
import { aRelay } from '../../../cloud-tickets/test/a-relay.ts'
import { CHAT } from '../../../gateway/test/a-gateway.ts'
import type { ShieldHostOptions } from '../../shield-host.ts'
import { aShield } from '../../test/a-shield.ts'

/** What the owner's page asks for. */
export const REQUEST: CloudTicketRequest = {
  label: ' Night build ',
  provider: 'openai',
  models: [CHAT.model],
  dailyCap: { kind: 'usd', amount: 1 },
  lifetimeCap: { kind: 'usd', amount: 20 },
  expiresInDays: 7,
  noPaidDefaultsConfirmed: false,
}

/** Shield's host with cloud tickets and a relay, and a key of OpenAI's that the owner has chosen. */
export async function aCloudShield(
  server: Awaited<ReturnType<typeof startAccountServer>>,
  changes: Partial<ShieldHostOptions['cloud']> = {},
) {
  const relay = await aRelay()
  const { host, WebSocketImpl } = relay
  const desktop = await aShield(server, { cloud: { enabled: true, relayHost: host, WebSocketImpl, ...changes } })
  const { shield, copied, addKey } = desktop
  const openai = await addKey('openai')
  await shield.setProviderKey('openai', openai)

  /** Calls OpenAI as the agent that has the ticket, and returns the status, or null where nobody answers. */
  async function callAsAgent(ticket = copied.at(-1)!): Promise<number | null> {
    const { routeId, bearer } = parseTicket(ticket)
    const socket = relayStream(relay.openAgentSocket(routeId)).on('error', () => {})
    const session = connect({ socket, rejectUnauthorized: false }).on('error', () => {})
    const headers = { authorization: `Bearer ${bearer}`, 'content-type': 'application/json', connection: 'close' }
    const call = request({ createConnection: () => session, method: 'POST', path: '/openai/chat/completions', headers })
    const answer = await answerTo(call, JSON.stringify({ ...CHAT, max_tokens: 100 }))
    answer?.resume()
    return answer?.statusCode ?? null
  }

  return { ...desktop, relay, openai, callAsAgent }
}

function answerTo(call: ClientRequest, body: string): Promise<IncomingMessage | null> {
  return new Promise((done) => {
    call.once('response', done).once('error', () => done(null))
    call.end(body)
  })
}
