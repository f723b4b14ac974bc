/*
 * Checks the wording of ages around unit boundaries, and of times that are ahead or unreadable.
 */
import { expect, it } from 'vitest'
import { lastActive, signedInDate } from './device-times.ts'

/**
 * Passed in as the present, so the results don't depend on the real clock.
 */
const now = Date.parse('2026-03-01T12:00:00Z')
const MINUTE = 60
const DAY = 24 * 60 * MINUTE

// Ages round down: 45 days are one and a half 30-day months, and say "1 month ago".
it.each([
  ['just now', 59],
  ['1 minute ago', 61],
  ['59 minutes ago', 59 * MINUTE + 59],
  ['2 hours ago', 120 * MINUTE],
  ['29 days ago', 29 * DAY],
  ['1 month ago', 45 * DAY],
  ['1 year ago', 400 * DAY],
  ['just now', -5 * MINUTE],
])('%s, %d seconds after the last use', (text, seconds) => {
  expect(lastActive(new Date(now - seconds * 1000).toISOString(), now)).toBe(text)
})

it('says something about a time that can’t be read', () => {
  expect([lastActive('soon', now), signedInDate('soon')]).toEqual(['just now', 'Unknown'])
})
