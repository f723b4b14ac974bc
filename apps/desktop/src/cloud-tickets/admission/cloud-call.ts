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
import type { UsageFields } from '../../gateway/guards/usage-meter.ts'
import { meteredCost } from '../../gateway/prices/metered-cost.ts'
import { openrouterReportedNanos } from '../../gateway/prices/openrouter-costs.ts'
import { askToWait, forbidRetry } from '../../gateway/requests/answer-refusal.ts'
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
interface HeldCall extends PricedCall, CallToSend {
  operation: ReturnType<typeof newOperation>
  /** What all other calls of the ticket have cost, and what is held for them. */
  spentBeforeNanos: number
  /** Aborted when the call has to end. */
  signal: AbortSignal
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
  const limitMs = Math.max(1, Math.min(admission.timeoutMs, ticket.expiresAt - admission.clock()))
  const timer = setTimeout(place.abort, limitMs).unref()
  response.once('close', place.abort)
  try {
    const held = await hold(priced, admission)
    place.begin()
    await payFor({ ...priced, ...held, signal: place.signal, isSent: false }, admission)
  } finally {
    clearTimeout(timer)
  }
}

/** Holds the most that the call can cost, under both limits of its ticket. */
async function hold({ ticket, response, usage, amountNanos }: PricedCall, admission: CloudCallParts) {
  const { budgetLedger, calls } = admission
  const operation = newOperation(ticket, admission)
  const reserved = await budgetLedger.reserveCloud({ ...operation, amountNanos }).catch(() => {
    // A ledger that has stopped counts nothing more for as long as this ticket lasts.
    if (budgetLedger.faulted) forbidRetry(response)
    refuse(503, 'budget_storage_unavailable')
  })
  if (reserved.ok) return { operation, spentBeforeNanos: reserved.spentTotalNanos - amountNanos }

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
async function payFor(call: HeldCall, admission: CloudCallParts): Promise<void> {
  let costNanos: number | null = null
  try {
    costNanos = await lendKey(call, admission)
  } catch (error) {
    const chargedNanos = await settle(call, call.isSent ? call.amountNanos : 0, admission)
    // A lock or a lost line mustn't cost the owner the ticket. All that was held stays spent, and if OpenRouter charges
    // more, `assertSpentHereAlone` finds that before the next call.
    if (chargedNanos !== 0) Object.assign(call.usage, { reason: 'spend_unsettled', cost: null })
    throw error
  }
  await charge(call, costNanos, admission)
}

/** Charges for a whole answer. All that was held stays spent if it doesn't tell the cost. */
async function charge(call: HeldCall, costNanos: number | null, admission: CloudCallParts) {
  const { ticket, target, usage, amountNanos } = call
  // OpenRouter's own limit on the key is all that holds then, so no other call may follow.
  const isInDoubt = costNanos === null && target.provider === 'openrouter'
  if (isInDoubt) admission.suspend(ticket, 'cost_unknown')
  const chargedNanos = await settle(call, costNanos ?? amountNanos, admission)
  const cost = chargedNanos === null ? null : costNanos
  if (cost !== null && cost > amountNanos) await chargeExcess(call, cost - amountNanos, admission)
  const reason = isInDoubt ? 'cloud_overrun' : cost === null ? 'spend_unsettled' : 'spend_settled'
  // Whatever the provider has said of a price is in other units.
  Object.assign(usage, { reason, cost })
}

/**
 * Counts what a call has cost beyond what was held for it. OpenAI charges for thoughts that it has stored, and a request only
 * names them. A limit without room for that has next to nothing left anyway.
 */
async function chargeExcess(call: HeldCall, amountNanos: number, admission: CloudCallParts) {
  const operation = newOperation(call.ticket, admission)
  await admission.budgetLedger.reserveCloud({ ...operation, amountNanos }).catch(() => {})
  await settle({ operation }, amountNanos, admission)
}

/** Every call is settled in the end, whatever is known of its cost: those that stay open take room in the ledger. */
async function settle(
  { operation }: Pick<HeldCall, 'operation'>,
  actualNanos: number,
  { budgetLedger }: CloudCallParts,
) {
  const settled = await budgetLedger.settleCloud({ ...operation, actualNanos }).catch(() => null)
  return settled?.ok ? settled.chargedNanos : null
}

/** Lends the key for this one call, and returns what it has cost if that can be relied on. */
async function lendKey(call: HeldCall, admission: CloudCallParts): Promise<number | null> {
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

async function send(call: HeldCall, key: ApiSecret, admission: CloudCallParts): Promise<number | null> {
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
  return counts && costOf(call, counts, admission)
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

/** Returns null when the answer doesn't tell, or OpenRouter claims more than was held. */
function costOf(call: HeldCall, counts: UsageFields, { suspend }: CloudCallParts): number | null {
  const { ticket, target, quote, usage, amountNanos } = call
  const isOpenRouter = target.provider === 'openrouter'
  const costNanos = isOpenRouter ? openRouterCost(usage) : meteredCost(quote, counts)
  if (!isOpenRouter || costNanos === null || costNanos <= amountNanos) return costNanos
  suspend(ticket, 'overrun')
  return null
}

function openRouterCost({ cost, upstreamInferenceCost = 0 }: HeldCall['usage']): number | null {
  const costNanos = openrouterReportedNanos(cost)
  // The owner pays OpenRouter's provider directly.
  return costNanos === 0 && upstreamInferenceCost > 0 ? openrouterReportedNanos(upstreamInferenceCost) : costNanos
}
