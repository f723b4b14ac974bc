/** What an app may use a day: for its owner in dollars or calls, for the gateway in cents or calls. */
import type { ShieldCap } from '@orvane-tavra/desktop-bridge'
import type { ConnectableApp } from '../../app-settings/launcher/gateway-config-paths.ts'
import type { AppCap } from '../../gateway/budget/app-budget.ts'
import { NANOS_PER_CENT } from '../../gateway/prices/nano-dollars.ts'
import { isWithin } from '../../lib/plain-records.ts'
import { fieldsOf } from '../page-input.ts'
import { refuse } from '../sentences/shield-error.ts'

/** What a newly connected app gets, until its owner decides. */
export const DEFAULT_CAPS: Readonly<Record<ConnectableApp, ShieldCap>> = {
  opencode: { kind: 'requests', amount: 200 },
  codex: { kind: 'requests', amount: 200 },
  'orvane-code': { kind: 'usd', amount: 5 },
}

const MAX_CENTS = 100_000

export const NANOS_PER_DOLLAR = 100 * NANOS_PER_CENT

/** Returns the cap that the owner has chosen, for the gateway. That decides itself how many calls are too many. */
export function gatewayCap(cap: unknown): AppCap {
  const { kind, amount } = fieldsOf(cap, "That daily cap isn't valid.")
  if (kind === 'requests') {
    if (!Number.isSafeInteger(amount)) refuse('Choose a whole number of requests.')
    return { kind, limit: Number(amount) }
  }
  if (kind !== 'usd') refuse("That daily cap isn't valid.")
  const cents = centsOf(amount)
  if (!cents) refuse('Choose a daily cap in whole cents, from $0.01 to $1000.')
  return { kind, cents }
}

/** Returns so many dollars in cents, or null if they aren't whole cents up to a thousand dollars. */
export function centsOf(dollars: unknown): number | null {
  const exactCents = typeof dollars === 'number' ? dollars * 100 : Number.NaN
  const cents = Math.round(exactCents)
  // Dollars such as 1.1 have no exact form in binary.
  const isWhole = Math.abs(exactCents - cents) <= 0.000_001
  return isWhole && isWithin(cents, MAX_CENTS) ? cents : null
}

/** Returns a cap of the gateway's for the owner. */
export function shownCap(cap: AppCap): ShieldCap {
  return cap.kind === 'usd' ? { kind: 'usd', amount: cap.cents / 100 } : { kind: 'requests', amount: cap.limit }
}
