/*
 * Builds the application menu from a template and hands it to the runtime. Items with a role get
 * their behaviour from Electron, while the others call the functions passed in. The window is
 * looked up at each click, so the menu outlives any single window. Failures of the message and of
 * the privacy policy end in the console, since nobody waits for a click's result.
 */
import type { DesktopRuntime, MenuItemConstructorOptions } from '../runtime/desktop-runtime.ts'
import { type MenuWindow, showMessage } from './show-message.ts'

interface AppMenuOptions {
  runtime: Pick<DesktopRuntime, 'app' | 'Menu' | 'dialog'>
  /**
   * While this gives null, "New item" does nothing, and the message about the version stands on no
   * window.
   */
  window: () => MenuWindow | null
  lock: () => void
  openPrivacy: () => Promise<unknown>
  isDevelopment: boolean
  icon: string
}

export function installMenu({ runtime, window, lock, openPrivacy, isDevelopment, icon }: AppMenuOptions): void {
  const { app, Menu, dialog } = runtime

  function addItem() {
    // On macOS the menu is there while the window is hidden.
    window()?.focus()
    window()?.send('tavra-desktop-new-item')
  }

  function showAbout() {
    showMessage(dialog, window(), {
      type: 'info',
      title: 'About Orvane Tavra',
      message: `Orvane Tavra ${app.getVersion()}`,
      icon,
    }).catch(() => console.error('The message about this version could not be shown.'))
  }

  function showPrivacy() {
    openPrivacy().catch(() => console.error('The system could not open the privacy policy.'))
  }

  // An empty list leaves no gap when it is spread into the View menu. The same holds for the Mac's
  // menu below.
  const reload: MenuItemConstructorOptions[] = isDevelopment ? [{ role: 'reload' }] : []
  // A Mac puts the app's name on the first menu, whatever that is called here.
  const ofMac: MenuItemConstructorOptions[] = process.platform === 'darwin' ? [{ role: 'appMenu' }] : []
  const menu = Menu.buildFromTemplate([
    ...ofMac,
    {
      label: 'File',
      submenu: [
        { label: 'New item', accelerator: 'CmdOrCtrl+N', click: addItem },
        { label: 'Lock now', accelerator: 'CmdOrCtrl+Shift+L', click: () => lock() },
        { label: 'Close window', role: 'close' },
        { type: 'separator' },
        { label: 'Quit', role: 'quit' },
      ],
    },
    {
      label: 'Edit',
      submenu: [
        { role: 'undo' },
        { role: 'redo' },
        { type: 'separator' },
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        { label: 'Select all', role: 'selectAll' },
      ],
    },
    {
      label: 'View',
      submenu: [...reload, { role: 'zoomIn' }, { role: 'zoomOut' }, { role: 'resetZoom' }],
    },
    {
      label: 'Help',
      submenu: [
        { label: 'About Orvane Tavra', click: showAbout },
        { label: 'Privacy Policy', click: showPrivacy },
      ],
    },
  ])
  // Takes the place of Electron's default menu. On macOS the shortcuts for copying and pasting
  // work through menu items, so the Edit roles have to be in the template.
  Menu.setApplicationMenu(menu)
}
