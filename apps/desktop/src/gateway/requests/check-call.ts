/** What an AI app asks for, before anything is counted and any key is lent. */
import { giveWay } from '../../lib/give-way.ts'
import type { ProviderTarget } from '../apps-and-providers.ts'
import type { AuditReason, GatewayCallUsage } from '../call-usage.ts'
import { refusal, refuse } from '../gateway-error.ts'
import { MAX_BODY, parseStrictJsonBody } from '../guards/strict-json.ts'
import { quoteRequest } from '../prices/request-bound.ts'
import { type FlowPolicySettings, mayFlow, readFlowPolicy } from './flow-check.ts'
import { type AppRequest, assertUsable, type GatewayParts } from './gateway-parts.ts'
import { isJson, readBody } from './read-body.ts'
import type { CallToSend } from './send-call.ts'

export interface Call extends AppRequest {
  target: ProviderTarget
  /** Filled while the call runs. */
  usage: GatewayCallUsage
}

/** A call that may be made, as far as its head tells. */
export interface AllowedCall extends Call {
  policy: FlowPolicySettings
}

/** Its body goes to the provider as it came. */
export interface CheckedCall extends AllowedCall, CallToSend {
  wantsStream: boolean
  /** The most that the call can cost, for an app whose cap is in dollars. */
  bound: Extract<ReturnType<typeof quoteRequest>, { ok: true }> | null
}

export function checkHead(call: Call, gateway: GatewayParts): AllowedCall {
  const { connection, request, target, usage } = call
  if (!connection.providers.includes(target.provider)) refuse(403, 'provider_not_allowed')
  assertUsable(connection, gateway)
  const policy = readFlowPolicy(gateway.flowPolicy, connection.id)
  if (!policy) refuseFor(403, 'flow_policy_denied', usage)
  if (!isJson(request)) refuse(415, 'json_required')
  return { ...call, policy }
}

export async function checkBody(call: AllowedCall, gateway: GatewayParts): Promise<CheckedCall> {
  const { connection, request, target, usage, policy } = call
  const body = await readBody(request, MAX_BODY, () => refusal(413, 'request_too_large'))
  await giveWay()
  const hasDollarCap = gateway.budgetLedger.cap(connection.ownerId, connection.app)?.kind === 'usd'
  // What is judged here has to be what the provider will read, so no field may stand there twice.
  const fields = hasDollarCap || policy.strict ? parseStrictJsonBody(body) : parseJsonBody(body)
  await giveWay()
  assertUsable(connection, gateway)
  if (!mayFlow(policy, target)) refuseFor(403, 'flow_policy_denied', usage)

  const checked = { ...call, body, wantsStream: Boolean(fields.stream), isSent: false, bound: null }
  if (!hasDollarCap) return checked
  const bound = quoteRequest({ provider: target.provider, route: target.route, bytes: body.length, request: fields })
  if (!bound.ok) refuseFor(400, bound.code, usage)
  return { ...checked, bound }
}

/** Refuses by throwing, and has the reason recorded too. */
export function refuseFor(status: number, reason: AuditReason, usage: GatewayCallUsage): never {
  usage.reason = reason
  refuse(status, reason)
}

function parseJsonBody(body: Buffer): Record<string, unknown> {
  try {
    const fields = JSON.parse(body.toString())
    if (typeof fields === 'object' && fields !== null && !Array.isArray(fields)) return fields
  } catch {}
  refuse(400, 'invalid_json')
}
