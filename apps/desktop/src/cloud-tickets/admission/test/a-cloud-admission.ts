/*
 * Builds the surroundings for tests of cloud tickets: a gateway with its admission, an HTTP server
 * in front of it, and a provider whose answers a test can change. `issue` registers a ticket and
 * returns it with `send`, which makes a request over HTTP with the ticket's bearer, and `view`,
 * which reads the ticket's present state. Tests steer the rest by changing `answers`, `keyInfo`
 * and `stops`, which are read at the time of each request, so a change counts from the next one
 * on.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished, vi } from 'vitest'
import type { KeyGatewayOptions } from '../../../gateway/key-gateway.ts'
import { aGateway } from '../../../gateway/test/a-gateway.ts'
import { arrivalsAt } from '../../../gateway/test/arrivals.ts'
import { answerAsProvider, type ProviderRequest } from '../../../gateway/test/provider-answers.ts'
import { type CloudAdmission, createCloudAdmission } from '../cloud-admission.ts'
import type { CloudTicketPolicy } from '../cloud-ticket-policy.ts'

export const DAY_MS = 86_400_000

export const TO_OPENAI = {
  path: '/openai/chat/completions',
  body: { model: 'gpt-5', max_tokens: 1000, messages: [{ role: 'user', content: 'Hello' }] },
}
export const TO_ANTHROPIC = { path: '/anthropic/messages', body: { ...TO_OPENAI.body, model: 'claude-opus-5' } }
export const TO_OPENROUTER = {
  path: '/openrouter/chat/completions',
  body: { ...TO_OPENAI.body, model: 'openai/gpt-5-mini' },
}

/** What each provider's tickets are for, unless a test wants something else. */
const TICKETS = {
  openai: { provider: 'openai', routes: ['openai/chat/completions', 'openai/responses'], models: ['gpt-5'] },
  anthropic: { provider: 'anthropic', routes: ['anthropic/messages'], models: ['claude-opus-5'] },
  openrouter: { provider: 'openrouter', routes: ['openrouter/chat/completions'], models: ['openai/gpt-5-mini'] },
} as const

/**
 * The total of 2000 cents matches the limit of 20 dollars in `keyInfo` below. If it were lowered
 * alone, keys for OpenRouter would be refused as having too high a limit.
 */
export function aPolicy(provider: keyof typeof TICKETS, now = Date.now()): CloudTicketPolicy {
  const limits = { dailyCents: 500, lifetimeCents: 2000, expiresAt: now + 7 * DAY_MS }
  return { label: 'Night build', itemId: 'item-1', ...TICKETS[provider], ...limits, noPaidDefaultsConfirmed: true }
}

/** An admission within a real gateway, behind a server on a free port, with stand-ins for the providers and the vault server. */
export async function aCloudAdmission(options: KeyGatewayOptions = {}) {
  const stops = { count: 3 }
  // Reads the count when called, so a test that raises `stops.count` changes what later checks
  // see.
  const fresh = vi.fn(async () => stops.count)
  const onEpochMoved = vi.fn()
  // The gateway makes its admission inside a callback, and this promise brings it out to the
  // tests.
  const made = Promise.withResolvers<CloudAdmission>()
  const { gateway, vault, provider } = await aGateway({
    ...options,
    makeCloudAdmission(parts) {
      const admission = createCloudAdmission({ ...parts, epoch: { fresh }, onEpochMoved })
      made.resolve(admission)
      return admission
    },
  })
  const admission = await made.promise

  /** What OpenRouter says of the key. */
  const keyInfo: Record<string, unknown> = { limit: 20, usage: 1.5, limit_reset: null, include_byok_in_limit: true }
  const answers = { toCalls: answerAsProvider as (request: ProviderRequest, response: ServerResponse) => unknown }
  provider.answer = (request, response) => {
    // The question about a key is answered here, so a test that replaces `toCalls` needn't deal
    // with it. `toCalls` is looked up anew for each request and can be swapped in the middle of a
    // test.
    if (request.path !== '/openrouter/key') return answers.toCalls(request, response)
    return response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ data: keyInfo }))
  }
  // Leaves out the questions about the key, which are GET requests.
  const callsReceived = () => provider.requests.filter(({ method }) => method === 'POST')

  const server = createServer((request, response) => void admission.handle(request, response))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    server.close()
    // Some tests leave answers open for good, and `close` alone would wait for their connections.
    server.closeAllConnections()
  })
  const { port } = server.address() as AddressInfo

  async function issue(of: keyof typeof TICKETS = 'openai', changes: Partial<CloudTicketPolicy> = {}) {
    // The expiry is counted from the gateway's own clock where a test sets one, or a ticket could
    // be out of date from the start. Without one, `undefined` makes `aPolicy` fall back to
    // `Date.now()`. The test's `changes` come last and win.
    const issued = await admission.register({ ...aPolicy(of, options.clock?.()), ...changes })
    /** Sends a request as the agent does. */
    async function send({ path, body }: { path: string; body: unknown }, request: RequestInit = {}) {
      const headers = {
        'content-type': 'application/json',
        authorization: `Bearer ${issued.bearer}`,
        ...request.headers,
      }
      // A string goes out as it is, so a test can also send what isn't JSON.
      const text = typeof body === 'string' ? body : JSON.stringify(body)
      // `request` may replace the method or the body, but the headers come last because they are
      // already merged. That merge takes a plain object: a `Headers` instance would spread to
      // nothing.
      return fetch(`http://127.0.0.1:${port}${path}`, { method: 'POST', body: text, ...request, headers })
    }
    // Looks the ticket up at each call, so it shows charges and suspensions made since it was
    // issued.
    const view = () => admission.get(issued.id)!
    return { ...issued, send, view }
  }
  return {
    admission,
    gateway,
    vault,
    provider,
    answers,
    callsReceived,
    keyInfo,
    stops,
    fresh,
    onEpochMoved,
    port,
    arrived: arrivalsAt(`http://127.0.0.1:${port}`),
    issue,
  }
}
