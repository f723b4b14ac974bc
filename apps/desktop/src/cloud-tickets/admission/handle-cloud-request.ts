/** What happens with each request of an agent elsewhere, beginning with whose ticket it shows. */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { finished } from 'node:stream/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AuditEntry } from '../../gateway/call-usage.ts'
import { bearerOf } from '../../gateway/connections/bearer.ts'
import type { CallPlace } from '../../gateway/connections/calls-under-way.ts'
import { GatewayError, refusal, refuse } from '../../gateway/gateway-error.ts'
import { pinnedTarget } from '../../gateway/guards/pinned-target.ts'
import { answerRefusal } from '../../gateway/requests/answer-refusal.ts'
import type { Exchange } from '../../gateway/requests/gateway-listener.ts'
import { assertNotStopped } from '../stop-epoch/stop-check.ts'
import { type CloudCall, checkCloudCall } from './check-cloud-call.ts'
import { assertGoing, type CloudCallParts, makeCloudCall } from './cloud-call.ts'
import type { CloudTicket } from './cloud-ticket-records.ts'

/** What an agent can show to a person, where the code alone wouldn't help. */
const MESSAGES = new Map([
  ['spend_cap_reached', 'This ticket reached its daily limit.'],
  ['lifetime_limit_reached', 'This ticket reached its total limit.'],
  ['spend_unpriced', "Tavra can't price this request, so it was stopped to keep the limits safe."],
  ['spend_needs_output_limit', "The request didn't say how long a reply it wants, so Tavra can't cap its cost."],
])

/** Until a call to OpenRouter is settled, nobody can tell what else was charged for the key. */
const MAX_OPENROUTER_CALLS = 1
/** How long the end of all tickets waits for an agent to take its refusal. */
const FAREWELL_MS = 1000

export function createCloudRequestHandler(admission: CloudCallParts) {
  return async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const exchange = { request, response }
    try {
      const ticket = await admit(request, admission)
      // An agent that doesn't wait would otherwise fill the record of calls.
      if (response.destroyed) return
      const target = pinnedTarget(request.url ?? '')
      const session = { ownerId: ticket.ownerId, generation: ticket.generation }
      const usage = { model: null, tokens: null, cost: null }
      await callProvider({ ...exchange, ticket, session, target, usage }, admission)
    } catch (error) {
      answerAgentRefusal(exchange, error, admission)
    }
  }
}

/** Returns the ticket that a request shows, if it may be used just now. */
async function admit(request: IncomingMessage, admission: CloudCallParts): Promise<CloudTicket> {
  const { records, audit, epoch, isPaused, isCurrent } = admission
  if (request.method !== 'POST') refuse(405, 'method_not_allowed')
  await audit.ready()
  const ticket = records.withBearer(bearerOf(request))
  if (!ticket || !records.isUsable(ticket)) refuse(401, 'ticket_unauthorized')
  if (isPaused()) refuse(423, 'access_off')
  if (!isCurrent(ticket)) refuse(423, 'vault_locked')
  await assertNotStopped(ticket, epoch)
  return ticket
}

/** Answers the agent, and completes once the call is recorded. */
async function callProvider(call: CloudCall, admission: CloudCallParts): Promise<void> {
  const { response, ticket, target } = call
  let place: CallPlace | undefined
  let status: number
  try {
    const priced = await checkCloudCall(call, admission.inTurn)
    assertGoing(call, admission)
    const most = target.provider === 'openrouter' ? MAX_OPENROUTER_CALLS : undefined
    // Only now, since an agent that sends its request slowly mustn't keep a place from others.
    place = await admission.calls.enter(ticket.id, response, most)
    await makeCloudCall(priced, place, admission)
    status = response.statusCode
  } catch (error) {
    // The provider may still be sending.
    place?.abort()
    status = answerAgentRefusal(call, error, admission)
  }
  await admission.audit.add(entryOf(call, status, admission))
  place?.leave()
}

function entryOf({ ticket, target, usage }: CloudCall, status: number, { clock }: CloudCallParts): AuditEntry {
  const { ownerId, id: ticketId } = ticket
  const { tokens, cost, reason } = usage
  const time = new Date(clock()).toISOString()
  const call = { ownerId, app: 'cloud', id: randomUUID(), ticketId, provider: target.provider, status, time }
  return { ...call, model: null, tokens, cost, ...(reason && { reason }) }
}

function answerAgentRefusal(exchange: Exchange, error: unknown, { onEpochMoved }: CloudCallParts): number {
  // A call that its agent gives up breaks off like one whose provider fails.
  const status = answerRefusal(
    exchange,
    exchange.response.destroyed ? refusal(423, 'gateway_interrupted') : error,
    MESSAGES,
  )
  if (error instanceof GatewayError && error.code === 'stopped') {
    void answered(exchange.response)
      .then(onEpochMoved)
      .catch(() => {})
  }
  return status
}

/** Waits until an answer has left. The end of a ticket would cut it off. */
async function answered(response: ServerResponse) {
  await finished(response, { signal: AbortSignal.timeout(FAREWELL_MS) }).catch(() => {})
  await nextTurn()
}
