/*
 * Checks that asking the window's page to lock ends either with the page's matching answer or with
 * the end of its process. The tests build a page lock over fake contents, whose mocks record what
 * was sent and whether the process was ended. Deadlines pass by advancing a faked clock, except in
 * the one test that has to block this process for real.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPageLock } from './page-lock.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const TOKEN = 'a'.repeat(64)

function aPage() {
  const contents = { send: vi.fn(), forcefullyCrashRenderer: vi.fn() }
  const pageLock = createPageLock({ contents: () => contents, launchToken: TOKEN })
  return {
    pageLock,
    requests: contents.send.mock.calls,
    /** What the page says when it has done what the last request asks for. */
    answer: () => ({ token: TOKEN, requestId: contents.send.mock.lastCall?.[1] }),
    isEnded: () => contents.forcefullyCrashRenderer.mock.calls.length > 0,
  }
}

function aLoadedPage() {
  const page = aPage()
  page.pageLock.markReady()
  return page
}

it('asks the page once, until it has answered', () => {
  const { pageLock, requests, answer, isEnded } = aLoadedPage()
  for (let lock = 0; lock < 3; lock++) pageLock.request()
  // The first request closes the gate, so the other two send nothing. The id is 12 random bytes in
  // hex, hence 24 characters.
  expect(requests).toEqual([['tavra-desktop-lock', expect.stringMatching(/^[0-9a-f]{24}$/)]])

  pageLock.answered(answer())
  vi.advanceTimersByTime(1500)
  expect(isEnded()).toBe(false)
  pageLock.request()
  expect(requests).toHaveLength(2)
})

it('hears the answer of a page first when the app itself was busy for too long', async () => {
  vi.useRealTimers()
  const { pageLock, answer, isEnded } = aLoadedPage()
  pageLock.request()
  // The answer waits behind everything else that this process has to do.
  const answered = pause(1510).then(() => pageLock.answered(answer()))
  // Blocks the event loop for 1600 ms, so the timers for 1400 and 1510 ms are both overdue
  // afterwards. The first only starts the last 100 ms, and the answer arrives within them. A
  // single timer of 1500 ms would end the page before the answer was heard.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1600)
  await answered
  expect(isEnded()).toBe(false)
})

it.each([
  ['nothing', () => undefined],
  ['null', () => null],
  ['another token', (right: object) => ({ ...right, token: 'b'.repeat(64) })],
  ['another request', (right: object) => ({ ...right, requestId: '0'.repeat(24) })],
])('ends a page that answers with %s', (_what, wrong) => {
  const { pageLock, answer, isEnded } = aLoadedPage()
  pageLock.request()
  pageLock.answered(wrong(answer()))
  // A wrong answer leaves the timers alone: 1400 ms, then 100 ms more, which makes exactly 1500.
  vi.advanceTimersByTime(1499)
  expect(isEnded()).toBe(false)
  vi.advanceTimersByTime(1)
  expect(isEnded()).toBe(true)
})

it('lets a page load that is asked all the time, and locks it from then on', () => {
  const { pageLock, isEnded } = aPage()
  // Five requests in 25 seconds, of which the gate lets the first through. Its 30 seconds are
  // neither extended nor started again by the others.
  for (let second = 0; second < 25; second += 5) {
    pageLock.request()
    vi.advanceTimersByTime(5000)
  }
  pageLock.markReady()
  vi.advanceTimersByTime(60_000)
  expect(isEnded()).toBe(false)

  pageLock.request()
  vi.advanceTimersByTime(1500)
  expect(isEnded()).toBe(true)
})

it('ends a page that never finishes loading', () => {
  const { pageLock, isEnded } = aPage()
  pageLock.request()
  vi.advanceTimersByTime(30_000)
  expect(isEnded()).toBe(true)
})

it('does nothing to the page that comes after the one it has asked', () => {
  const { pageLock, isEnded } = aLoadedPage()
  pageLock.request()
  // Forgets the request together with its timer, which would otherwise end the new page.
  pageLock.markNotReady()
  pageLock.markReady()
  vi.advanceTimersByTime(60_000)
  expect(isEnded()).toBe(false)
})
