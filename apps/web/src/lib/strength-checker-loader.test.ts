/*
 * Checks the retries of the estimator's loader with fake timers and a fake load. The module
 * remembers a final failure for the loaders made after it, so the tests share that flag: the first
 * needs it unset and leaves it set, and the success in the second clears it again.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { strengthCheckerLoader } from './strength-checker-loader.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

const offline = () => Promise.reject(new TypeError('Failed to fetch'))

it('tries four times, each time after a longer pause, before it gives up', async () => {
  const load = vi.fn(offline)
  const loader = strengthCheckerLoader(load)
  const start = Date.now()
  const attempts: number[] = []
  load.mockImplementation(() => {
    attempts.push(Date.now() - start)
    return offline()
  })

  loader.start()
  // The pauses of 2, 5 and 15 seconds put the last try at 22,000 ms. One millisecond earlier the
  // loader must not have given up.
  await vi.advanceTimersByTimeAsync(21_999)
  expect(loader.get()).toEqual({ ready: false, failed: false })

  await vi.advanceTimersByTimeAsync(60_000)
  expect(attempts).toEqual([0, 2_000, 7_000, 22_000])
  expect(loader.get()).toEqual({ ready: false, failed: true })
})

it('is ready as soon as a later try succeeds, and tries no more', async () => {
  const load = vi
    .fn(offline)
    .mockImplementationOnce(offline)
    .mockResolvedValue(undefined as never)
  const loader = strengthCheckerLoader(load)
  const redraw = vi.fn()
  loader.subscribe(redraw)

  loader.start()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(loader.get()).toEqual({ ready: true, failed: false })
  expect(load).toHaveBeenCalledTimes(2)
  // The failed first try only sets a timer and leaves the store alone, so subscribers hear of the
  // success and nothing else.
  expect(redraw).toHaveBeenCalledTimes(1)
})

it('stops when the screen goes away: no further try, and a late answer changes nothing', async () => {
  const load = vi.fn(offline)
  const stop = strengthCheckerLoader(load).start()
  await vi.advanceTimersByTimeAsync(1_000)
  stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(load).toHaveBeenCalledTimes(1)

  let arrive = () => {}
  const late = strengthCheckerLoader(() => new Promise((resolve) => (arrive = resolve)))
  // Starts and stops at once. The load is called before `start` returns, so `arrive` is already
  // the real resolver on the next line.
  late.start()()
  arrive()
  await vi.advanceTimersByTimeAsync(0)
  expect(late.get().ready).toBe(false)
})
