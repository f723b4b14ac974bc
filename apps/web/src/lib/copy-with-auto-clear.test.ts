import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { clearCopyNow, copyToKeep, copyWithAutoClear } from './copy-with-auto-clear.ts'

let clipboard = ''
let isRefused = false

beforeEach(() => {
  clipboard = ''
  isRefused = false
  vi.useFakeTimers()
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('navigator', {
    clipboard: {
      async writeText(text: string) {
        if (isRefused) throw new DOMException('Document is not focused.', 'NotAllowedError')
        clipboard = text
      },
    },
  })
})

afterEach(async () => {
  // A wipe that is still due must not run in the next test.
  await vi.runAllTimersAsync()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('wipes the clipboard half a minute after the last copy', async () => {
  await copyWithAutoClear('first')
  await vi.advanceTimersByTimeAsync(20_000)
  await copyWithAutoClear('second')
  await vi.advanceTimersByTimeAsync(29_999)
  expect(clipboard).toBe('second')
  await vi.advanceTimersByTimeAsync(1)
  expect(clipboard).toBe('')
})

it('says that it could not copy, and still wipes what was copied before', async () => {
  await copyWithAutoClear('first')
  isRefused = true
  await expect(copyWithAutoClear('second')).rejects.toThrow('not focused')
  isRefused = false
  await vi.advanceTimersByTimeAsync(30_000)
  expect(clipboard).toBe('')
})

it.each([
  ['the page has the focus back', 'focus'],
  ['something is pressed, where a browser asks for that', 'pointerup'],
  ['a key is pressed there, by somebody without a mouse', 'keydown'],
])('wipes after a refusal as soon as %s', async (_case, event) => {
  await copyWithAutoClear('secret')
  isRefused = true
  await vi.advanceTimersByTimeAsync(30_000)
  window.dispatchEvent(new Event(event))
  await vi.advanceTimersByTimeAsync(0)
  isRefused = false
  expect(clipboard).toBe('secret')

  window.dispatchEvent(new Event(event))
  await vi.advanceTimersByTimeAsync(0)
  expect(clipboard).toBe('')
})

it('leaves a newer copy alone when the page has the focus back', async () => {
  await copyWithAutoClear('first')
  isRefused = true
  await vi.advanceTimersByTimeAsync(30_000)
  isRefused = false
  await copyWithAutoClear('second')
  window.dispatchEvent(new Event('focus'))
  await vi.advanceTimersByTimeAsync(0)
  expect(clipboard).toBe('second')
})

it('wipes at once when the vault locks, or as soon as the browser allows it', async () => {
  await copyWithAutoClear('first')
  clearCopyNow()
  await vi.advanceTimersByTimeAsync(0)
  expect(clipboard).toBe('')

  await copyWithAutoClear('second')
  isRefused = true
  clearCopyNow()
  await vi.advanceTimersByTimeAsync(0)
  expect(clipboard).toBe('second')
  isRefused = false
  window.dispatchEvent(new Event('focus'))
  await vi.advanceTimersByTimeAsync(0)
  expect(clipboard).toBe('')
})

it('has the desktop app wipe it, which leaves alone what was copied elsewhere since', async () => {
  vi.stubGlobal('orvaneTavraDesktop', {
    async clearClipboard(copied: string) {
      if (clipboard === copied) clipboard = ''
    },
  })
  await copyWithAutoClear('secret')
  isRefused = true
  await vi.advanceTimersByTimeAsync(30_000)
  expect(clipboard).toBe('')

  isRefused = false
  await copyWithAutoClear('secret')
  clipboard = 'copied elsewhere since'
  await vi.advanceTimersByTimeAsync(30_000)
  expect(clipboard).toBe('copied elsewhere since')
})

it.each([
  ['whose time was over', () => vi.advanceTimersByTimeAsync(30_000)],
  ['that a text to keep has replaced', () => copyToKeep('a sharing code')],
])('a lock wipes nothing for a copy %s', async (_about, happens) => {
  await copyWithAutoClear('secret')
  await happens()
  clipboard = 'something else'
  clearCopyNow()
  await vi.advanceTimersByTimeAsync(0)
  expect(clipboard).toBe('something else')
})
