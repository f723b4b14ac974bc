/**
 * One call of an AI app to its provider.
 *
 * It is counted before the key is lent, and counts no more if it ends before it was sent. Whenever else it breaks off, nobody
 * knows what the provider will charge. During every wait the owner may lock the vault, end the connection or change what it
 * may use, so all of that is asked again after each.
 */
import { randomUUID } from 'node:crypto'
import type { ApiSecret } from '../../lending/lending-vault.ts'
import type { AuditEntry, AuditReason } from '../call-usage.ts'
import type { CallPlace } from '../connections/calls-under-way.ts'
import { rememberOperation } from '../connections/connections.ts'
import { refusal, refuse } from '../gateway-error.ts'
import { pinnedTarget } from '../guards/pinned-target.ts'
import type { UsageFields } from '../guards/usage-meter.ts'
import type { LimitedCall } from '../prices/dearer-calls.ts'
import { NANOS_PER_CENT } from '../prices/nano-dollars.ts'
import { utcDay } from '../utc-day.ts'
import { answerRefusal, askToWait, forbidRetry } from './answer-refusal.ts'
import { startCallTimer } from './call-timer.ts'
import { type Call, type CheckedCall, checkBody, checkHead, refuseFor } from './check-call.ts'
import { mayFlow, readFlowPolicy } from './flow-check.ts'
import { type AppRequest, assertUsable, type GatewayParts, refusalOf } from './gateway-parts.ts'
import { passAnswerOn } from './pass-answer-on.ts'
import { providerHeaders } from './provider-headers.ts'
import { sendCall, withKeyFor } from './send-call.ts'

/** How Anthropic's client library and OpenCode write its one route. Any other query is refused, and none is passed on. */
const OTHER_FORMS_OF_MESSAGES = [
  '/anthropic/messages?beta=true',
  '/anthropic/v1/messages',
  '/anthropic/v1/messages?beta=true',
]

const CAP_CHANGED = ['stale_policy_revision', 'budget_kind_mismatch']

/** Answers the app, and completes once the call is recorded. */
export async function callProvider(incoming: AppRequest, gateway: GatewayParts): Promise<void> {
  const { url = '' } = incoming.request
  const target = pinnedTarget(OTHER_FORMS_OF_MESSAGES.includes(url) ? '/anthropic/messages' : url)
  const call: Call = { ...incoming, target, usage: { model: null, tokens: null, cost: null } }
  let place: CallPlace | undefined
  let status: number
  try {
    const allowed = checkHead(call, gateway)
    // Bodies are read only for calls that have a place: dozens at once would hold up the main process for seconds.
    place = await gateway.calls.enter(call.connection.id, incoming.response)
    await makeCall(await checkBody(allowed, gateway), place, gateway)
    status = incoming.response.statusCode
  } catch (error) {
    const hasLeft = incoming.response.destroyed
    // Nothing has happened yet.
    if (hasLeft && !place) return
    // The provider may still be sending.
    place?.abort()
    // A call that its app gives up breaks off like one whose provider fails.
    status = answerRefusal(incoming, hasLeft ? refusal(423, 'gateway_interrupted') : error)
  }
  await gateway.audit.add(entryOf(call, status, gateway))
  place?.leave()
}

function entryOf({ connection, target, usage }: Call, status: number, { clock }: GatewayParts): AuditEntry {
  const { ownerId, app, id } = connection
  const { model, tokens, cost, reason } = usage
  const time = new Date(clock()).toISOString()
  const call = { ownerId, app, id, provider: target.provider, status, time, model, tokens, cost }
  return reason ? { ...call, reason } : call
}

async function makeCall(call: CheckedCall, place: CallPlace, gateway: GatewayParts): Promise<void> {
  const { connection, response, usage, bound } = call
  // The app may have given up since. Then nothing is counted.
  if (response.destroyed) refuse(423, 'gateway_interrupted')
  const timer = startCallTimer(place, connection, gateway)
  response.once('close', place.abort)
  try {
    const operation = await reserve(call, gateway)
    place.begin()
    const limited = limitedCall(call, place)
    let counts: UsageFields | null = null
    try {
      if (limited) await gateway.dearerCalls.enter(limited, () => leftNanos(operation, gateway))
      timer.restart()
      counts = await lendKey(call, place, gateway)
    } finally {
      const { cost, reached } = call.isSent
        ? await charge(operation, limited, { counts, usage }, gateway)
        : { cost: await handBack(operation, gateway) }
      if (limited) gateway.dearerCalls.leave(limited)
      // A call that was refused before it was sent keeps the reason for that.
      const reason = reached ?? (cost === null ? 'spend_unsettled' : (usage.reason ?? 'spend_settled'))
      // Whatever the provider has said of a price is in other units.
      if (bound) Object.assign(usage, { reason, cost })
    }
  } finally {
    timer.stop()
  }
}

/** Returns null for an app whose cap is in calls. */
function limitedCall({ connection, bound }: CheckedCall, { signal }: CallPlace): LimitedCall | null {
  const { ownerId, app } = connection
  return bound && { ...bound, limitId: `${ownerId} ${app}`, signal }
}

/** Returns what is left of an app's cap in dollars. */
function leftNanos({ ownerId, app, day }: Operation, { budgetLedger }: GatewayParts): number {
  const cap = budgetLedger.cap(ownerId, app)
  return cap?.kind === 'usd' ? cap.cents * NANOS_PER_CENT - budgetLedger.used(ownerId, app, day) : 0
}

type Operation = Awaited<ReturnType<typeof reserve>>

/** Counts the call, or holds the most that it can cost. */
async function reserve(
  { connection, response, usage, bound }: CheckedCall,
  { budgetLedger, calls, clock }: GatewayParts,
) {
  const { ownerId, app } = connection
  const day = utcDay(clock())
  const operation = { ownerId, app, day, operationId: `${day}:${randomUUID()}` }
  const expectedRevision = budgetLedger.revision(ownerId, app) ?? 0
  const amount = bound ? { amountNanos: bound.reserveNanos } : {}
  const reserved = await budgetLedger.reserve({ ...operation, expectedRevision, ...amount }).catch(() => {
    // A ledger that has stopped counts nothing more for as long as this connection lasts.
    if (budgetLedger.faulted) forbidRetry(response)
    refuse(503, 'budget_storage_unavailable')
  })
  if (!reserved.ok) {
    const isCapReached = reserved.reason === 'spend_cap_reached'
    // A repeated call only gets on if the owner has just changed the cap, or once the app's other calls have ended: they hold
    // more than they will cost.
    const mayGetOn = isCapReached ? calls.hasBegun(connection.id) : CAP_CHANGED.includes(reserved.reason)
    if (mayGetOn) {
      askToWait(response)
    } else {
      forbidRetry(response)
      // The owner reads of the cap only where waiting doesn't help. A cap of calls has the same reason.
      usage.reason = 'spend_cap_reached'
    }
    refuse(429, isCapReached ? 'spend_cap_reached' : 'budget_refused')
  }
  response.setHeader('x-tavra-operation', operation.operationId)
  rememberOperation(connection, day, operation.operationId)
  return operation
}

/** Lends the key for this one call, and returns what the provider has counted if that can be relied on. */
async function lendKey(call: CheckedCall, place: CallPlace, gateway: GatewayParts): Promise<UsageFields | null> {
  const { connection, target, policy, usage } = call
  const { signal } = place
  function assertGoing() {
    if (signal.aborted || refusalOf(connection, gateway)) refuse(423, 'gateway_interrupted')
  }

  async function send(key: ApiSecret) {
    assertUsable(connection, gateway)
    const headers = providerHeaders(key, call)
    const latest = readFlowPolicy(gateway.flowPolicy, connection.id)
    const isSamePolicy = latest?.revision === policy.revision && mayFlow(latest, target, key)
    if (!isSamePolicy) refuseFor(403, 'flow_policy_denied', usage)
    assertGoing()
    const answer = await sendCall(call, { headers, signal }, gateway)
    assertGoing()
    return passAnswerOn(answer, call, { key: key.secret, signal, assertGoing })
  }

  assertGoing()
  const use = {
    ownerId: connection.ownerId,
    sessionGeneration: connection.generation,
    connectionId: connection.id,
    app: connection.app,
    // The owner may have taken this provider from the app a moment ago. The vault refuses then.
    itemId: connection.items[target.provider] ?? '',
    provider: target.provider,
    signal,
  }
  return withKeyFor(call, use, gateway, send)
}

/** Counts a call no more that was never sent. Returns what it has cost, or null when it still counts. */
async function handBack(operation: Operation, { budgetLedger }: GatewayParts): Promise<0 | null> {
  return (await budgetLedger.handBack(operation).catch(() => false)) ? 0 : null
}

interface Charged {
  /** In nano-dollars, or null when nobody knows. */
  cost: number | null
  /** Set once nothing is left of the cap. */
  reached?: AuditReason
}

/** Counts what the call has cost, for an app whose cap is in dollars. */
async function charge(
  operation: Operation,
  limited: LimitedCall | null,
  { counts, usage }: Pick<CheckedCall, 'usage'> & { counts: UsageFields | null },
  { budgetLedger, dearerCalls }: GatewayParts,
): Promise<Charged> {
  if (!limited) return { cost: null }
  const { nanos, isKnown } = dearerCalls.charge(limited, counts, usage.terms)
  // What is held counts until the call is settled.
  if (!isKnown && nanos === limited.reserveNanos) return { cost: null }
  const settled = await budgetLedger.settle({ ...operation, actualNanos: nanos }, { inFull: true }).catch(() => null)
  if (!settled?.ok) return { cost: null }
  return { cost: isKnown ? nanos : null, reached: settled.reached }
}
