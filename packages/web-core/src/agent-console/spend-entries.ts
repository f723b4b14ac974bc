/** The amounts that owners type, as whole Australian cents. */
const MAX_CENTS = 1_000_000_000

export type GrantSpendFields = { spendPerUseCents: number } | { unmetered: true }

/** Returns what a grant says about the cost of one use. Fails with a message for the person. */
export function grantSpendFields(dollars: string, { unmetered }: { unmetered?: boolean } = {}): GrantSpendFields {
  if (unmetered === true) return { unmetered: true }
  const cents = typeof dollars === 'string' ? centsOf(dollars.trim()) : null
  if (cents === null) {
    throw new TypeError('Enter a positive AUD amount with up to two decimal places, or tick Unmetered.')
  }
  if (cents === 0) throw new RangeError('Enter a positive AUD amount, or tick Unmetered.')
  if (cents > MAX_CENTS) throw new RangeError('The amount per use must be at most AUD 10,000,000.00.')
  return { spendPerUseCents: cents }
}

/** Returns what a grant says about the cost of one day, which is nothing without an entry. Fails with a message for the person. */
export function grantDailySpendFields(cents: string): { dailySpendLimitCents?: number } {
  if (typeof cents !== 'string') throw new TypeError('Enter whole AUD cents for the daily cap.')
  const digits = cents.trim()
  if (!digits) return {}
  if (!/^\d+$/.test(digits) || Number(digits) > MAX_CENTS) {
    throw new RangeError('Daily cap must be whole AUD cents between 0 and 1000000000.')
  }
  return { dailySpendLimitCents: Number(digits) }
}

/** Reads the amount of the account's daily limit. Returns null for anything that isn't one. */
export function parseAudCents(dollars: string): number | null {
  const cents = /^\d{1,8}(?!\d)/.test(dollars) ? centsOf(dollars) : null
  return cents !== null && cents <= MAX_CENTS ? cents : null
}

/** Reads dollars with up to two decimal places. */
function centsOf(dollars: string): number | null {
  const [, whole, fraction = ''] = /^(\d+)(?:\.(\d{1,2}))?$/.exec(dollars) ?? []
  return whole === undefined ? null : Number(whole) * 100 + Number(fraction.padEnd(2, '0'))
}
