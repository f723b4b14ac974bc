/**
 * What a grant could cost its owner if its agent were compromised.
 *
 * The server enforces the limits; this only explains them. Amounts are whole Australian cents, and a day is a day in
 * Perth, since the server's daily limits end there at midnight.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { AccountGrantLimits } from '@orvane-tavra/web-core/records'

export type Exposure =
  /** There is nothing to say yet. */
  | { state: 'loading' }
  | { state: 'inactive'; reason: 'revoked' | 'expired' | 'used up' }
  | { state: 'unmetered'; grantDailyLimitCents?: number }
  | ({ state: 'bounded'; cents: number } & Limits)
  | ({ state: 'unbounded' } & Limits)

interface Limits {
  perUseCents: number
  /** The limit that all agents share. */
  dailyLimitCents: number
  grantDailyLimitCents?: number
}

/** What is read of a grant. A form shows the exposure of a grant that isn't there yet. */
export type ExposedGrant = Partial<AccessGrant>

const PERTH_OFFSET_MS = 8 * 3_600_000
const DAY_MS = 24 * 3_600_000

export const perthDayIndex = (ms: number): number => Math.floor((ms + PERTH_OFFSET_MS) / DAY_MS)

export const safeWhole = (value: unknown): number | undefined =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : undefined

/** Returns the grant and those above it, from which it was delegated. A loop ends where it begins again. */
function chainOf(grant: ExposedGrant, grants: readonly ExposedGrant[]): ExposedGrant[] {
  const chain = [grant]
  const seen = new Set([grant.id])
  let { parentGrantId } = grant
  while (parentGrantId && !seen.has(parentGrantId)) {
    seen.add(parentGrantId)
    const parent = grants.find(({ id }) => id === parentGrantId)
    if (!parent) break
    chain.push(parent)
    parentGrantId = parent.parentGrantId
  }
  return chain
}

const wholesOf = (chain: readonly ExposedGrant[], field: 'spendPerUseCents' | 'dailySpendLimitCents') =>
  chain.map((grant) => safeWhole(grant[field])).filter((cents) => cents !== undefined)

export function chainSpendPerUseCents(grant: ExposedGrant, grants: readonly ExposedGrant[]): number | undefined {
  const amounts = wholesOf(chainOf(grant, grants), 'spendPerUseCents')
  return amounts.length ? Math.max(...amounts) : undefined
}

export function worstCaseExposure(
  grant: ExposedGrant | null | undefined,
  grants: readonly ExposedGrant[] = [],
  limits: Partial<AccountGrantLimits> | null = null,
  now?: number,
): Exposure {
  if (!grant) return { state: 'loading' }
  const expiry = typeof grant.expiresAt === 'string' ? Date.parse(grant.expiresAt) : undefined
  if (grant.status === 'revoked') return { state: 'inactive', reason: 'revoked' }
  if (now !== undefined && expiry !== undefined && expiry <= now) return { state: 'inactive', reason: 'expired' }

  const maxUses = safeWhole(grant.maxUses) ?? Number.POSITIVE_INFINITY
  const used = safeWhole(grant.usedCount) ?? 0
  const usesLeft = maxUses - (used <= maxUses ? used : 0)
  if (usesLeft <= 0) return { state: 'inactive', reason: 'used up' }

  const caps = wholesOf(chainOf(grant, grants), 'dailySpendLimitCents')
  const grantCap = caps.length ? { grantDailyLimitCents: Math.min(...caps) } : {}
  const perUseCents = chainSpendPerUseCents(grant, grants)
  if (!perUseCents) return { state: 'unmetered', ...grantCap }

  const dailyLimitCents = safeWhole(limits?.dailySpendLimitCents)
  if (dailyLimitCents === undefined) return { state: 'loading' }
  const daily = Math.min(dailyLimitCents, ...caps)
  const perDay = Math.floor(daily / perUseCents) * perUseCents
  const hasEnd = now !== undefined && expiry !== undefined
  const days = hasEnd ? perthDayIndex(expiry - 1) - perthDayIndex(now) + 1 : Number.POSITIVE_INFINITY
  const cents = Math.min(perUseCents * usesLeft, perDay === 0 ? 0 : perDay * days)
  const shared = { perUseCents, dailyLimitCents, ...grantCap }
  return Number.isSafeInteger(cents) ? { state: 'bounded', cents, ...shared } : { state: 'unbounded', ...shared }
}

/** Made once for each currency: a long list of grants shows thousands of amounts. */
const moneyFormats = new Map<string, Intl.NumberFormat>()

/** Returns, for example, "AUD 30.00", with a space that no line breaks at. */
export function formatAud(cents: number, currency = 'AUD'): string {
  const format =
    moneyFormats.get(currency) ??
    new Intl.NumberFormat('en-AU', { style: 'currency', currency, currencyDisplay: 'code' })
  moneyFormats.set(currency, format)
  return format.format(cents / 100)
}
