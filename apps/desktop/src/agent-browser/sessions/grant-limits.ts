/** How far a grant reaches: until when, how often, on which sites and for how much. */
import type { EndCode } from './end-codes.ts'

export type LimitAnswer = { ok: true } | { ok: false; code: string }

export interface GrantLimits {
  /** Whether the grant still holds, on that site. */
  check(site?: string): LimitAnswer
  /** Counts one use. */
  consumeUse(): LimitAnswer
  /** Sets aside what one payment may cost. */
  reserveSpend(): LimitAnswer
}

export interface LocalLimitsOptions {
  expiresAt: number
  clock?: () => number
  maxUses?: number
  usesSoFar?: number
  centsPerPayment?: number
  centsPerDay?: number
  isNeverSite?: (site: string) => boolean
}

const OK: LimitAnswer = { ok: true }
const refused = (code: EndCode): LimitAnswer => ({ ok: false, code })

/** Limits that are kept in memory, for one session. */
export function createLocalLimits({
  expiresAt,
  clock = Date.now,
  maxUses = Number.POSITIVE_INFINITY,
  usesSoFar = 0,
  centsPerPayment = 0,
  centsPerDay = Number.POSITIVE_INFINITY,
  isNeverSite = () => false,
}: LocalLimitsOptions): GrantLimits {
  let uses = usesSoFar
  let spent = { day: '', cents: 0 }
  return {
    check(site) {
      if (clock() >= expiresAt) return refused('GRANT_EXPIRED')
      return site && isNeverSite(site) ? refused('PASSPORT_NEVER') : OK
    },
    consumeUse() {
      if (uses >= maxUses) return refused('LIMIT_REACHED')
      uses++
      return OK
    },
    reserveSpend() {
      const day = new Date(clock()).toISOString().slice(0, 10)
      const cents = (spent.day === day ? spent.cents : 0) + centsPerPayment
      if (cents > centsPerDay) return refused('LIMIT_REACHED')
      spent = { day, cents }
      return OK
    },
  }
}
