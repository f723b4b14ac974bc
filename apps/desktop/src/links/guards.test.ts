/*
 * Checks what may leave the window and what the page may do in it. Navigation and requests for new
 * windows go through installNavigationGuards, which hands web addresses to one opener and pages
 * about the vault to another; createInfoPages chooses between the server's page and the local
 * file. installSessionGuards decides on permissions. Small fakes capture or call the handlers, and
 * the tests drive those with addresses.
 */
import { describe, expect, it, vi } from 'vitest'
import type { DesktopContents, DesktopSession, Navigation } from '../runtime/desktop-runtime.ts'
import { createInfoPages } from './info-pages.ts'
import { installNavigationGuards } from './navigation-guards.ts'
import { installSessionGuards } from './session-guards.ts'

type WindowOpenHandler = Parameters<DesktopContents['setWindowOpenHandler']>[0]

/**
 * Keeps the installed listeners so that a test can fire them by name. The body of an async
 * function runs at once up to its first await, so an address is in `opened` as soon as the handler
 * returns, and the tests needn't wait.
 */
function aGuardedWindow() {
  const listeners = new Map<string, (event: Navigation) => void>()
  let openWindow: WindowOpenHandler | undefined
  const opened: string[] = []
  const open = async (address: string) => void opened.push(address)
  const contents = {
    on: (event: string, listener: (event: Navigation) => void) => listeners.set(event, listener),
    setWindowOpenHandler: (handler: WindowOpenHandler) => {
      openWindow = handler
    },
  }
  // The prefix shows which of the two ways out was taken.
  installNavigationGuards(contents, { openExternal: open, openInfoPage: (page) => open(`info page ${page}`) })

  return {
    opened,
    asksForWindow: (url: string) => openWindow!({ url } as Parameters<WindowOpenHandler>[0]),
    /** Returns whether the window goes there. */
    goesTo(event: string, url: string) {
      // A fresh mock for each call, so that an earlier refusal doesn't count for this one.
      const preventDefault = vi.fn()
      listeners.get(event)!({ url, preventDefault, isMainFrame: true, isSameDocument: false })
      return preventDefault.mock.calls.length === 0
    },
  }
}

// An address is first compared with the pages about the vault, then tried as a web address; what
// is neither opens nowhere. The expected values are in the parser's form: a space becomes %20, and
// a bare host gets a slash. The path with dots comes out as /privacy.txt, which isn't in the list.
it.each([
  ['a website', 'https://example.com/a b', ['https://example.com/a%20b']],
  ['a website without encryption', 'http://example.com', ['http://example.com/']],
  ['an address with a user name', 'https://me@example.com', []],
  ['a file', 'file:///etc/passwd', []],
  ['a program', 'ms-settings:privacy', []],
  ['a mail address', 'mailto:me@example.com', []],
  ['no address', 'about:blank', []],
  ['the privacy policy', 'tavraapp://app/privacy.html', ['info page /privacy.html']],
  ['a place in it', 'tavraapp://app/privacy.html#breach-check', ['info page /privacy.html#breach-check']],
  ['how Tavra protects people', 'tavraapp://app/security.html', ['info page /security.html']],
  ['the terms', 'tavraapp://app/terms.html', ['info page /terms.html']],
  ['another page of the app', 'tavraapp://app/index.html', []],
  ['another file of the app', 'tavraapp://app/assets/../../privacy.txt', []],
  ['a page of that name elsewhere in the app', 'tavraapp://app/api/privacy.html', []],
  ['a page of that name with a question', 'tavraapp://app/privacy.html?a=b', []],
  ['a page of that name on another site', 'tavraapp://other/privacy.html', []],
])('asked for a new window with %s, the window stays the only one', (_what, url, outside) => {
  const window = aGuardedWindow()
  expect(window.asksForWindow(url)).toEqual({ action: 'deny' })
  expect(window.opened).toEqual(outside)
})

it.each(['will-navigate', 'will-redirect'])('the window stays on the vault: %s', (event) => {
  const window = aGuardedWindow()
  expect(window.goesTo(event, 'tavraapp://app/index.html?console')).toBe(true)
  expect(window.opened).toEqual([])
  expect(window.goesTo(event, 'https://example.com/')).toBe(false)
  expect(window.goesTo(event, 'data:text/html,hello')).toBe(false)
  // The data address was stopped as well, but it isn't handed to the browser.
  expect(window.opened).toEqual(['https://example.com/'])
})

it('embeds no other page', () => {
  expect(aGuardedWindow().goesTo('will-attach-webview', '')).toBe(false)
})

it('closes although the page objects', () => {
  // The runtime asks whether to ignore the page.
  expect(aGuardedWindow().goesTo('will-prevent-unload', '')).toBe(false)
})

describe('a page about the vault', () => {
  // openPath reports a failure as its result, not by throwing. An empty text means success, as in
  // the default here.
  function pagesOf(origin: string | null, failure = '') {
    const opened: string[] = []
    const shell = {
      openExternal: async (url: string) => void opened.push(url),
      openPath: async (path: string) => {
        opened.push(path)
        return failure
      },
    }
    return { opened, pages: createInfoPages({ site: '/site', shell, getRemoteOrigin: () => origin }) }
  }

  // The place behind the # goes along to the server but is cut off for the local file, since
  // openPath gets a file path and no address.
  it.each([
    ['of the server that holds the vault', 'https://vault.example', 'https://vault.example/privacy.html#breach-check'],
    ['that came with the app, when the vault is on this computer', null, '/site/privacy.html'],
  ])('is the one %s', async (_whose, origin, address) => {
    const { opened, pages } = pagesOf(origin)
    await pages.open('/privacy.html#breach-check')
    expect(opened).toEqual([address])
  })

  it('is not called open when the system could not open it', async () => {
    await expect(pagesOf(null, 'No application').pages.open('/privacy.html')).rejects.toThrow('No application')
  })
})

describe('permissions', () => {
  // The guard compares these objects by identity, so a second one with the same address counts as
  // another window.
  const contentsAt = (url: string) => ({ getURL: () => url }) as DesktopContents
  const vault = contentsAt('tavraapp://app/index.html')

  // In the last row both sides are null and thus equal. The guard must still refuse, as there is
  // no window.
  it.each([
    ['the vault copies', vault, 'clipboard-sanitized-write', vault, true],
    ['the vault copies in the older way', vault, 'clipboard-write', vault, true],
    ['the vault reads the clipboard', vault, 'clipboard-read', vault, false],
    ['the vault wants the camera', vault, 'media', vault, false],
    ['the vault shows a message', vault, 'notifications', vault, false],
    ['another window copies', contentsAt('tavraapp://app/index.html'), 'clipboard-write', vault, false],
    ['nobody copies', null, 'clipboard-write', null, false],
  ])('%s', (_what, asking, permission, main, isAllowed) => {
    expect(permissionFor(main, asking, permission)).toEqual([isAllowed, isAllowed])
  })

  it('the window copies only while it shows the vault', () => {
    const elsewhere = contentsAt('https://example.com')
    expect(permissionFor(elsewhere, elsewhere, 'clipboard-write')).toEqual([false, false])
  })

  /** Returns what the page gets when it asks, and what it finds when it looks beforehand. */
  function permissionFor(main: DesktopContents | null, asking: DesktopContents | null, permission: string) {
    // Both start undefined, so a handler that never answers can't pass for a refusal.
    let answered: boolean | undefined
    let found: boolean | undefined
    // Calls both permission handlers as soon as they are set, so the two answers are there when
    // installSessionGuards returns.
    const session: DesktopSession = {
      setPermissionRequestHandler: (handler) =>
        handler(asking as DesktopContents, permission, (isGranted) => {
          answered = isGranted
        }),
      setSpellCheckerEnabled() {},
      setSpellCheckerLanguages() {},
      setPermissionCheckHandler: (handler) => {
        found = handler(asking, permission)
      },
    }
    installSessionGuards(session, () => main)
    return [answered, found]
  }
})
