/*
 * Checks who may talk to the unlock window, what its page gets to know, and when those who wait
 * for it are released, all without Electron. `aPrompt` builds a prompt around `FakeWindow` and
 * keeps the listeners it registers, so that `send` and `cancel` can call them as a page would.
 * Opened windows land in a static list that `aPrompt` empties, so a test has to make its prompt
 * before it reads that list.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DesktopRuntime, ParentWindow, Sender, WindowOptions } from '../runtime/desktop-runtime.ts'
import { createUnlockPrompt } from './unlock-prompt.ts'

type Listener = (...args: unknown[]) => unknown

// Only timeouts are faked. The test of the statuses waits for a real `setImmediate`, which would
// hang if it were faked too.
beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => vi.useRealTimers())

/** A window that closes a moment after it was told to, as real ones do. */
class FakeWindow extends EventTarget {
  static opened: FakeWindow[] = []
  /**
   * The frame is one object per window, and its identity matters: a different object with the same
   * address counts as a stranger.
   */
  readonly webContents = {
    mainFrame: { url: 'data:text/html' },
    on() {},
    setWindowOpenHandler() {},
  }
  isClosed = false
  focus = vi.fn()
  readonly options: WindowOptions
  constructor(options: WindowOptions) {
    super()
    this.options = options
    FakeWindow.opened.push(this)
  }
  on(event: string, listener: Listener) {
    this.addEventListener(event, listener)
  }
  isDestroyed = () => this.isClosed
  loadURL = async () => {}
  removeMenu() {}
  close() {
    this.isClosed = true
    // The window counts as closed at once, but its event follows in a microtask. Code that runs
    // right after `close` still has that event ahead of it.
    queueMicrotask(() => this.dispatchEvent(new Event('closed')))
  }
}

function aPrompt({ parent, answer = 'failed' }: { parent?: ParentWindow; answer?: string } = {}) {
  FakeWindow.opened = []
  const channels = new Map<string, Listener>()
  const serve = vi.fn((channel: string, listener: Listener) => void channels.set(channel, listener))
  // The extra field shows whether anything besides the status gets through to the page.
  const dispatch = vi.fn(async (_event: Sender, _command: string, _input: unknown) => ({ status: answer, secret: 1 }))
  const prompt = createUnlockPrompt({
    BrowserWindow: FakeWindow as unknown as DesktopRuntime['BrowserWindow'],
    ipcMain: { handle: serve, on: serve } as unknown as DesktopRuntime['ipcMain'],
    parent: () => parent,
    dispatch,
    bridgeScript: '/unlock-bridge.cjs',
  })
  // Being async, this turns an error thrown by the listener into a rejection, which the tests can
  // await.
  const send = async (event: unknown, ...args: unknown[]) =>
    channels.get('tavra-desktop-unlock-command')!(event, ...args)
  const cancel = (event: unknown) => channels.get('tavra-desktop-unlock-cancel')!(event)
  return { prompt, serve, dispatch, send, cancel }
}

const fromPageOf = ({ webContents }: FakeWindow) => ({ sender: webContents, senderFrame: webContents.mainFrame })

it.each<[string, (test: ReturnType<typeof aPrompt>, window: FakeWindow) => unknown]>([
  ['its owner closes the window', (_test, window) => window.close()],
  ['the page cancels', ({ cancel }, window) => cancel(fromPageOf(window))],
  ['the desktop locks', ({ prompt }) => prompt.cancel()],
  ['nobody answers for three minutes', () => vi.advanceTimersByTime(180_000)],
])('releases everyone who waits when %s', async (_what, end) => {
  const test = aPrompt()
  // Both calls share one window: no second one opens, and it is focused once.
  const waiting = [test.prompt.prompt(), test.prompt.prompt()]
  const [window, second] = FakeWindow.opened
  expect(second).toBeUndefined()
  expect(window!.focus).toHaveBeenCalledOnce()
  expect(test.prompt.open).toBe(true)

  end(test, window!)
  // However the window ends, the promises resolve; a rejection would fail the test here.
  await Promise.all(waiting)
  expect(window!.isClosed).toBe(true)
  expect(test.prompt.open).toBe(false)
})

it('keeps a new window open while the last one is still closing', async () => {
  const { prompt, serve } = aPrompt()
  const first = prompt.prompt()
  // The first window would time out at 180 seconds, one second into the second one's time. At 358
  // seconds the second has waited 179, so it is closed only if the first one's timer or late event
  // wrongly reaches it.
  vi.advanceTimersByTime(179_000)
  prompt.cancel()
  void prompt.prompt()
  await first
  vi.advanceTimersByTime(179_000)
  expect(prompt.open).toBe(true)
  // One registration for each of the two channels, though two windows were opened. Electron throws
  // when a channel gets a second handler.
  expect(serve).toHaveBeenCalledTimes(2)
})

it.each([
  ['unlocked', 'unlocked', false],
  ['second_factor_required', 'second_factor_required', true],
  ['something else', 'failed', true],
])('tells the page no more than a status: %s', async (answer, status, staysOpen) => {
  const { prompt, send, dispatch } = aPrompt({ answer })
  void prompt.prompt()
  const event = fromPageOf(FakeWindow.opened[0]!)
  expect(await send(event, 'signIn', { email: 'a@b.example' })).toEqual({ status })
  // The page has to get its answer before its window goes, so the window is still open here and
  // closes only a turn of the event loop later.
  expect(prompt.open).toBe(true)
  await new Promise(setImmediate)
  expect(prompt.open).toBe(staysOpen)
  expect(dispatch.mock.lastCall).toEqual([event, 'signIn', { email: 'a@b.example' }])

  dispatch.mockRejectedValue(new Error('the reason'))
  // The reason stays behind, and the page learns just this one word. After 'unlocked' the window
  // is gone, so there is no page left to ask.
  if (staysOpen) await expect(send(event, 'signIn', {})).rejects.toThrow(/^Unavailable\.$/)
})

it('serves only its own page, and only while it is open', async () => {
  const { prompt, send, cancel, dispatch } = aPrompt()
  void prompt.prompt()
  const [window] = FakeWindow.opened
  const own = fromPageOf(window!)
  // In turn: another frame with the same address, a frame that no longer exists, and the page of
  // another window.
  const strangers = [
    { ...own, senderFrame: { url: 'data:text/html' } },
    { ...own, senderFrame: null },
    fromPageOf(new FakeWindow({})),
  ]
  for (const event of strangers) {
    await expect(send(event, 'signIn', {})).rejects.toThrow('Refused.')
    cancel(event)
  }
  // Even its own page can't send just any command; this one is refused before it reaches
  // `dispatch`.
  await expect(send(own, 'state', {})).rejects.toThrow('Refused.')
  expect(prompt.isTrustedSender(own as unknown as Sender)).toBe(true)

  prompt.cancel()
  // Trust ends with the call to `cancel`, before the window's 'closed' event has come.
  expect(prompt.isTrustedSender(own as unknown as Sender)).toBe(false)
  await expect(send(own, 'signIn', {})).rejects.toThrow('Refused.')
  expect(dispatch).not.toHaveBeenCalled()
})

it.each([
  ['on a main window that can be seen', { isDestroyed: () => false, isVisible: () => true }, true],
  ['alone while the main window is hidden', { isDestroyed: () => false, isVisible: () => false }, undefined],
  ['alone without a main window', undefined, undefined],
])('stands %s', (_what, parent, modal) => {
  void aPrompt({ parent }).prompt.prompt()
  const { options } = FakeWindow.opened[0]!
  expect(options.modal).toBe(modal)
  // With `modal` true this expects the very parent that was given, otherwise undefined, so a
  // hidden main window is not passed on as parent.
  expect(options.parent).toBe(modal && parent)
})
