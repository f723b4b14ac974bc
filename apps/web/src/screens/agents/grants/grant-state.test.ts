/*
 * Checks which state wins when several could apply: revoked comes before expired, and expired
 * before used up. Times are set relative to the fixed NOW, and each grant allows five uses, so a
 * usedCount of 5 is the first that leaves none.
 */
import { expect, it } from 'vitest'
import { aGrant, inHours, NOW } from '../test/agent-records.ts'
import { grantState } from './grant-state.ts'

it.each([
  ['a grant with uses left', { usedCount: 4 }, 'active'],
  ['a grant without an end', { expiresAt: null }, 'active'],
  ['a grant that ends at this very moment', { expiresAt: inHours(0) }, 'expired'],
  ['a grant without uses left', { usedCount: 5 }, 'used up'],
  ['an expired grant without uses left', { expiresAt: inHours(-1), usedCount: 5 }, 'expired'],
  ['a revoked grant that would have expired', { status: 'revoked', expiresAt: inHours(-1) }, 'revoked'],
] as const)('%s', (_what, fields, state) => {
  expect(grantState(aGrant({ maxUses: 5, ...fields }), NOW)).toBe(state)
})
