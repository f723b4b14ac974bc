/*
 * Runs createVaultWindow against a fake runtime, in which windows and their contents are plain
 * event emitters. A test emits what the runtime would emit, moves the fake clock on, and then
 * looks at the window's state and at the mocks for settings, page loads and messages. The real
 * code for bounds and page loading runs underneath, so the counts of loadURL include the first
 * load, which happens during creation.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DesktopRuntime, WindowOptions } from '../runtime/desktop-runtime.ts'
import { createVaultWindow } from './vault-window.ts'

// Must come before the window is made: the wait before a save, the immediate that reloads a page
// and the minute between two crashes all follow this clock.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

class FakeContents extends EventEmitter {
  isDestroyed = () => false
  send = vi.fn()
}

class FakeWindow extends EventEmitter {
  webContents = new FakeContents()
  bounds = { x: 0, y: 0, width: 1200, height: 800 }
  visible = false
  destroyed = false
  loadURL = vi.fn(async () => {})
  options: WindowOptions

  constructor(options: WindowOptions) {
    super()
    this.options = options
  }

  show() {
    this.visible = true
  }
  hide() {
    this.visible = false
  }
  focus() {}
  /**
   * Has to stay false, since focus() would otherwise call restore(), which this fake lacks.
   */
  isMinimized = () => false
  isDestroyed = () => this.destroyed
  getBounds = () => this.bounds

  moveTo(x: number) {
    // A new object for each move. If the old one were changed in place, bounds saved earlier would
    // change with it, and a missed save would still look equal.
    this.bounds = { ...this.bounds, x }
    this.emit('move')
  }

  /** Returns whether the window really closes. */
  close(): boolean {
    const preventDefault = vi.fn()
    this.emit('close', { preventDefault })
    // As in the runtime, a close that no listener prevents destroys the window. The listeners have
    // run by then, so they still see it alive and can take its bounds.
    this.destroyed = preventDefault.mock.calls.length === 0
    return this.destroyed
  }
}

function aVaultWindow(bounds: unknown = null) {
  const app = { isQuitting: false }
  const values = { serverChoice: null, idleSeconds: 300, bounds }
  // Writes into the same values that the window reads, so a test finds there what was really
  // saved.
  const settings = { values, change: vi.fn((changed: object) => void Object.assign(values, changed)) }
  const onLeave = vi.fn()
  // Stays open until closeMessage is called, so a test can look at what happens while the message
  // is waiting.
  const message = Promise.withResolvers<void>()
  const showMessageBox = vi.fn(() => message.promise)
  const runtime = {
    BrowserWindow: FakeWindow,
    screen: { getAllDisplays: () => [{ workArea: { x: 0, y: 0, width: 1920, height: 1040 } }] },
    dialog: { showMessageBox },
  } as unknown as DesktopRuntime

  const vaultWindow = createVaultWindow({
    runtime,
    settings,
    launchToken: 'token',
    bridgeScript: '/bridge.js',
    offersBrowser: false,
    icon: '/icon.png',
    installGuards: () => {},
    isQuitting: () => app.isQuitting,
    onLeave,
    onGone() {},
  })
  const window = vaultWindow.window as unknown as FakeWindow
  return { vaultWindow, window, settings, app, onLeave, showMessageBox, closeMessage: message.resolve }
}

it('saves once where a window was moved to', () => {
  const { window, settings } = aVaultWindow()
  // Ten moves within 200 ms must end in one change. A save in between would need a second one for
  // the moves that follow.
  for (let x = 1; x <= 10; x++) {
    window.moveTo(x)
    vi.advanceTimersByTime(20)
  }
  vi.advanceTimersByTime(250)
  expect(settings.change).toHaveBeenCalledOnce()
  expect(settings.values.bounds).toEqual(window.bounds)
})

it('goes on when the disk is full, and saves the next time', () => {
  const { window, settings } = aVaultWindow()
  const log = vi.spyOn(console, 'error').mockReturnValue()
  // Fails only the first time. An error that escaped the timer would come out of
  // advanceTimersByTime and end the test there.
  settings.change.mockImplementationOnce(() => {
    throw new Error('ENOSPC')
  })
  window.moveTo(1)
  vi.advanceTimersByTime(250)
  expect(log).toHaveBeenCalledOnce()
  window.moveTo(2)
  vi.advanceTimersByTime(250)
  expect(settings.change).toHaveBeenCalledTimes(2)
})

it('hides instead of closing until the app quits, and then still saves the last move', () => {
  const { vaultWindow, window, settings, app } = aVaultWindow()
  vaultWindow.focus()
  expect(window.close()).toBe(false)
  expect(window.visible).toBe(false)

  vaultWindow.focus()
  expect(window.visible).toBe(true)
  window.moveTo(77)
  app.isQuitting = true
  expect(window.close()).toBe(true)
  // The window is destroyed by now, so no new bounds are taken. This writes at once what the move
  // and the close had left waiting.
  vaultWindow.saveBounds()
  expect(settings.values.bounds).toEqual(window.bounds)
  expect(vaultWindow.window).toBeNull()
})

it('shows itself when the first page is drawn, but not when a hidden one loads again', () => {
  const { window } = aVaultWindow()
  expect(window.visible).toBe(false)
  window.emit('ready-to-show')
  expect(window.visible).toBe(true)
  window.close()
  window.emit('ready-to-show')
  expect(window.visible).toBe(false)
})

const PAGE = { url: 'tavraapp://app/index.html', isMainFrame: true, isSameDocument: false }

// Each of the last three rows differs from PAGE in one property, so each condition is tested
// alone. No guards are installed here: the window must tell by itself that the outside address
// doesn't replace its page.
it.each([
  ['another page of the vault loads', PAGE, true],
  ['a panel opens', { ...PAGE, isSameDocument: true }, false],
  ['a frame in the page loads', { ...PAGE, isMainFrame: false }, false],
  ['a link leads to the browser', { ...PAGE, url: 'https://example.com/' }, false],
])('knows whether the page is left when %s', (_what, navigation, isLeft) => {
  const { window, onLeave } = aVaultWindow()
  window.webContents.emit('did-start-navigation', navigation)
  expect(onLeave).toHaveBeenCalledTimes(isLeft ? 1 : 0)
})

it('loads a page again whose process has gone, and asks when it soon goes again', async () => {
  const { window, onLeave, showMessageBox, closeMessage } = aVaultWindow()
  const endPage = () => {
    window.webContents.emit('render-process-gone')
    // Runs the immediate that loads the page again, and puts the next end 30 seconds later, which
    // is within the minute.
    vi.advanceTimersByTime(30_000)
  }

  endPage()
  expect(onLeave).toHaveBeenCalledOnce()
  expect(window.loadURL).toHaveBeenCalledTimes(2)

  endPage()
  expect(onLeave).toHaveBeenCalledTimes(2)
  expect(showMessageBox).toHaveBeenCalledOnce()
  expect(window.loadURL).toHaveBeenCalledTimes(2)

  closeMessage()
  await expect.poll(() => window.loadURL).toHaveBeenCalledTimes(3)
  // The last end is now 30 + 60 = 90 seconds ago, so the next one counts as a first end again and
  // loads without asking.
  vi.advanceTimersByTime(60_000)
  endPage()
  expect(window.loadURL).toHaveBeenCalledTimes(4)
})

it('loads nothing any more while the app quits', () => {
  const { window, app } = aVaultWindow()
  app.isQuitting = true
  window.webContents.emit('render-process-gone')
  // Gives a reload the time to run if one had been planned. The one load expected below is that of
  // the creation.
  vi.advanceTimersByTime(1000)
  expect(window.loadURL).toHaveBeenCalledOnce()
})
