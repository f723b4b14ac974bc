/**
 * Calls that may cost more than is held for them.
 *
 * An account's own settings can make its calls dearer than their listed prices, and only an answer tells. Whatever a call costs
 * is counted, so one alone goes beyond a limit only once. Several at once could each do so. So a limit must have room for what
 * its calls under way may cost beyond their holds, all but one of them. The next call waits until it has.
 *
 * No answer makes the next call cheaper than the account's dearest setting would: an agent can ask for other terms each time,
 * and the owner can change the account in between. An answer only shows that there is nothing dearer still.
 */
import type { AnswerTerms } from '../call-usage.ts'
import { refuse } from '../gateway-error.ts'
import type { UsageFields } from '../guards/usage-meter.ts'
import { type Charge, chargeFor, MOST_PERCENT, mostPercent } from './metered-cost.ts'
import type { Quote } from './request-bound.ts'

export interface LimitedCall {
  /** The app or the ticket that has the limit. */
  limitId: string
  quote: Quote
  /** What is held for the call. */
  reserveNanos: number
  /** Aborted when the call has to end. */
  signal: AbortSignal
}

export type DearerCalls = ReturnType<typeof createDearerCalls>

export function createDearerCalls() {
  const underWay = new Set<LimitedCall>()
  /** For each limit the most that a call has cost, in percent of its hold. Only those count that left the tier to the account. */
  const shown = new Map<string, number>()
  let changed = Promise.withResolvers<void>()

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
    const beyond = calls.map(({ limitId, quote, reserveNanos }) => {
      const seen = quote.open.tier ? (shown.get(limitId) ?? MOST_PERCENT) : 100
      return (reserveNanos * (Math.max(seen, mostPercent(quote)) - 100)) / 100
    })
    return beyond.reduce((sum, nanos) => sum + nanos) - Math.max(...beyond)
  }

  /** Returns what to count for a call that was sent, and learns from its answer. */
  function charge(call: LimitedCall, counts: UsageFields | null, terms?: AnswerTerms): Charge {
    const { limitId, quote, reserveNanos } = call
    const charge = chargeFor(call, counts, terms)
    if (counts && quote.open.tier) {
      const most = Math.max(mostPercent(quote, terms), (100 * charge.nanos) / reserveNanos)
      shown.set(limitId, Math.max(shown.get(limitId) ?? 100, most))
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
