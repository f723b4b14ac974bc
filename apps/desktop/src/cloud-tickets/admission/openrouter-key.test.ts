/*
 * Checks which keys a ticket with a given total may use, by changing one field at a time in a key
 * that would pass.
 */
import { expect, it } from 'vitest'
import { judgeKeyInfo } from './openrouter-key.ts'

const KEY = { limit: 20, usage: 1.5, limit_reset: null, include_byok_in_limit: true }

it.each<[string, object, string]>([
  ['has no limit', { limit: null }, 'openrouter_key_limit_missing'],
  ['has a limit of nothing', { limit: 0 }, 'openrouter_key_limit_missing'],
  ['may spend a cent more', { limit: 20.01 }, 'openrouter_key_limit_too_high'],
  ['may spend a part of a cent more', { limit: 20.0000001 }, 'openrouter_key_limit_too_high'],
  ['has spent nobody knows what', { usage: '1.5' }, 'openrouter_key_unreadable'],
  ['refills', { limit_reset: 'monthly' }, 'openrouter_key_resets'],
  ['may refill', { limit_reset: undefined }, 'openrouter_key_resets'],
  ['leaves out what is paid with other keys', { include_byok_in_limit: false }, 'openrouter_key_byok_unlimited'],
])('refuses a key that %s', (_what, changes, code) => {
  expect(() => judgeKeyInfo({ data: { ...KEY, ...changes } }, 2000)).toThrow(code)
})

it('takes a key whose limit is that of its ticket', () => {
  expect(judgeKeyInfo({ data: KEY }, 2000)).toBe(1.5)
  // A hundred times this is a little less than a whole number.
  expect(judgeKeyInfo({ data: { ...KEY, limit: 1.15 } }, 115)).toBe(1.5)
  // A list isn't taken for an object, even with a good key in it.
  for (const info of [null, [], {}, { data: [KEY] }]) {
    expect(() => judgeKeyInfo(info, 2000)).toThrow('openrouter_key_unreadable')
  }
})
