/** What the uses of a grant may cost, in whole Australian cents. The owner sets every amount. */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { ValidationError } from '../checks.ts'
import { isWholeNumber } from './shared-forms.ts'

/**
 * One thousand million cents are 10,000,000 dollars. Approval summaries use the same ceiling for
 * maxSpendCents.
 */
export const MAX_CENTS = 1_000_000_000

type GrantSpend = Pick<
  AccessGrant,
  'unmetered' | 'spendPerUseCents' | 'dailySpendLimitCents' | 'signedUse' | 'missionBudgetCents'
>

/**
 * Zero passes; a fraction such as 1.5 or a text such as "100" does not.
 */
export function assertSpendCents(value: unknown): asserts value is number {
  if (!isWholeNumber(value, 0, MAX_CENTS)) {
    throw new ValidationError(`spend must be whole AUD cents between 0 and ${MAX_CENTS}`)
  }
}

/** `existing` is the stored grant, or null for a new one. Only a new one must say what a use costs. */
export function assertGrantSpend(
  record: { readonly [name in keyof GrantSpend]?: unknown },
  existing: object | null,
): void {
  const { unmetered, spendPerUseCents, dailySpendLimitCents, signedUse, missionBudgetCents } = record
  if (unmetered !== undefined && typeof unmetered !== 'boolean') {
    throw new ValidationError('unmetered must be a boolean')
  }
  if (spendPerUseCents !== undefined && !isWholeNumber(spendPerUseCents, 0, MAX_CENTS)) {
    throw new ValidationError('spendPerUseCents is invalid')
  }
  // Zero counts as no price here: a new grant with spendPerUseCents 0 passes only with unmetered
  // true, while a stored one passes without it.
  if (!existing && !spendPerUseCents && !unmetered) {
    throw new ValidationError('spendPerUseCents must be positive for a new grant, or explicitly set unmetered: true')
  }
  if (dailySpendLimitCents !== undefined && !isWholeNumber(dailySpendLimitCents, 0, MAX_CENTS)) {
    throw new ValidationError(`dailySpendLimitCents must be whole AUD cents between 0 and ${MAX_CENTS}`)
  }
  // False is refused, so leaving the field out is the one way to say that uses are unsigned.
  if (signedUse !== undefined && signedUse !== true) throw new ValidationError('signedUse must be true when present')
  if (missionBudgetCents !== undefined) {
    if (!signedUse) throw new ValidationError('missionBudgetCents is only for signed-USE grants')
    // The least budget is 1, not 0 as for the other amounts.
    if (!isWholeNumber(missionBudgetCents, 1, MAX_CENTS)) {
      throw new ValidationError(`missionBudgetCents must be whole AUD cents between 1 and ${MAX_CENTS}`)
    }
  }
  // This holds for stored grants too, since it doesn't look at existing. With a budget of 5000 and
  // a price of 0, the grant fails; with a price of 200, it passes unless unmetered is true.
  if (signedUse && (!missionBudgetCents || !spendPerUseCents || unmetered)) {
    throw new ValidationError('a signed-USE grant needs missionBudgetCents and a positive spendPerUseCents')
  }
}
