/*
 * Runs the live code on a fake clock, to check its countdown, its renewal while subscribed, and
 * that no timer outlives the subscription.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { liveOneTimeCode } from './one-time-code.ts'

/** The secret and the times of RFC 6238, appendix B; six digits of its eight. */
const SECRET = 'GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ'

// At 58.4 seconds, 28 whole seconds of the 30-second period are gone, which leaves 2.
beforeEach(() => {
  vi.useFakeTimers({ now: 58_400 })
})
afterEach(() => {
  vi.useRealTimers()
})

it('gives the code of the moment, and the next one when its time has come', () => {
  const code = liveOneTimeCode(SECRET, 'GitHub')
  expect(code.get()).toEqual({ token: '287082', period: 30, left: 2 })

  const listener = vi.fn()
  const stop = code.subscribe(listener)
  // Two ticks reach 60.4 seconds, where a new period begins with 30 left.
  vi.advanceTimersByTime(2000)
  expect(listener).toHaveBeenCalledTimes(2)
  expect(code.get()).toMatchObject({ period: 30, left: 30 })
  expect(code.get()).not.toMatchObject({ token: '287082' })

  stop()
  expect(vi.getTimerCount()).toBe(0)
})

it.each([
  ['no secret', '', null],
  ['a text that is no secret', 'not base32!', { invalid: true }],
])('with %s there is no code', (_case, secret, state) => {
  const code = liveOneTimeCode(secret, 'GitHub')
  // Subscribes and stops at once: an unreadable secret does start a timer, which must be cleared.
  code.subscribe(() => {})()
  expect(code.get()).toEqual(state)
  expect(vi.getTimerCount()).toBe(0)
})
