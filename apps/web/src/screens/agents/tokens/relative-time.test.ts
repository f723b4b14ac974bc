/*
 * Checks the wording of relative times against a fixed clock, above all where rounding or the unit
 * changes.
 */
import { expect, it } from 'vitest'
import { relativeTime } from './relative-time.ts'

const NOW = Date.parse('2026-03-05T04:00:00.000Z')
const MIN = 60_000

// Half a minute rounds up to 1, and 90 minutes to 2 hours. Days begin at 1440 minutes, so 1439
// still gives 24 hours.
it.each([
  ['now', 0, 'in under a minute'],
  ['29 seconds ago', -29_000, 'under a minute ago'],
  ['half a minute ahead', 30_000, 'in 1 min'],
  ['59 minutes ahead', 59 * MIN, 'in 59 min'],
  ['an hour ago', -60 * MIN, '1 hour ago'],
  ['an hour and a half ahead', 90 * MIN, 'in 2 hours'],
  ['a minute short of a day', 1439 * MIN, 'in 24 hours'],
  ['a day ago', -1440 * MIN, '1 day ago'],
  ['29 days ahead', 29 * 1440 * MIN, 'in 29 days'],
])('says how far away %s is', (_what, ms, words) => {
  expect(relativeTime(new Date(NOW + ms).toISOString(), NOW)).toBe(words)
})

it('says nothing about a time that it can’t read', () => {
  expect(relativeTime('soon', NOW)).toBe('')
  expect(relativeTime(null, NOW)).toBe('')
})
