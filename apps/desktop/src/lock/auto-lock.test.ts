/*
 * Checks when createAutoLock calls `lock`: by polling the idle time and the screen state, or on an
 * event of the power monitor. Fake timers move the clock, and an event emitter with a changeable
 * idle state plays the computer. Which timer and listeners are live depends on the calls of start
 * and stop before.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createAutoLock, validIdleSeconds } from './auto-lock.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function anAutoLock() {
  const idle = { seconds: 0, isLocked: false }
  const powerMonitor = Object.assign(new EventEmitter(), {
    getSystemIdleTime: () => idle.seconds,
    getSystemIdleState: () => (idle.isLocked ? 'locked' : 'active') as 'locked' | 'active',
  })
  const lock = vi.fn()
  return { autoLock: createAutoLock({ powerMonitor, lock }), powerMonitor, lock, idle }
}

it('locks once nobody has used the computer for the chosen time', () => {
  const { autoLock, lock, idle } = anAutoLock()
  autoLock.start(60)
  idle.seconds = 59
  // One round of the poll, which comes every 5000 ms and locks from 60 seconds on, not at 59.
  vi.advanceTimersByTime(5000)
  expect(lock).not.toHaveBeenCalled()
  idle.seconds = 60
  vi.advanceTimersByTime(5000)
  expect(lock).toHaveBeenCalledOnce()
})

it('locks when the screen is locked, also where no event tells of it', () => {
  const { autoLock, lock, idle } = anAutoLock()
  autoLock.start(28_800)
  idle.isLocked = true
  vi.advanceTimersByTime(5000)
  expect(lock).toHaveBeenCalledOnce()
})

it.each(['lock-screen', 'suspend'])('locks at once on %s, also after another time was chosen', (event) => {
  const { autoLock, powerMonitor, lock } = anAutoLock()
  autoLock.start(28_800)
  // If the first start kept its listener, the event would lock twice.
  autoLock.start(900)
  powerMonitor.emit(event)
  expect(lock).toHaveBeenCalledOnce()
})

it('goes by the new time alone, and by none once it is stopped', () => {
  const { autoLock, powerMonitor, lock, idle } = anAutoLock()
  autoLock.start(60)
  autoLock.start(900)
  // Past the 60 seconds of the first start, but below the 900 that now hold.
  idle.seconds = 100
  vi.advanceTimersByTime(5000)
  autoLock.stop()
  idle.seconds = 1000
  vi.advanceTimersByTime(5000)
  powerMonitor.emit('suspend')
  expect(lock).not.toHaveBeenCalled()
})

// A new time is checked before the running lock is stopped, so a refused one leaves the old
// listeners in place.
it.each([0, 1.5, Number.NaN, '60'])('refuses an idle time of %s, and keeps the one before', (seconds) => {
  const { autoLock, powerMonitor, lock } = anAutoLock()
  autoLock.start(60)
  expect(() => autoLock.start(seconds as number)).toThrow('Invalid idle timeout')
  powerMonitor.emit('suspend')
  expect(lock).toHaveBeenCalledOnce()
})

it('lets people choose only from the list', () => {
  // 120 is a whole number that start would take, but it isn't among the choices.
  expect([60, 28_800, 120, '60', null].map(validIdleSeconds)).toEqual([true, true, false, false, false])
})
