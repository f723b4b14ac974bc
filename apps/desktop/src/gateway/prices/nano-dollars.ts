import { isWithin } from '../../lib/plain-records.ts'

export const NANOS_PER_CENT = 10_000_000

/** So many tokens at so many nano-dollars each. */
export type TokensAtRate = [tokens: number, rate: number]

export function isCount(value: unknown): value is number {
  return isWithin(value, Number.MAX_SAFE_INTEGER, 0)
}

/**
 * Adds up what tokens cost, to the nano-dollar. Returns null if something isn't a count, or the sum is too large for one.
 * `geo` adds the tenth that Anthropic takes for a chosen region.
 */
export function nanos(amounts: TokensAtRate[], geo = false): number | null {
  if (!amounts.flat().every(isCount)) return null
  const sum = amounts.reduce((total, [tokens, rate]) => total + BigInt(tokens) * BigInt(rate), 0n)
  const cost = geo ? (sum * 11n + 9n) / 10n : sum
  return cost <= Number.MAX_SAFE_INTEGER ? Number(cost) : null
}
