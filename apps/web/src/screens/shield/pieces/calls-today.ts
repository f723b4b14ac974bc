import type { ShieldCall } from '@orvane-tavra/desktop-bridge'
import { formatUsd, pluralCount, sameDay } from './amounts.ts'

/** Stands where a figure isn't known. */
export const UNKNOWN = '—'

export interface CallsToday {
  calls: readonly ShieldCall[]
  /** "12", or "12+" where earlier calls of today have left the record. */
  count: string
  spent: string
  /** "3 calls without a known cost", or an empty text. They have cost money, too. */
  uncosted: string
}

/** What went through Shield since midnight where the owner is, and what is known of its cost. */
export function callsToday(activity: readonly ShieldCall[], now: number, cutAt?: string): CallsToday {
  const orMore = cutAt !== undefined && sameDay(cutAt, now) ? '+' : ''
  const calls = activity.filter(({ time }) => sameDay(time, now))
  const costs = calls.flatMap(({ costUsd }) => costUsd ?? [])
  const uncosted = calls.filter(({ result, costUsd }) => result === 'ok' && costUsd == null).length
  return {
    calls,
    count: calls.length + orMore,
    spent:
      uncosted > 0 && costs.length === 0 ? UNKNOWN : formatUsd(costs.reduce((sum, cost) => sum + cost, 0)) + orMore,
    uncosted: uncosted > 0 ? `${pluralCount(uncosted, 'call')} without a known cost` : '',
  }
}
