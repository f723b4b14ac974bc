/*
 * Checks that the mark of a refused stop is used up once, by the person who made it, and within
 * ten minutes. The mark is one line of text, the time and then the user id, in a map that replaces
 * local storage.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { hasPendingStopAll, markPendingStopAll, takePendingStopAll } from './pending-stop-all.ts'

const NOW = 1_700_000_000_000
const MINUTE = 60_000
const stored = new Map<string, string>()

beforeEach(() => {
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  })
})
afterEach(() => vi.unstubAllGlobals())

it('is taken once', () => {
  markPendingStopAll('ada', NOW)
  // Asking leaves the mark in place; only the take that follows removes it.
  expect(hasPendingStopAll('ada', NOW)).toBe(true)
  expect(takePendingStopAll('ada', NOW + 9 * MINUTE)).toBe(true)
  expect(takePendingStopAll('ada', NOW + 9 * MINUTE)).toBe(false)
})

// No owner can be read from these marks: exactly 600,000 ms is already too old, and `soon` is no
// number. A take then clears the mark, whoever calls it.
it.each([
  ['ten minutes old', `${NOW - 10 * MINUTE} ada`],
  ['from the future', `${NOW + 1} ada`],
  ['no time', 'soon ada'],
  ['empty', ''],
])('is forgotten when the mark is %s', (_about, mark) => {
  stored.set('orvane-tavra:pending-stop-all', mark)
  expect(takePendingStopAll('ada', NOW)).toBe(false)
  expect(stored.size).toBe(0)
})

it('waits for whoever asked for it, also when somebody else signs in meanwhile', () => {
  markPendingStopAll('ada', NOW)
  expect(takePendingStopAll('ben', NOW)).toBe(false)
  expect(takePendingStopAll('ada', NOW)).toBe(true)
})

it('is never there in a browser that refuses storage', () => {
  vi.stubGlobal('localStorage', undefined)
  markPendingStopAll('ada', NOW)
  expect(takePendingStopAll('ada', NOW)).toBe(false)
})
