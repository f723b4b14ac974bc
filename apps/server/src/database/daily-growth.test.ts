/*
 * Checks a limit on how much an account's agents may add, with a clock that the tests move by
 * hand. One agent floods until it is stopped, and the tests look at what is left for other agents,
 * for the whole account and for the same agent later.
 */
import { beforeEach, expect, it } from 'vitest'
import { aClock } from '../../test/clock.ts'
import { createDailyGrowth } from './daily-growth.ts'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
const MB = 1_000_000
/** A use with its result. */
const USE = 8400

let clock: ReturnType<typeof aClock>
let growth: ReturnType<typeof createDailyGrowth>
beforeEach(() => {
  clock = aClock()
  growth = createDailyGrowth(200 * MB, clock.now)
})

/** Adds as much as it may, and returns how much that was. */
function flood(who: string, size = MB) {
  let added = 0
  // The clock stands still here, so only the limit ends the loop. The check comes before each
  // addition, so the last one may overshoot by up to `size`.
  for (; !growth.isTooFast('ada', who); added += size) growth.add('ada', who, size)
  return added
}

it('never stops an agent that uses a login every minute for years, also not beside one that adds without end', () => {
  for (let minute = 0; minute < 3 * 365 * 24 * 60; minute++) {
    clock.advance(MINUTE_MS)
    flood('flooder')
    if (growth.isTooFast('ada', 'honest')) expect.fail(`stopped after ${minute} minutes`)
    // At 8400 a minute, the honest agent adds about 12.1 MB a day, far below 200 MB.
    growth.add('ada', 'honest', USE)
  }
})

it('lets an account add so much in a day, however many agents it has and how long it goes on', () => {
  let added = 0
  for (let hour = 0; hour < 100 * 24; hour++) {
    clock.advance(DAY_MS / 24)
    for (let agent = 0; agent < 50; agent++) added += flood(`agent ${agent}`)
  }
  // The average over 100 days must stay below 420 MB a day, though 50 agents flood every hour.
  expect(added / 100).toBeLessThan(2.1 * 200 * MB)
  expect(growth.isTooFast('bob', 'agent 1')).toBe(false)
})

it('lets whoever was stopped go on within minutes', () => {
  flood('flooder')
  clock.advance(5 * MINUTE_MS)
  expect(flood('flooder', USE)).toBeGreaterThan(50 * USE)
})
