/*
 * Drives listenToPage with made-up window events and a made-up desktop, then reads the app's state
 * or the requests sent. Each test has its own app and its own window, and the listeners must be
 * attached before an event is dispatched.
 */
import type { DesktopBridge } from '@orvane-tavra/desktop-bridge'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, update, updateOpen } from './app.ts'
import { listenToPage } from './page-events.ts'

// A bare EventTarget is enough, as the listeners only add, remove and receive events. A new one
// for each test also drops listeners that a test never stopped.
beforeEach(() => vi.stubGlobal('window', new EventTarget()))
afterEach(() => vi.unstubAllGlobals())

/**
 * Returns whether a shortcut took the key. The event must be cancelable, or preventDefault would
 * leave defaultPrevented false.
 */
function press(key: string, held: 'metaKey' | 'ctrlKey' | 'altKey') {
  const event = Object.assign(new Event('keydown', { cancelable: true }), { key, [held]: true })
  window.dispatchEvent(event)
  return event.defaultPrevented
}

it('opens a new item of the listed type by a shortcut, and the palette only while the vault is open', () => {
  const app = createApp({ baseUrl: '', desktop: null })
  const stop = listenToPage(app)
  const open = () => app.state.get().open
  updateOpen(app, { filter: { type: 'card', collection: null } })
  // Alt is not among the keys that make a shortcut, so the browser keeps this press. The capital N
  // below still matches because the key is lower-cased first.
  expect(press('n', 'altKey')).toBe(false)
  expect(press('N', 'metaKey')).toBe(true)
  expect(open()).toMatchObject({ panel: '__new__', newItem: { type: 'card' } })

  // The vault is not unlocked yet, so the toggle results in false.
  press('k', 'ctrlKey')
  expect(open().isPaletteOpen).toBe(false)
  update(app, { place: { view: 'unlocked' } })
  press('k', 'ctrlKey')
  expect(open().isPaletteOpen).toBe(true)

  // The same press was taken before; once the listener is removed, nothing prevents its default.
  stop()
  expect(press('k', 'ctrlKey')).toBe(false)
})

it('locks a page that the person leaves and the browser keeps for its Back button', () => {
  const app = createApp({ baseUrl: '', desktop: null })
  listenToPage(app)
  update(app, { place: { view: 'unlocked' } })
  window.dispatchEvent(Object.assign(new Event('pagehide'), { persisted: true }))
  expect(app.state.get().place.view).toBe('locked')
})

it('signs a page out that is closed or reloaded, so that it doesn’t stay in the list of devices', async () => {
  const fetch = vi.fn(async () => Response.json({ ok: true }))
  vi.stubGlobal('fetch', fetch)
  const app = createApp({ baseUrl: '', desktop: null })
  listenToPage(app)
  await app.loadAccounts()
  app.api.token = 'mine'
  window.dispatchEvent(Object.assign(new Event('pagehide'), { persisted: false }))
  // A page that goes away still carries out the promises that are settled, and nothing after that.
  await new Promise(process.nextTick)
  // With keepalive, the browser may finish the request after the page is gone.
  const headers = expect.objectContaining({ authorization: 'Bearer mine' })
  expect(fetch).toHaveBeenCalledWith('/api/auth/logout', expect.objectContaining({ headers, keepalive: true }))
})

// The id must be the whole rest of the path, with 1 to 128 word characters or hyphens. The URL
// parser leaves %2F encoded, so its percent sign fails the pattern, and 129 letters are one too
// many.
it.each([
  ['an item', 'orvane://open/item/a-B_9', 'a-B_9'],
  ['something else', 'orvane://open/panel/a', null],
  ['an item and more', 'orvane://open/item/a/b', null],
  ['an id that is no id', 'orvane://open/item/a%2Fb', null],
  ['an id too long', `orvane://open/item/${'a'.repeat(129)}`, null],
  ['nothing', 'no address', null],
])('follows a link of the desktop to %s', (_what, url, panel) => {
  const desktop = {
    apiUrl: '',
    onLock: () => () => {},
    onNewItem: () => () => {},
    // Calls back during listenToPage itself, so the panel is already set when the test looks at
    // it.
    onDeepLink(callback) {
      callback(url)
      return () => {}
    },
  } satisfies Partial<DesktopBridge>
  const app = createApp({ desktop: desktop as unknown as DesktopBridge })
  listenToPage(app)
  expect(app.state.get().open.panel).toBe(panel)
})
