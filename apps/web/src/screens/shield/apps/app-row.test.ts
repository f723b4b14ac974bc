/*
 * Checks what appRowView says about a ticket in the list of apps, and the line that sparkPath
 * draws. Each case lays a few changes over the ticket from aTicket and measures time from NOW.
 */
import { expect, it } from 'vitest'
import { aTicket, at, DAY, MINUTE, NOW } from '../test/shield-records.ts'
import { appRowView, sparkPath } from './app-row.ts'

/**
 * Counts requests instead of money. 160 of 200 is 80 percent, the lowest value that gives 'warn',
 * and 200 of 200 is 100, which gives 'danger'.
 */
const calls = (spentToday: number) => ({ dailyCap: { kind: 'requests', amount: 200 } as const, spentToday })
/**
 * With a locked vault as well, the tag and level follow the warning, while the end text follows
 * the lock.
 */
const warnings = [{ kind: 'env', name: 'OPENAI_API_KEY' } as const]

// After the changes and the lock come the expected tag, end text, meter text, percentage and
// level. $1.20 of $5.00 is 24 percent. An expired ticket keeps what it spent; a revoked one shows
// zero.
it.each([
  ['an app at work', {}, false, 'ACTIVE', 'Ends in 6 days', '$1.20 of $5.00 daily cap', 24, 'ok'],
  ['one near its cap', calls(160), false, 'ACTIVE', 'Ends in 6 days', '160 calls of 200 calls daily cap', 80, 'warn'],
  [
    'one at its cap',
    calls(200),
    false,
    'DAILY LIMIT REACHED',
    'Resets at midnight UTC',
    '200 calls of 200 calls, limit reached',
    100,
    'danger',
  ],
  ['a locked vault', {}, true, 'ON HOLD', 'To renew after you unlock', '$1.20 of $5.00 daily cap', 24, 'dim'],
  [
    'a locked vault, and an app that can skip Shield',
    { warnings },
    true,
    'CAN SKIP SHIELD',
    'To renew after you unlock',
    '$1.20 of $5.00 daily cap',
    24,
    'ok',
  ],
  [
    'access that never ends',
    { expiresAt: null },
    false,
    'ACTIVE',
    'Until you revoke it',
    '$1.20 of $5.00 daily cap',
    24,
    'ok',
  ],
  [
    'access that has ended',
    { expiresAt: at(-120 * MINUTE) },
    false,
    'EXPIRED',
    'Ended 2 hours ago',
    '$1.20 access ended',
    24,
    'ok',
  ],
  [
    'access that was revoked',
    { revokedAt: at(-3 * DAY) },
    true,
    'REVOKED',
    'Revoked 3 days ago',
    '$0.00 revoked, no more spend',
    0,
    'dim',
  ],
])('tells how it stands with %s', (_what, changes, locked, tag, ends, spend, pct, level) => {
  const row = appRowView(aTicket(changes), { locked, now: NOW })
  expect(row).toMatchObject({ tag, ends, meter: { pct, level } })
  expect(`${row.meter.spent} ${row.meter.of}`).toBe(spend)
})

it('names the providers in their order, and says when there is none', () => {
  const providersOf = (rules: Parameters<typeof aTicket>[0]) =>
    appRowView(aTicket(rules), { locked: false, now: NOW }).providers
  // Any rule but 'never' counts, so 'ask' is named too. The order is that of SHIELD_PROVIDERS, not
  // of this object.
  expect(providersOf({ rules: { anthropic: 'ask', openai: 'never', openrouter: 'allowed' } })).toBe(
    'OpenRouter, Anthropic',
  )
  expect(providersOf({ rules: {} })).toBe('No providers allowed')
})

it('draws what was used as a line that never falls', () => {
  expect(sparkPath([5])).toBeNull()
  // The -4 counts as 0, so the totals are 1, 1 and 4. Scaled by 4, y is 26 - 22 / 4 = 20.5 twice
  // and then 26 - 22 = 4.
  expect(sparkPath([1, -4, 3])).toEqual({
    line: 'M0.0 20.5 L120.0 20.5 L240.0 4.0',
    area: 'M0.0 20.5 L120.0 20.5 L240.0 4.0 L240 28 L0 28 Z',
  })
})
