import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { clearCopyNow, copyToKeep, copyWithAutoClear, wipeAwaitsPress } from './copy-with-auto-clear.ts'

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
])('wipes after a refusal as soon as %s, and says so until then', async (_case, event) => {
  await copyWithAutoClear('secret')
  isRefused = true
  await vi.advanceTimersByTimeAsync(30_000)
  window.dispatchEvent(new Event(event))
  await vi.advanceTimersByTimeAsync(0)
  isRefused = false
  expect([clipboard, wipeAwaitsPress.get()]).toEqual(['secret', true])

  window.dispatchEvent(new Event(event))
  await vi.advanceTimersByTimeAsync(0)
  expect([clipboard, wipeAwaitsPress.get()]).toEqual(['', false])
})

it('leaves a newer copy alone when the page has the focus back', async () => {
  await copyWithAutoClear('first')
  isRefused = true
  await vi.advanceTimersByTimeAsync(30_000)
  isRefused = false
  await copyWithAutoClear('second')
  window.dispatchEvent(new Event('focus'))
  await vi.advanceTimersByTimeAsync(0)
  expect([clipboard, wipeAwaitsPress.get()]).toEqual(['second', false])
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
  ['wipes what was copied in its time', () => {}, ''],
  ['leaves a text to keep alone', () => copyToKeep('a sharing code'), 'a sharing code'],
])('%s after the page was loaded again', async (_what, happens, left) => {
  const stored = new Map<string, string>()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  })
  await copyWithAutoClear('secret')
  await happens()
  vi.clearAllTimers()
  vi.resetModules()
  const loadedAgain = await import('./copy-with-auto-clear.ts')
  await vi.advanceTimersByTimeAsync(10_000)
  loadedAgain.resumeAutoClear()
  const copied = clipboard
  await vi.advanceTimersByTimeAsync(19_999)
  expect(clipboard).toBe(copied)
  await vi.advanceTimersByTimeAsync(1)
  expect(clipboard).toBe(left)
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

describe('in a browser that takes a text which is still to come', () => {
  /** Firefox and Safari don't write it any more then. */
  let wasCopiedElsewhere = false

  beforeEach(() => {
    wasCopiedElsewhere = false
    vi.stubGlobal(
      'ClipboardItem',
      class {
        texts: Record<string, Promise<Blob>>
        constructor(texts: Record<string, Promise<Blob>>) {
          this.texts = texts
        }
      },
    )
    Object.assign(navigator.clipboard, {
      async write([item]: [{ texts: Record<string, Promise<Blob>> }]) {
        const text = await (await item.texts['text/plain']!).text()
        if (wasCopiedElsewhere) throw new DOMException('Clipboard write is not allowed.', 'NotAllowedError')
        clipboard = text
      },
    })
  })

  it.each([
    ['half a minute later', () => vi.advanceTimersByTimeAsync(30_000)],
    ['at a lock', clearCopyNow],
  ])('has the browser wipe %s, though the page itself may not', async (_when, happens) => {
    await copyWithAutoClear('secret')
    isRefused = true
    await vi.advanceTimersByTimeAsync(2000)
    expect(clipboard).toBe('secret')
    await happens()
    await vi.advanceTimersByTimeAsync(0)
    expect([clipboard, wipeAwaitsPress.get()]).toEqual(['', false])
  })

  it('leaves alone what was copied elsewhere since, also at the next press', async () => {
    await copyWithAutoClear('secret')
    clipboard = 'copied elsewhere since'
    wasCopiedElsewhere = true
    await vi.advanceTimersByTimeAsync(30_000)
    window.dispatchEvent(new Event('pointerup'))
    await vi.advanceTimersByTimeAsync(0)
    expect([clipboard, wipeAwaitsPress.get()]).toEqual(['copied elsewhere since', false])
  })

  it.each([
    ['a newer secret before its own time', copyWithAutoClear],
    ['a text to keep', copyToKeep],
  ])('never wipes %s', async (_what, copy) => {
    await copyWithAutoClear('first')
    await vi.advanceTimersByTimeAsync(10_000)
    await copy('second')
    await vi.advanceTimersByTimeAsync(29_999)
    expect(clipboard).toBe('second')
  })
})
