/*
 * Checks the arithmetic behind the worst case without rendering anything. Grants come from aGrant
 * with single fields replaced, and the clock is passed in as EVENING or NOW, so results don't
 * depend on when the tests run. The cases cover the bounds on an amount, the order in which states
 * are decided, chains of delegated grants, the day in Perth and the format of money.
 */
import { expect, it } from 'vitest'
import { aGrant, inHours, LIMITS, NOW } from '../test/agent-records.ts'
import { chainSpendPerUseCents, formatAud, perthDayIndex, worstCaseExposure } from './worst-case-exposure.ts'

const HOUR_MS = 3_600_000
/** 20:00 in Perth. */
const EVENING = Date.parse('2026-03-05T12:00:00.000Z')
const inHoursOfEvening = (hours: number) => new Date(EVENING + hours * HOUR_MS).toISOString()

/**
 * Neither the uses nor the time is limited here; a case adds the one bound it is about.
 */
const metered = { spendPerUseCents: 1200, maxUses: undefined, expiresAt: null }

// At 1200 cents a use, a limit of 5000 allows 4 whole uses, so 4800 a day. Thirty hours after
// 20:00 is 02:00 two days later, which touches three days. An expiry at midnight stays within the
// first day, as its last valid millisecond does. A cap of 2500 leaves 2 uses, and one of 1000
// leaves none, even without an end. A count of 7 used out of 3 is ignored, so all 3 still count.
it.each([
  ['uses left', { spendPerUseCents: 500, maxUses: 10, usedCount: 4, expiresAt: null }, 3000],
  ['the daily limit on each day in Perth', { ...metered, expiresAt: inHoursOfEvening(30) }, 3 * 4800],
  ['midnight in Perth, which begins no new day', { ...metered, expiresAt: inHoursOfEvening(4) }, 4800],
  [
    'a daily limit of the grant itself',
    { ...metered, expiresAt: inHoursOfEvening(1), dailySpendLimitCents: 2500 },
    2400,
  ],
  ['a daily limit below the price of a use', { ...metered, dailySpendLimitCents: 1000 }, 0],
  ['a count of uses that can’t be', { spendPerUseCents: 500, maxUses: 3, usedCount: 7, expiresAt: null }, 1500],
])('is bounded by %s', (_bound, fields, cents) => {
  const grant = { ...aGrant(), ...fields }
  expect(worstCaseExposure(grant, [], LIMITS, EVENING)).toMatchObject({
    state: 'bounded',
    cents,
    dailyLimitCents: 5000,
  })
})

it('has no bound when a metered grant never ends', () => {
  expect(worstCaseExposure({ ...aGrant(), ...metered }, [], LIMITS, NOW)).toEqual({
    state: 'unbounded',
    perUseCents: 1200,
    dailyLimitCents: 5000,
  })
})

// The revoked grant has expired too, and revocation wins. An expiry equal to the present moment
// already counts as past.
it.each([
  ['revoked', { status: 'revoked', expiresAt: inHours(-1) }],
  ['expired', { expiresAt: inHours(0), usedCount: 5 }],
  ['used up', { usedCount: 5, maxUses: 5 }],
] as const)('is nothing for a grant that is %s, whatever the limits are', (reason, fields) => {
  expect(worstCaseExposure(aGrant(fields), [], null, NOW)).toEqual({ state: 'inactive', reason })
})

it('waits for the account’s limit only where the grant is metered', () => {
  expect(worstCaseExposure(aGrant({ spendPerUseCents: 300 }), [], null, NOW)).toEqual({ state: 'loading' })
  // A price of 0 is treated like no price, so the account's limit isn't needed.
  expect(worstCaseExposure(aGrant({ spendPerUseCents: 0, dailySpendLimitCents: 2500 }), [], null, NOW)).toEqual({
    state: 'unmetered',
    grantDailyLimitCents: 2500,
  })
})

// The highest price in the chain applies, 300 over 200, and the lowest cap, 2000 under 9000. The
// list is out of order on purpose, since parents are found by id.
it('counts a delegated grant by the limits of those above it', () => {
  const parent = aGrant({ id: 'parent', spendPerUseCents: 300, dailySpendLimitCents: 2000, parentGrantId: 'root' })
  const root = aGrant({ id: 'root', spendPerUseCents: 200, dailySpendLimitCents: 9000 })
  const child = aGrant({ id: 'child', parentGrantId: 'parent' })
  expect(worstCaseExposure(child, [child, root, parent], LIMITS, NOW)).toMatchObject({
    state: 'bounded',
    perUseCents: 300,
    grantDailyLimitCents: 2000,
  })
})

it('ends where a chain of grants begins again or breaks off', () => {
  const first = aGrant({ id: 'first', parentGrantId: 'second' })
  const second = aGrant({ id: 'second', parentGrantId: 'first', spendPerUseCents: 700 })
  expect(chainSpendPerUseCents(first, [first, second])).toBe(700)
  // The parent isn't in the empty list, so the chain is the grant alone, and that has no amount.
  expect(chainSpendPerUseCents(first, [])).toBeUndefined()
})

it('begins a day at midnight in Perth', () => {
  // Perth is eight hours ahead of UTC, so 16:00 UTC is 00:00 there.
  const midnight = Date.parse('2026-03-05T16:00:00.000Z')
  expect(perthDayIndex(midnight) - perthDayIndex(midnight - 1)).toBe(1)
})

it('writes money with its currency first', () => {
  expect(formatAud(1_234_500)).toBe('AUD\u00a012,345.00')
  expect(formatAud(5, 'NZD')).toBe('NZD\u00a00.05')
})
