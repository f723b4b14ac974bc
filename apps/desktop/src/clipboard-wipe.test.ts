/*
 * Runs the clipboard wipe on a clock that the tests turn by hand, against a clipboard that is only
 * an object in memory. Each test puts a text there, names it to the wipe, and looks at what is
 * left afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createClipboardWipe } from './clipboard-wipe.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

function aClipboard(text: string) {
  const clipboard = {
    text,
    readText: vi.fn(async () => clipboard.text),
    async writeText(next: string) {
      clipboard.text = next
    },
  }
  return clipboard
}

// The last row names no text, which the wipe turns into the string "undefined". That isn't what
// the clipboard holds, so nothing is cleared.
it.each([
  ['what the vault has copied', 'secret', 'secret', ''],
  ['the same with the line ends of Windows', 'two\r\nlines', 'two\nlines', ''],
  ['nothing that was copied since', 'a paragraph', 'secret', 'a paragraph'],
  ['nothing for a page that names no text', 'a paragraph', undefined, 'a paragraph'],
])('wipes %s', async (_what, held, copied, left) => {
  const clipboard = aClipboard(held)
  await createClipboardWipe(clipboard).wipe(copied)
  expect(clipboard.text).toBe(left)
})

it('wipes by itself once the time of the last copy is over, since its page may be gone by then', async () => {
  const clipboard = aClipboard('first')
  const { wipe } = createClipboardWipe(clipboard)
  await wipe('first', 30_000)
  await vi.advanceTimersByTimeAsync(20_000)
  clipboard.text = 'second'
  // Copying again drops the first timer. The wipe is now due at 50 s, not at 30 s.
  await wipe('second', 30_000)
  await vi.advanceTimersByTimeAsync(29_999)
  expect(clipboard.text).toBe('second')
  await vi.advanceTimersByTimeAsync(1)
  expect(clipboard.text).toBe('')

  clipboard.text = 'second, which the owner has copied from a text of hers'
  await vi.advanceTimersByTimeAsync(60_000)
  expect(clipboard.text).not.toBe('')
})

it('wipes at a lock what still had time, and what could not be wiped before', async () => {
  const clipboard = aClipboard('secret')
  const { wipe, wipeNow } = createClipboardWipe(clipboard)
  await wipe('secret', 30_000)
  // The read fails before the wipe forgets its text, so the next wipeNow can try again.
  clipboard.readText.mockRejectedValueOnce(new Error('Another program holds the clipboard.'))
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(clipboard.text).toBe('secret')
  expect(logged).toHaveBeenCalledOnce()

  await wipeNow()
  expect(clipboard.text).toBe('')
  // The same text again, but the wipe that worked has forgotten it.
  clipboard.text = 'secret'
  await wipeNow()
  expect(clipboard.text).toBe('secret')
})
