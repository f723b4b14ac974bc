/*
 * Tests the tray and the application menu without Electron. The helper installs the menu on a fake
 * runtime that keeps the template, and one shared list records focus, channel messages, dialogs
 * and locks in the order they happen. Tests then choose an item by its label and compare that
 * list, or look at the template itself.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import type { DesktopRuntime, MenuItemConstructorOptions } from '../runtime/desktop-runtime.ts'
import { installMenu } from './app-menu.ts'
import { createTray } from './tray.ts'

it('an app for which the system has no tray goes on', () => {
  const reported = vi.spyOn(console, 'error').mockReturnValue()
  class Tray {
    constructor() {
      throw new Error('there is no tray')
    }
  }
  // The empty menu is enough, since the tray's constructor throws before a menu is built.
  const runtime = { Tray, Menu: {} } as unknown as DesktopRuntime
  const nothing = () => {}
  const options = { icon: '', open: nothing, lock: nothing, setUpCompanion: async () => {}, quit: nothing }
  expect(createTray({ runtime, ...options })).toBeNull()
  expect(reported).toHaveBeenCalledOnce()
})

/** Installs the app's menu. Returns what is in it, and what happened in which order. */
function aMenu(isDevelopment = false) {
  const menus: MenuItemConstructorOptions[] = []
  const done: unknown[] = []
  const parent = { isDestroyed: () => false, isVisible: () => true }
  const runtime = {
    app: { getVersion: () => '1.2.3' },
    Menu: {
      // Returns a number in place of a menu, which does no harm here because the fake
      // `setApplicationMenu` ignores it.
      buildFromTemplate: (template: MenuItemConstructorOptions[]) => menus.push(...template),
      setApplicationMenu: () => {},
    },
    dialog: { showMessageBox: async (...args: unknown[]) => void done.push(args) },
  } as unknown as DesktopRuntime
  installMenu({
    runtime,
    window: () => ({ window: parent, focus: () => done.push('focus'), send: (channel) => done.push(channel) }),
    lock: () => done.push('lock'),
    openPrivacy: () => Promise.reject(new Error('no browser')),
    isDevelopment,
    icon: 'icon.png',
  })
  // The Mac's app menu has a role and no submenu, hence the default.
  const items = menus.flatMap(({ submenu = [] }) => submenu as MenuItemConstructorOptions[])
  // Works for items with a `click` of their own. Those with just a role have none, and choosing
  // them would throw.
  const choose = (label: string) => (items.find((item) => item.label === label)!.click as () => void)()
  return { menus, items, done, parent, choose }
}

it('a new item is asked for in the window that the person sees', () => {
  const { choose, done } = aMenu()
  choose('New item')
  expect(done).toEqual(['focus', 'tavra-desktop-new-item'])
})

it('the message about the version stands on the window', () => {
  const { choose, done, parent } = aMenu()
  choose('About Orvane Tavra')
  const message = { type: 'info', title: 'About Orvane Tavra', message: 'Orvane Tavra 1.2.3', icon: 'icon.png' }
  // Needs no waiting: the code runs from the click up to the dialog without a pause. The parent
  // comes first because the fake window isn't destroyed.
  expect(done).toEqual(['focus', [parent, message]])
})

it('a privacy policy that does not open ends nothing', async () => {
  const reported = vi.spyOn(console, 'error').mockReturnValue()
  aMenu().choose('Privacy Policy')
  // The click doesn't hand back its promise, and the rejection is reported a little later, so the
  // test has to poll.
  await expect.poll(() => reported).toHaveBeenCalledWith('The system could not open the privacy policy.')
})

it.each([true, false])('the page can be loaded again from the menu only in development: %s', (isDevelopment) => {
  expect(aMenu(isDevelopment).items.some(({ role }) => role === 'reload')).toBe(isDevelopment)
})

it('the File menu is there on a Mac too, which names the first menu after the app', () => {
  // The platform is read when the menu is installed, not when the module loads, so replacing it
  // here takes effect.
  vi.stubGlobal('process', { ...process, platform: 'darwin' })
  onTestFinished(() => void vi.unstubAllGlobals())
  expect(aMenu().menus.slice(0, 2)).toMatchObject([{ role: 'appMenu' }, { label: 'File' }])
})
