/*
 * Pins how spans of time, names, money and calls are written, and where one day ends and the next
 * begins.
 */
import { expect, it } from 'vitest'
import { amountInCap, capText, durationText, formatUsd, joinNames, sameDay } from './amounts.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

// 90 minutes are 1.5 hours and round up to 2, anything under a minute is still written as 1, and
// the minus sign of a past time is dropped.
it.each([
  [30_000, '1 minute'],
  [4.4 * MINUTE, '4 minutes'],
  [HOUR, '1 hour'],
  [90 * MINUTE, '2 hours'],
  [-3 * 24 * HOUR, '3 days'],
])('writes %d ms as %s', (ms, text) => {
  expect(durationText(ms)).toBe(text)
})

it.each([
  [[], ''],
  [['Codex'], 'Codex'],
  [['Codex', 'OpenCode'], 'Codex and OpenCode'],
  [['Codex', 'OpenCode', 'Orvane Code'], 'Codex, OpenCode and Orvane Code'],
])('joins the names %j', (names, text) => {
  expect(joinNames(names)).toBe(text)
})

it('writes what may be used and what was used in the unit of the cap', () => {
  const dollars = { kind: 'usd', amount: 5 } as const
  const calls = { kind: 'requests', amount: 1 } as const
  expect([capText(dollars), capText(calls), capText(null)]).toEqual(['$5.00', '1 call', 'No cap'])
  expect([amountInCap(1.2, dollars), amountInCap(12, calls)]).toEqual(['$1.20', '12 calls'])
  expect(formatUsd(Number.NaN)).toBe('$0.00')
})

it('compares days where the owner is', () => {
  // Local midnight, so the result doesn't hang on the machine's time zone. One millisecond earlier
  // is already the day before.
  const midnight = new Date(2026, 2, 2).getTime()
  expect(sameDay(midnight, midnight + 23 * HOUR)).toBe(true)
  expect(sameDay(new Date(midnight - 1).toISOString(), midnight)).toBe(false)
})
