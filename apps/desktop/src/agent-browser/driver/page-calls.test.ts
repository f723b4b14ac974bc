/*
 * Checks that a script can't act in a page once its caller has heard of a timeout, and that an
 * engine which fails or answers nothing makes the call throw. The fake timers move both the
 * timeout and Date.now(), on which the guard around each script rests.
 */
import { runInThisContext } from 'node:vm'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DesktopWindow } from '../../runtime/desktop-runtime.ts'
import { createPageCalls } from './page-calls.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A page whose engine does with a script whatever the test says. */
function callsInto(run: (code: string) => Promise<unknown>) {
  const webContents = {
    on() {},
    executeJavaScriptInIsolatedWorld: (_world: number, [{ code }]: [{ code: string }]) => run(code),
  }
  return createPageCalls({ webContents } as unknown as DesktopWindow, {
    setTimeoutFn: setTimeout,
    clearTimeoutFn: clearTimeout,
  })
}

it('does nothing after its caller has given up', async () => {
  let waiting = ''
  const calls = callsInto((code) => {
    waiting = code
    return new Promise(() => {})
  })
  const called = expect(calls.call("'paid'")).rejects.toThrow('the page does not answer')
  const run = () => runInThisContext(waiting)
  expect(run()).toBe('paid')
  await vi.advanceTimersByTimeAsync(10_000)
  await called
  // The clock now stands exactly at the deadline, and the guard asks for less than that. So the
  // body is skipped, and the script's value is undefined.
  expect(run()).toBe(undefined)
})

it.each([
  ['answers nothing', async () => undefined],
  ['fails', () => Promise.reject(new Error('gone'))],
])('fails when the engine %s', async (_what, run) => {
  await expect(callsInto(run).call('1')).rejects.toThrow()
})
