/*
 * Checks the ways a request to the owner can end: by an answer that fits its kind, by expiry, or
 * by being taken back, which leaves its promise unsettled. Fake timers drive both the clock and
 * the timeout, so ten minutes pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type ApprovalRequest, createOwnerQueue, type HandOverRequest } from './owner-queue.ts'

const approval: ApprovalRequest = {
  kind: 'approve_action',
  sessionId: 's',
  site: 'shop.example',
  actionClass: 'pay_buy',
  detail: { what: 'Pay' },
}
const handOver: HandOverRequest = { kind: 'needs_owner', sessionId: 's', site: 'shop.example', reason: 'captcha' }

// The queue picks up Date.now when it is created, so each test creates its own after this has run.
beforeEach(() => void vi.useFakeTimers({ now: 1_000 }))
afterEach(() => void vi.useRealTimers())

it.each([
  ['an approval', approval, 'done', 'approved'],
  ['something in the window', handOver, 'approved', 'done'],
])('takes for %s only the answers that it has', async (_what, request, wrong, right) => {
  const queue = createOwnerQueue()
  const { id, result } = queue.ask(request)
  // An unknown id, an answer of the other kind, and "expired", which only the timer may give, are
  // refused and leave the request open.
  expect([queue.answer('other', right), queue.answer(id, wrong), queue.answer(id, 'expired')]).toEqual(
    Array(3).fill(false),
  )
  expect(queue.list()).toMatchObject([{ id, createdAt: 1_000, expiresAt: 601_000 }])
  expect(queue.answer(id, right)).toBe(true)
  expect(await result).toBe(right)
  expect([queue.answer(id, 'declined'), queue.list()]).toEqual([false, []])
})

it('lets a request expire after ten minutes', async () => {
  // A listener that throws must stop neither the asking nor the expiry. It is called once for each
  // of them, and not for the late answer.
  const onChange = vi.fn(() => {
    throw new Error('no window')
  })
  const queue = createOwnerQueue({ onChange })
  const { id, result } = queue.ask(approval)
  vi.advanceTimersByTime(599_999)
  expect(queue.list()).toHaveLength(1)
  vi.advanceTimersByTime(1)
  expect(await result).toBe('expired')
  expect([queue.list(), queue.answer(id, 'approved'), onChange.mock.calls.length]).toEqual([[], false, 2])
})

it('never answers a request that was taken back', async () => {
  const queue = createOwnerQueue()
  const heard = vi.fn()
  const first = queue.ask(approval)
  for (const { result } of [first, queue.ask(handOver)]) void result.then(heard)
  first.cancel()
  expect(queue.list()).toMatchObject([{ kind: 'needs_owner', reason: 'captcha', actionClass: null }])
  queue.cancelAll()
  expect([queue.list(), vi.getTimerCount()]).toEqual([[], 0])
  // The async form also runs promise callbacks, so a wrongly settled result would reach the spy.
  await vi.advanceTimersByTimeAsync(600_000)
  expect(heard).not.toHaveBeenCalled()
})
