import { beforeEach, expect, it, vi } from 'vitest'
import { createStopEpochReader } from './stop-epoch-reader.ts'

const SERVER_LIMIT = 600

beforeEach(() => {
  vi.useFakeTimers()
  return () => void vi.useRealTimers()
})

function aReader() {
  const stopEpoch = vi.fn(async () => ({ version: 1 as const, epoch: 7 }))
  const stopEpochWait = vi.fn(async () => ({ version: 1 as const, epoch: 7 }))
  return { stopEpoch, stopEpochWait, reader: createStopEpochReader({ stopEpoch, stopEpochWait }) }
}

it('reads once for calls that come together, and anew for one that comes after', async () => {
  const { reader, stopEpoch } = aReader()
  const together = Promise.all([reader.fresh(), reader.fresh(), reader.fresh()])
  await vi.advanceTimersByTimeAsync(1)
  expect(await together).toEqual([7, 7, 7])
  expect(stopEpoch).toHaveBeenCalledOnce()

  const server = Promise.withResolvers<{ version: 1; epoch: number }>()
  stopEpoch.mockReturnValueOnce(server.promise)
  const early = reader.fresh()
  await vi.advanceTimersByTimeAsync(1)
  const late = reader.fresh()
  await vi.advanceTimersByTimeAsync(1)
  expect(stopEpoch).toHaveBeenCalledTimes(3)
  server.resolve({ version: 1, epoch: 6 })
  expect([await early, await late]).toEqual([6, 7])
})

it('stays below the limit of the server however many calls there are, and delays none by more than a moment', async () => {
  const { reader, stopEpoch, stopEpochWait } = aReader()
  let calls = 0
  let longestMs = 0
  async function callAgainAndAgain() {
    for (;;) {
      const start = performance.now()
      await reader.fresh()
      longestMs = Math.max(longestMs, performance.now() - start)
      calls++
      await new Promise((done) => setTimeout(done, 5))
    }
  }
  async function waitAgainAndAgain() {
    for (;;) await reader.next(7, new AbortController().signal)
  }
  for (let agent = 0; agent < 16; agent++) void callAgainAndAgain()
  void waitAgainAndAgain()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(stopEpoch.mock.calls.length + stopEpochWait.mock.calls.length).toBeLessThan(SERVER_LIMIT / 2)
  expect(calls).toBeGreaterThan(1000)
  expect(longestMs).toBeLessThanOrEqual(500)
})

it('delays no call that comes by itself', async () => {
  const { reader } = aReader()
  for (let call = 0; call < 100; call++) {
    const start = performance.now()
    await Promise.all([reader.fresh(), vi.advanceTimersByTimeAsync(0)])
    await Promise.all([reader.fresh(), vi.advanceTimersByTimeAsync(0)])
    expect(performance.now() - start).toBe(0)
    await vi.advanceTimersByTimeAsync(500)
  }
})

it('still tells the stop epoch when the server has no room for one who waits', async () => {
  const { reader, stopEpochWait } = aReader()
  stopEpochWait.mockRejectedValueOnce(new Error('too_many_waiters'))
  const next = reader.next(7, new AbortController().signal)
  await vi.advanceTimersByTimeAsync(1)
  expect(await next).toBe(7)
})
