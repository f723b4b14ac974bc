/*
 * Runs the copy function against `held`, a variable in the clipboard's place, and moves a fake
 * clock across its 30 seconds. The tests share one `copyProtected`, and so its one timer.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createProtectedCopy } from './protected-copy.ts'

let held = ''
const clipboard = {
  readText: vi.fn(async () => held),
  async writeText(text: string) {
    held = text
  },
}
const copyProtected = createProtectedCopy({ clipboard })

beforeEach(() => {
  vi.useFakeTimers()
  return () => void vi.useRealTimers()
})

it('takes a ticket from the clipboard half a minute after its own copy', async () => {
  await copyProtected('first')
  await vi.advanceTimersByTimeAsync(20_000)
  await copyProtected('second')
  // Now 49,999 ms after the first copy, but 1 ms short of 30,000 after the second.
  await vi.advanceTimersByTimeAsync(29_999)
  expect(held).toBe('second')
  await vi.advanceTimersByTimeAsync(1)
  expect(held).toBe('')
})

it('leaves what the owner has copied since', async () => {
  await copyProtected('ticket')
  held = 'a recipe'
  await vi.advanceTimersByTimeAsync(60_000)
  expect(held).toBe('a recipe')
})

it('goes on when another program holds the clipboard', async () => {
  await copyProtected('ticket')
  // `clearIfHeld` swallows the failed read and sets no new timer, so the text stays.
  clipboard.readText.mockRejectedValueOnce(new Error('busy'))
  await vi.advanceTimersByTimeAsync(30_000)
  expect(held).toBe('ticket')
  await expect(copyProtected('')).rejects.toThrow('Nothing to copy')
})
