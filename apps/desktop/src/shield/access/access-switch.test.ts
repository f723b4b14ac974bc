/*
 * Checks with fake timers how long the switch keeps apps out and when it lets them in again. A
 * test turns access off at a chosen local time through offAt, then moves the time and looks at the
 * switch, the calls to setPaused or the timers that are left.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createAccessSwitch } from './access-switch.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const AN_HOUR_MS = 60 * 60 * 1000

/** Times without a zone are local ones, as the owner's morning is. */
function offAt(time: string, keepOff?: unknown) {
  vi.setSystemTime(new Date(time))
  const setPaused = vi.fn((isPaused: boolean) => isPaused)
  // The fake timers replace Date.now too, so the switch's clock and its timers run together unless
  // a test parts them.
  const access = createAccessSwitch({ clock: Date.now, setPaused })
  access.turnOff(keepOff)
  return { access, setPaused }
}

it.each([
  ['an hour', 'hour', '2027-03-01T22:30:00', '2027-03-01T23:30:00'],
  ['the morning, shortly before it', 'morning', '2027-03-01T07:59:00', '2027-03-01T08:00:00'],
  ['the next morning, when it has just begun', 'morning', '2027-03-01T08:00:00', '2027-03-02T08:00:00'],
  ['the morning of another month', 'morning', '2027-02-28T23:00:00', '2027-03-01T08:00:00'],
])('keeps AI apps out until %s', (_what, keepOff, from, until) => {
  const { access, setPaused } = offAt(from, keepOff)
  expect(access.off).toEqual({ keepOff, since: new Date(from).getTime() })
  // Stops one millisecond before the end, so that the single one after it proves the exact moment.
  vi.advanceTimersByTime(new Date(until).getTime() - Date.now() - 1)
  expect(setPaused.mock.calls).toEqual([[true]])
  vi.advanceTimersByTime(1)
  expect(setPaused.mock.calls).toEqual([[true], [false]])
  // No timer may be left: the minute check has to go with the long one.
  expect([access.off, vi.getTimerCount()]).toEqual([null, 0])
})

it.each(['manual', 'week', undefined])('keeps them out for good when asked for "%s"', (keepOff) => {
  const { access } = offAt('2027-03-01T12:00:00', keepOff)
  expect([access.off?.keepOff, vi.getTimerCount()]).toEqual(['manual', 0])
})

it('lets them in soon after the computer has slept through the end', () => {
  const { access } = offAt('2027-03-01T23:00:00', 'morning')
  // This moves the clock without running timers, as sleep does. The nine-hour timer is still far
  // off, so the minute check must notice.
  vi.setSystemTime(new Date('2027-03-02T08:30:00'))
  vi.advanceTimersByTime(60_000)
  expect(access.off).toBe(null)
})

it('keeps them out when another choice has replaced the one that ends', () => {
  const { access, setPaused } = offAt('2027-03-01T12:00:00', 'hour')
  access.turnOff('manual')
  vi.advanceTimersByTime(2 * AN_HOUR_MS)
  expect(access.off?.keepOff).toBe('manual')
  expect(setPaused).not.toHaveBeenCalledWith(false)
})
