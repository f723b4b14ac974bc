/*
 * Checks that a list of grants that never arrives ends in an empty text within five seconds of
 * fake time, called exactly once.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { passportRefusal } from './passport-refusal.ts'

afterEach(() => {
  vi.useRealTimers()
})

it('keeps the owner waiting for a moment only, since access was given already', async () => {
  vi.useFakeTimers()
  const onEnd = vi.fn()
  void passportRefusal({ listAgentGrantsWithBindings: () => new Promise(() => {}) }, 'grant-1').then(onEnd)
  await vi.advanceTimersByTimeAsync(5000)
  expect(onEnd).toHaveBeenCalledExactlyOnceWith('')
})
