/*
 * Adds a relay to the ordinary shield fixture, so that a test can have a ticket copied and then
 * call through it as an agent would. The relay is started first, because the shield's cloud
 * options need its host and WebSocket class. The agent's calls later go through that same relay
 * object.
 */
import { text } from 'node:stream/consumers'
import type { CloudTicketRequest } from '@orvane-tavra/desktop-bridge'
import type { startAccountServer } from '../../../../../server/test/account-server.ts'
import { aRelay } from '../../../cloud-tickets/test/a-relay.ts'
import { callThrough } from '../../../cloud-tickets/test/an-agent.ts'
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

type Changes = Pick<ShieldHostOptions, 'browser'> & { allowed?: () => boolean }

/** Shield's host with cloud tickets and a relay. */
export async function aCloudShield(
  server: Awaited<ReturnType<typeof startAccountServer>>,
  { browser, allowed = () => true }: Changes = {},
) {
  const relay = await aRelay()
  const { host: relayHost, WebSocketImpl } = relay
  // `allowed` goes in as a function, so a test can change its answer after the host has been
  // built.
  const cloud = { enabled: true, allowed, relayHost, WebSocketImpl }
  const desktop = await aShield(server, { cloud, browser })

  /** Calls with the latest ticket, and returns the status and the answer, or null where nobody answers. */
  async function callAsAgent(path = '/openai/chat/completions', body: object = { ...CHAT, max_tokens: 100 }) {
    try {
      const options = { method: 'POST', path, headers: { 'content-type': 'application/json' } }
      // Uses whatever was copied last, so a test has to have a ticket copied before it calls.
      const answer = await callThrough(relay, desktop.copied.at(-1)!, options, JSON.stringify(body))
      return { status: answer.statusCode, body: JSON.parse(await text(answer)) }
    } catch {
      // An answer whose body isn't JSON ends up here too.
      return null
    }
  }

  return { ...desktop, callAsAgent }
}
