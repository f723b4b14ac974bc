/**
 * Calls that may cost more than is held for them.
 *
 * An account's own settings can make its calls dearer than their listed prices, and only an answer tells. Whatever a call costs
 * is counted, so one alone goes beyond a limit only once. Several at once could each do so. So a limit must have room for what
 * its calls under way may cost beyond their holds, all but one of them. The next call waits until it has.
 *
 * What an answer shows is expected of that model with that key from then on. Until there is one, it is the dearest price of all.
 */
import type { AnswerTerms } from '../call-usage.ts'
import { refuse } from '../gateway-error.ts'
import type { UsageFields } from '../guards/usage-meter.ts'
import { type Charge, chargeFor, DEAREST_SETTING, MOST_PERCENT, percentOf } from './metered-cost.ts'
import type { Quote } from './request-bound.ts'

export interface LimitedCall {
  /** The app or the ticket that has the limit. */
  limitId: string
  /** The item with the key. */
  itemId: string
  quote: Quote
  /** What is held for the call. */
  reserveNanos: number
  /** Aborted when the call has to end. */
  signal: AbortSignal
}

export type DearerCalls = ReturnType<typeof createDearerCalls>

export function createDearerCalls() {
  const underWay = new Set<LimitedCall>()
  /** For each key the models that have answered, with the most that one has cost, in percent of what it should. */
  const shown = new Map<string, Map<Quote['price'], number>>()
  /** Limits under which a call has ended without a word of its price. */
  const untold = new Set<string>()
  let changed = Promise.withResolvers<void>()

  const shownPercent = ({ itemId, quote }: LimitedCall) => shown.get(itemId)?.get(quote.price)

  /**
   * Waits until a limit has room for a call, whatever it costs. `leftNanos` tells what is left of the limit beside all holds:
   * less than nothing, when another call has cost more than was left.
   */
  async function enter(call: LimitedCall, leftNanos: () => number): Promise<void> {
    call.signal.addEventListener('abort', wake, { once: true })
    for (;;) {
      if (call.signal.aborted) refuse(423, 'gateway_interrupted')
      const others = [...underWay].filter(({ limitId }) => limitId === call.limitId)
      if (mostBeyondHolds([call, ...others]) <= leftNanos()) break
      if (others.length === 0) refuse(429, 'gateway_busy')
      await changed.promise
    }
    underWay.add(call)
  }

  /** Returns what calls may cost beyond their holds, all but one of them. */
  function mostBeyondHolds(calls: LimitedCall[]): number {
    const beyond = calls.map((call) => (call.reserveNanos * ((shownPercent(call) ?? MOST_PERCENT) - 100)) / 100)
    return beyond.reduce((sum, nanos) => sum + nanos) - Math.max(...beyond)
  }

  /** Returns what to count for a call that was sent, and learns from its answer. */
  function charge(call: LimitedCall, counts: UsageFields | null, terms?: AnswerTerms): Charge {
    const { limitId, itemId, quote, reserveNanos } = call
    // One call may cost more than anybody gets to know. An agent that breaks off every answer could make it all of them.
    const feared = shownPercent(call) ?? (untold.has(limitId) ? MOST_PERCENT : 100)
    const expected = Math.min(feared, DEAREST_SETTING[quote.provider])
    const charge = chargeFor(call, counts, terms, expected)
    if (counts || terms?.service_tier) {
      const percent = (charge.isKnown || !counts ? percentOf(quote, terms) : null) ?? MOST_PERCENT
      const most = Math.max(shownPercent(call) ?? 100, percent, (100 * charge.nanos) / reserveNanos)
      shown.set(itemId, (shown.get(itemId) ?? new Map()).set(quote.price, most))
    } else if (!terms) {
      untold.add(limitId)
    }
    return charge
  }

  function leave(call: LimitedCall) {
    underWay.delete(call)
    wake()
  }

  function wake() {
    changed.resolve()
    changed = Promise.withResolvers()
  }

  return { enter, charge, leave }
}
