/*
 * Checks that failed tries add up in session storage until the fifth closes the form, and that a
 * record which can't be used reads as no lockout. A fixed time stands in for the clock, and a map
 * that is emptied before each test stands in for sessionStorage.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { afterFailedTry, NO_LOCKOUT, readUnlockLockout, saveUnlockLockout, secondsLeft } from './unlock-lockout.ts'

const NOW = Date.parse('2026-03-01T12:00:00Z')
const stored = new Map<string, string>()

beforeEach(() => {
  stored.clear()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
})

it('closes the form for thirty seconds after the fifth failed try, whatever was reloaded between them', () => {
  for (let attempt = 1; attempt <= 5; attempt++) {
    expect(secondsLeft(readUnlockLockout(NOW), NOW)).toBe(0)
    saveUnlockLockout(afterFailedTry(readUnlockLockout(NOW), NOW))
  }
  const lockout = readUnlockLockout(NOW)
  // Seconds are rounded up: after 29,999 ms a single millisecond is left and still counts as 1, so
  // 0 means that the lockout has really ended.
  expect([0, 1, 29_000, 29_999, 30_000, 90_000].map((ms) => secondsLeft(lockout, NOW + ms))).toEqual([
    30, 30, 1, 1, 0, 0,
  ])
  // The lockout itself was stored with 0 attempts, so the next failure counts as the first of a
  // new row.
  expect(afterFailedTry(lockout, NOW + 30_000)).toEqual({ attempts: 1, until: 0 })
})

it.each([
  ['no text of ours', 'half a rec'],
  ['no object', 'null'],
  ['a count that would have closed the form', '{"attempts":5,"until":0}'],
  ['half a try', '{"attempts":1.5,"until":0}'],
  ['no end', '{"attempts":1}'],
  ['an end later than any lockout has', JSON.stringify({ attempts: 0, until: NOW + 30_001 })],
])('starts afresh when the stored record is %s', (_case, text) => {
  stored.set('orvane-tavra.unlockLockout', text)
  expect(readUnlockLockout(NOW)).toEqual(NO_LOCKOUT)
})
