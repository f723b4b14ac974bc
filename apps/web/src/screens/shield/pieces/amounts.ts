/** How the pages about Shield write money, calls, times and names. */
import type { ShieldCap } from '@orvane-tavra/desktop-bridge'

export const HOUR_MS = 3_600_000
export const DAY_MS = 24 * HOUR_MS

const NAMES = new Intl.ListFormat('en-AU')
const CHOICES = new Intl.ListFormat('en-AU', { type: 'disjunction' })

/** "Codex, OpenCode and Orvane Code" */
export const joinNames = (names: readonly string[]) => NAMES.format(names)

/** "Codex, OpenCode or Orvane Code" */
export const joinChoices = (names: readonly string[]) => CHOICES.format(names)

/** "1 call", "2 calls" */
export const pluralCount = (count: number, word: string) => `${count} ${word}${count === 1 ? '' : 's'}`

export const formatUsd = (dollars: number) => `$${(dollars || 0).toFixed(2)}`

export const capText = (cap: ShieldCap | null | undefined) => (cap ? amountInCap(cap.amount, cap) : 'No cap')

/** Writes the amount in the unit of the cap. */
export const amountInCap = (amount: number, cap: ShieldCap | null | undefined) =>
  cap?.kind === 'requests' ? pluralCount(amount, 'call') : formatUsd(amount)

/** "4 minutes", however far in the past or future. */
export function durationText(ms: number): string {
  const span = Math.abs(ms)
  if (span < HOUR_MS) return pluralCount(Math.max(1, Math.round(span / 60_000)), 'minute')
  if (span < DAY_MS) return pluralCount(Math.round(span / HOUR_MS), 'hour')
  return pluralCount(Math.round(span / DAY_MS), 'day')
}

/** Whether both times are on the same day where the owner is. */
export const sameDay = (one: number | string, other: number | string) =>
  new Date(one).toDateString() === new Date(other).toDateString()
