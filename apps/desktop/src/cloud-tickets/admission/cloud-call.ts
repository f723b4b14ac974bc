/**
 * One call of an agent elsewhere to its provider.
 *
 * The most that it can cost is held before the key is lent, and handed back if it ends before it was sent. Whenever else it
 * breaks off, nobody knows what the provider will charge. During every wait the owner may lock the vault, end the ticket or
 * stop all agents, so all of that is asked again after each.
 */
import { randomUUID } from 'node:crypto'
import type { createTurns } from '@orvane-tavra/durable-rows'
import type { CallPlace, CallsUnderWay } from '../../gateway/connections/calls-under-way.ts'
import { refuse } from '../../gateway/gateway-error.ts'
import type { LimitedCall } from '../../gateway/prices/dearer-calls.ts'
import type { Charge } from '../../gateway/prices/metered-cost.ts'
import { openrouterReportedNanos } from '../../gateway/prices/openrouter-costs.ts'
import { askToWait, forbidRetry } from '../../gateway/requests/answer-refusal.ts'
import { type CallTimer, startCallTimer } from '../../gateway/requests/call-timer.ts'
import { passAnswerOn } from '../../gateway/requests/pass-answer-on.ts'
import { providerHeaders } from '../../gateway/requests/provider-headers.ts'
import { type CallToSend, sendCall, withKeyFor } from '../../gateway/requests/send-call.ts'
import { utcDay } from '../../gateway/utc-day.ts'
import type { ApiSecret } from '../../lending/lending-vault.ts'
import { assertNotStopped } from '../stop-epoch/stop-check.ts'
import type { CloudCall, PricedCall } from './check-cloud-call.ts'
import type { CloudAdmissionOptions } from './cloud-admission.ts'
import type { CloudTicket, CloudTicketRecords, Suspension } from './cloud-ticket-records.ts'
import { checkOpenRouterKey } from './openrouter-key.ts'

export interface CloudCallParts extends CloudAdmissionOptions {
  records: CloudTicketRecords
  calls: CallsUnderWay
  /** For the bodies of requests. */
  inTurn: ReturnType<typeof createTurns>
  /** Lets a ticket serve nobody any more, and ends its calls. */
  suspend: (ticket: CloudTicket, reason: Suspension) => void
}

/** A call for which money is held. */
interface HeldCall extends PricedCall, CallToSend, LimitedCall {
  operation: ReturnType<typeof newOperation>
  /** What all other calls of the ticket have cost, and what is held for them. */
  spentBeforeNanos: number
}

/** OpenRouter may round what it has charged. */
const RECONCILE_SLACK_NANOS = 1000

/** Throws once the agent has left, or the owner has ended the call in any way. */
export function assertGoing(call: CloudCall & { signal?: AbortSignal }, admission: CloudCallParts) {
  const { ticket, session, response, signal } = call
  const { records, isCurrent, isPaused } = admission
  const hasEnded = signal?.aborted || response.destroyed || !records.isUsable(ticket) || !isCurrent(session)
  if (hasEnded || isPaused()) refuse(423, 'gateway_interrupted')
}

export async function makeCloudCall(priced: PricedCall, place: CallPlace, admission: CloudCallParts): Promise<void> {
  const { ticket, response } = priced
  const timer = startCallTimer(place, ticket, admission)
  response.once('close', place.abort)
  try {
    const held = await hold(priced, admission)
    place.begin()
    const call = { ...priced, ...held, limitId: ticket.id, signal: place.signal, isSent: false }
    await payFor(call, timer, admission).finally(() => admission.dearerCalls.leave(call))
  } finally {
    timer.stop()
  }
}

/** Holds the most that the call can cost, under both limits of its ticket. */
async function hold({ ticket, response, usage, reserveNanos }: PricedCall, admission: CloudCallParts) {
  const { budgetLedger, calls } = admission
  const operation = newOperation(ticket, admission)
  const reserved = await budgetLedger.reserveCloud({ ...operation, amountNanos: reserveNanos }).catch(() => {
    // A ledger that has stopped counts nothing more for as long as this ticket lasts.
    if (budgetLedger.faulted) forbidRetry(response)
    refuse(503, 'budget_storage_unavailable')
  })
  if (reserved.ok) return { operation, spentBeforeNanos: reserved.spentTotalNanos - reserveNanos }

  const { reason } = reserved
  const isLimitReached = reason === 'spend_cap_reached' || reason === 'lifetime_limit_reached'
  // The ticket's other calls hold more than they will cost.
  if (isLimitReached && calls.hasBegun(ticket.id)) {
    askToWait(response)
  } else {
    forbidRetry(response)
    // The owner reads of a limit only where waiting doesn't help.
    usage.reason = isLimitReached ? reason : 'spend_cap_reached'
  }
  refuse(429, isLimitReached ? reason : 'budget_refused')
}

function newOperation({ ownerId, id: ticketId }: CloudTicket, { clock }: CloudCallParts) {
  const day = utcDay(clock())
  return { ownerId, ticketId, day, operationId: `${day}:${randomUUID()}` }
}

/** Makes a call, and lowers what is held for it to what it has cost. */
async function payFor(call: HeldCall, timer: CallTimer, admission: CloudCallParts): Promise<void> {
  const { dearerCalls } = admission
  let charge: Charge | null = null
  try {
    await dearerCalls.enter(call, () => leftNanos(call, admission))
    timer.restart()
    charge = await lendKey(call, admission)
  } catch (error) {
    const costNanos = call.isSent ? dearerCalls.charge(call, null, call.usage.terms).nanos : 0
    const settled = await settle(call, costNanos, admission)
    // A lock or a lost line mustn't cost the owner the ticket. All that was held stays spent, and if OpenRouter charges
    // more, `assertSpentHereAlone` finds that before the next call.
    if (settled?.chargedNanos !== 0) Object.assign(call.usage, { reason: 'spend_unsettled', cost: null })
    throw error
  }
  await count(call, charge, admission)
}

/** Returns what is left of the tighter limit. */
function leftNanos({ ticket, operation }: HeldCall, { budgetLedger }: CloudCallParts): number {
  const view = budgetLedger.cloudView(ticket.ownerId, ticket.id, operation.day)
  if (!view) return 0
  return Math.min(view.dailyLimitNanos - view.spentTodayNanos, view.lifetimeLimitNanos - view.spentTotalNanos)
}

/** Counts what a whole answer has cost. All that was held stays spent if OpenRouter doesn't tell. */
async function count(call: HeldCall, charge: Charge | null, admission: CloudCallParts) {
  const { ticket, usage, reserveNanos } = call
  // OpenRouter's own limit on the key is all that holds then, so no other call may follow.
  if (!charge) admission.suspend(ticket, 'cost_unknown')
  const settled = await settle(call, charge?.nanos ?? reserveNanos, admission)
  const cost = settled && charge?.isKnown ? charge.nanos : null
  const reason = settled?.reached ?? (cost === null ? 'spend_unsettled' : 'spend_settled')
  // Whatever the provider has said of a price is in other units.
  Object.assign(usage, { reason: charge ? reason : 'cloud_overrun', cost })
}

/** Every call is settled in the end, whatever is known of its cost: those that stay open take room in the ledger. */
async function settle({ operation, reserveNanos }: HeldCall, actualNanos: number, { budgetLedger }: CloudCallParts) {
  const settlement = { ...operation, actualNanos, heldNanos: reserveNanos }
  const settled = await budgetLedger.settleCloud(settlement, { inFull: true }).catch(() => null)
  return settled?.ok ? settled : null
}

/** Lends the key for this one call, and returns what to count for it, or null when OpenRouter leaves that in doubt. */
async function lendKey(call: HeldCall, admission: CloudCallParts): Promise<Charge | null> {
  const { ticket, session, target, signal } = call
  assertGoing(call, admission)
  const use = {
    ownerId: session.ownerId,
    sessionGeneration: session.generation,
    connectionId: ticket.id,
    app: 'cloud',
    itemId: ticket.itemId,
    provider: target.provider,
    signal,
  }
  return withKeyFor(call, use, admission, (key) => send(call, key, admission))
}

async function send(call: HeldCall, key: ApiSecret, admission: CloudCallParts): Promise<Charge | null> {
  const { ticket, target, usage, signal } = call
  assertGoing(call, admission)
  const headers = providerHeaders(key, call)
  if (target.provider === 'openrouter') await assertSpentHereAlone(call, key, admission)
  try {
    await assertNotStopped(ticket, admission.epoch)
  } catch (error) {
    usage.reason = 'stop_epoch_moved'
    throw error
  }
  assertGoing(call, admission)
  const answer = await sendCall(call, { headers, signal }, admission)
  assertGoing(call, admission)
  const road = { key: key.secret, signal, assertGoing: () => assertGoing(call, admission) }
  const counts = await passAnswerOn(answer, call, road)
  if (target.provider !== 'openrouter') return admission.dearerCalls.charge(call, counts, usage.terms)
  return counts && openRouterCharge(call, admission)
}

/** Refuses a key of OpenRouter's for which more was charged than this ticket has spent. */
async function assertSpentHereAlone(call: HeldCall, key: ApiSecret, admission: CloudCallParts) {
  const { ticket, spentBeforeNanos, signal } = call
  const { lifetimeCents, usageBase } = ticket
  const usage = await checkOpenRouterKey(key, { lifetimeCents, upstream: admission.upstream, signal })
  const chargedNanos = Math.ceil((usage - usageBase) * 1e9 - 1e-6)
  if (chargedNanos <= spentBeforeNanos + RECONCILE_SLACK_NANOS) return
  admission.suspend(ticket, 'usage_mismatch')
  refuse(403, 'ticket_suspended')
}

/** Returns null when OpenRouter doesn't say what it has charged, or claims more than was held. */
function openRouterCharge({ ticket, usage, reserveNanos }: HeldCall, { suspend }: CloudCallParts): Charge | null {
  const nanos = openRouterCost(usage)
  if (nanos === null) return null
  if (nanos <= reserveNanos) return { nanos, isKnown: true }
  suspend(ticket, 'overrun')
  return null
}

function openRouterCost({ cost, upstreamInferenceCost = 0 }: HeldCall['usage']): number | null {
  const costNanos = openrouterReportedNanos(cost)
  // The owner pays OpenRouter's provider directly.
  return costNanos === 0 && upstreamInferenceCost > 0 ? openrouterReportedNanos(upstreamInferenceCost) : costNanos
}
