/*
 * Copies texts under a fake clock, with a plain variable as the clipboard, then lets time pass or
 * sends events to the window and compares what the variable holds. Window, navigator and clock are
 * set up anew for each test, but the imported module keeps its newest copy and its timer, so a
 * wipe that is due must finish before the stubs go. One group loads the module again to act as a
 * page opened later; another adds a clipboard write that waits for its text.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { clearCopyNow, copyToKeep, copyWithAutoClear, wipeAwaitsPress } from './copy-with-auto-clear.ts'

let clipboard = ''
/**
 * While true, writeText fails as it does in a page without the focus, and the clipboard keeps its
 * text.
 */
let isRefused = false

beforeEach(() => {
  clipboard = ''
  isRefused = false
  vi.useFakeTimers()
  // A new target has none of the listeners that an earlier test left waiting for a focus or a
  // press.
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
  // Comes after the timers have run, since a late wipe still needs the fake clock and the stubbed
  // clipboard.
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

// The second copy at 20,000 ms moves the due time from 30,000 to 50,000, so the text is still
// there at 49,999.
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
  // The refused write throws before a new due time is stored, so the first copy keeps its own, at
  // 30,000 ms.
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
  // This event comes while writing is still refused. The retry fails, and the page must then
  // listen anew, or the second event below would do nothing.
  window.dispatchEvent(new Event(event))
  // Advancing by 0 ms moves no clock but lets the pending promises run on.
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
  // Wakes the wipe of the first copy, which finds that it is no longer the newest and ends without
  // writing.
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
  // The lock doesn't wait for the refused wipe: clearCopyNow returns at once, and the wipe goes on
  // at the next focus.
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
  // The page's own writeText would throw from here on, so the wipe can't depend on it.
  isRefused = true
  await vi.advanceTimersByTimeAsync(30_000)
  expect(clipboard).toBe('')

  isRefused = false
  await copyWithAutoClear('secret')
  clipboard = 'copied elsewhere since'
  await vi.advanceTimersByTimeAsync(30_000)
  expect(clipboard).toBe('copied elsewhere since')
})

describe('a page that is loaded later', () => {
  // Outlives the page in openAgainAfter, as a browser's storage does. The due time in it is all
  // that tells the next page of the copy.
  const stored = new Map<string, string>()

  beforeEach(() => {
    stored.clear()
    vi.stubGlobal('localStorage', {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, text: string) => stored.set(key, text),
      removeItem: (key: string) => stored.delete(key),
    })
  })

  /** The page that has copied is gone, and its timers with it. Time passes before the vault is opened again. */
  async function openAgainAfter(ms: number) {
    const now = Date.now()
    // Also sets the clock back.
    vi.clearAllTimers()
    vi.setSystemTime(now + ms)
    vi.stubGlobal('window', new EventTarget())
    // Without this, the import would return the module already loaded, which still knows its
    // newest copy.
    vi.resetModules()
    const page = await import('./copy-with-auto-clear.ts')
    page.resumeAutoClear()
    await vi.advanceTimersByTimeAsync(0)
    return page
  }

  // A copy is due at 30,000 ms. After 10,000 away, 20,000 are left; after an hour none are, and
  // the wipe comes during the opening itself.
  it.each([
    ['in its time', 10_000, 20_000],
    ['at once if that is over', 3_600_000, 0],
  ])('wipes what was copied: %s', async (_when, awayMs, leftMs) => {
    await copyWithAutoClear('secret')
    // The storage outlasts the page, so the secret itself must not be in it.
    expect([...stored.values()].join()).not.toContain('secret')
    await openAgainAfter(awayMs)
    if (leftMs > 0) await vi.advanceTimersByTimeAsync(leftMs - 1)
    expect(clipboard).toBe(leftMs > 0 ? 'secret' : '')
    await vi.advanceTimersByTimeAsync(1)
    expect([clipboard, stored.size]).toEqual(['', 0])
  })

  it('wipes at the next press what the page before it was refused to wipe', async () => {
    await copyWithAutoClear('secret')
    isRefused = true
    await vi.advanceTimersByTimeAsync(30_000)
    // The store has to be that of the newly loaded module. The one imported at the top belongs to
    // the page that is gone.
    const { wipeAwaitsPress: awaitsPress } = await openAgainAfter(0)
    expect([clipboard, awaitsPress.get()]).toEqual(['secret', true])
    isRefused = false
    window.dispatchEvent(new Event('pointerup'))
    await vi.advanceTimersByTimeAsync(0)
    expect([clipboard, awaitsPress.get()]).toEqual(['', false])
  })

  // In both cases the stored due time is removed, so the next page finds nothing to see to.
  it.each([
    ['was wiped', () => vi.advanceTimersByTimeAsync(30_000)],
    ['a text to keep has replaced', () => copyToKeep('a sharing code')],
  ])('leaves the clipboard alone after a copy that %s', async (_what, happens) => {
    await copyWithAutoClear('secret')
    await happens()
    clipboard = 'something else'
    await openAgainAfter(30_000)
    expect(clipboard).toBe('something else')
  })

  it.each([
    ['something', 'a username', 'a username'],
    ['nothing', '', ''],
  ])('keeps what the person copies there when %s is selected', async (_what, selected, left) => {
    await copyWithAutoClear('secret')
    await openAgainAfter(10_000)
    // A plain string will do, since the code only calls toString on the selection.
    Object.assign(window, { getSelection: () => selected })
    // The event alone fills no clipboard, so the test does what the browser would do. With nothing
    // selected, the secret stays and is still wiped in its time.
    if (selected) clipboard = selected
    window.dispatchEvent(new Event('copy'))
    await vi.advanceTimersByTimeAsync(30_000)
    expect(clipboard).toBe(left)
  })
})

it('wipes at once when the computer wakes up after the time is over', async () => {
  await copyWithAutoClear('secret')
  // The clock goes on in a computer that sleeps, and its timers don't.
  vi.setSystemTime(Date.now() + 3_600_000)
  // One second is enough because the clock is looked at that often. A single timer of 30 seconds
  // would still have its whole time to run.
  await vi.advanceTimersByTimeAsync(1000)
  expect(clipboard).toBe('')
})

// Either way no timer is left running, and by that clearCopyNow knows that there is nothing to
// wipe.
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
    // Keeps the promised texts as they are, so that the write below can wait for them.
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
      // Started right after the copy, it changes the clipboard only when the text arrives. It
      // ignores isRefused, so it succeeds where writeText would fail.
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
    // Time passes before the wipe is asked for, which shows that the waiting write leaves the
    // secret alone until then.
    await vi.advanceTimersByTimeAsync(2000)
    expect(clipboard).toBe('secret')
    await happens()
    await vi.advanceTimersByTimeAsync(0)
    expect([clipboard, wipeAwaitsPress.get()]).toEqual(['', false])
  })

  it('leaves alone what was copied elsewhere since, also at the next press', async () => {
    await copyWithAutoClear('secret')
    clipboard = 'copied elsewhere since'
    // The browser's refusal of the waiting write has to count as done. Otherwise the page would
    // wait for a press and then wipe a text that isn't its own.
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
    // Runs from 10,000 to 39,999 ms: past 30,000, when the first copy was due, and just short of
    // 40,000, when a second secret is.
    await vi.advanceTimersByTimeAsync(29_999)
    expect(clipboard).toBe('second')
  })
})
