/*
 * Checks the texts of a session's row at their edges, with times set relative to a fixed `NOW`.
 */
import { expect, it } from 'vitest'
import { aBrowserSession, at, MINUTE, NOW } from '../test/shield-records.ts'
import { sessionRow, timeLeftText } from './browser-rows.ts'

// 59.5 minutes round to 60 and so read as a full hour; 20 seconds round to 0 and are raised to 1.
it.each([
  [61 * MINUTE, '1 h 1 min left'],
  [59.5 * MINUTE, '1 h 0 min left'],
  [20_000, '1 min left'],
  [0, 'ending'],
])('with %d ms to go, says "%s"', (leftMs, text) => {
  expect(timeLeftText(at(leftMs), NOW)).toBe(text)
})

it('names a session by its first site until a page is open', () => {
  const row = sessionRow(aBrowserSession({ site: 'unknown', allowedHosts: ['a.example', 'b.example'] }), NOW)
  expect(row).toMatchObject({ site: 'a.example', hosts: 'a.example, b.example' })
})
