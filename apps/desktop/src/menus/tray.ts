import type { DesktopRuntime, DesktopTray } from '../runtime/desktop-runtime.ts'

interface TrayOptions {
  runtime: Pick<DesktopRuntime, 'Tray' | 'Menu'>
  icon: string
  open: () => void
  lock: () => void
  setUpCompanion: () => Promise<void>
  quit: () => void
}

/**
 * Shows the tray icon, or returns null if the system has no place for one: a second start of the app opens its window too.
 *
 * The icon disappears once nothing refers to the returned tray any more.
 */
export function createTray({ runtime, icon, open, lock, setUpCompanion, quit }: TrayOptions): DesktopTray | null {
  try {
    const tray = new runtime.Tray(icon)
    tray.setToolTip('Orvane Tavra')
    tray.on('double-click', open)
    tray.setContextMenu(
      runtime.Menu.buildFromTemplate([
        { label: 'Open', click: () => open() },
        { label: 'Lock now', click: () => lock() },
        { type: 'separator' },
        { label: 'Set up browser companion', click: () => void setUpCompanion() },
        { type: 'separator' },
        { label: 'Quit', click: () => quit() },
      ]),
    )
    return tray
  } catch (error) {
    console.error('There is no tray icon:', (error as Error).message)
    return null
  }
}
