/** What an agent with a cloud ticket asks for, before anything is held for it and any key is lent. */

import type { createTurns } from '@orvane-tavra/durable-rows'
import { refusal, refuse } from '../../gateway/gateway-error.ts'
import { MAX_BODY, parseStrictJsonBody } from '../../gateway/guards/strict-json.ts'
import { openrouterProviderCeiling, quoteCloudRequest } from '../../gateway/prices/openrouter-costs.ts'
import type { Quote } from '../../gateway/prices/request-bound.ts'
import { type Call, refuseFor } from '../../gateway/requests/check-call.ts'
import type { Exchange } from '../../gateway/requests/gateway-listener.ts'
import { isJson, readBody } from '../../gateway/requests/read-body.ts'
import type { LiveContext } from '../../lending/lending-vault.ts'
import { giveWay } from '../../lib/give-way.ts'
import type { CloudTicket } from './cloud-ticket-records.ts'

export interface CloudCall extends Exchange, Pick<Call, 'target' | 'usage'> {
  ticket: CloudTicket
  /** The vault that was unlocked when the call came. After a lock it goes on with no other. */
  session: LiveContext
}

export interface PricedCall extends CloudCall {
  body: Buffer<ArrayBuffer>
  wantsStream: boolean
  /** The most that the call can cost. */
  reserveNanos: number
  quote: Quote
}

/** `inTurn` runs one piece of work after the other: a body can take dozens of times its length in memory while it is read. */
export async function checkCloudCall(call: CloudCall, inTurn: ReturnType<typeof createTurns>): Promise<PricedCall> {
  const { ticket, request, target } = call
  const { provider, route } = target
  // A ticket names no routes but those of its provider.
  if (!ticket.routes.includes(`${provider}/${route}`)) refuse(403, 'route_not_allowed')
  if (!isJson(request)) refuse(415, 'json_required')
  const body = await readBody(request, MAX_BODY, () => refusal(413, 'request_too_large'))
  return inTurn(() => price(call, body))
}

async function price(call: CloudCall, received: Buffer<ArrayBuffer>): Promise<PricedCall> {
  const { ticket, target, usage } = call
  const { provider, route } = target
  await giveWay()
  const asked = parseStrictJsonBody(received)
  await giveWay()
  if (!ticket.models.some((model) => model === asked.model)) refuse(403, 'model_not_allowed')

  const { body, fields } = provider === 'openrouter' ? withCostsBounded(asked) : { body: received, fields: asked }
  const quoted = quoteCloudRequest({ provider, route, bytes: body.length, request: fields })
  if (!quoted.ok) refuseFor(400, quoted.code, usage)
  const { reserveNanos, quote } = quoted
  return { ...call, body, wantsStream: Boolean(asked.stream), reserveNanos, quote }
}

/** Has OpenRouter say what the call has cost, and keep to the listed price, whatever the agent has asked for. */
function withCostsBounded(asked: Record<string, unknown>) {
  const fields = { ...asked, usage: { include: true }, provider: openrouterProviderCeiling(asked.model) }
  return { fields, body: Buffer.from(JSON.stringify(fields)) }
}
