import { describe, expect, it, vi } from 'vitest'
import type { DesktopRuntime, DesktopTray, MenuItemConstructorOptions } from '../runtime/desktop-runtime.ts'
import { installMenu } from './app-menu.ts'
import { createTray } from './tray.ts'

/** Keeps the menus that are built, and clicks in them. */
function aMenuBar() {
  const items: MenuItemConstructorOptions[] = []
  const Menu: DesktopRuntime['Menu'] = {
    buildFromTemplate(template) {
      items.push(...template.flatMap((item) => (Array.isArray(item.submenu) ? item.submenu : [item])))
      return { items: template }
    },
    setApplicationMenu: vi.fn(),
  }
  const named = (label: string) => items.find((item) => item.label === label)
  const clicks = (label: string) => (named(label)?.click as () => void)()
  return { Menu, items, named, clicks }
}

describe('the tray', () => {
  it('offers what works without the window', () => {
    const { Menu, items, clicks } = aMenuBar()
    const done: string[] = []
    const does = (what: string) => () => void done.push(what)
    class Tray implements DesktopTray {
      setToolTip = vi.fn()
      setContextMenu = vi.fn()
      destroy() {}
      on = (event: string, listener: () => void) => event === 'double-click' && listener()
    }
    const tray = createTray({
      runtime: { Tray, Menu },
      icon: 'icon.png',
      open: does('open'),
      lock: does('lock'),
      setUpCompanion: async () => does('set up')(),
      quit: does('quit'),
    })

    expect(items.map(({ label, type }) => label ?? type)).toEqual([
      'Open',
      'Lock now',
      'separator',
      'Set up browser companion',
      'separator',
      'Quit',
    ])
    for (const label of ['Open', 'Lock now', 'Set up browser companion', 'Quit']) clicks(label)
    expect(done).toEqual(['open', 'open', 'lock', 'set up', 'quit'])
    expect(tray?.setContextMenu).toHaveBeenCalledOnce()
  })

  it('may be missing: the app goes on', () => {
    const error = vi.spyOn(console, 'error').mockImplementation(() => {})
    class Tray { constructor() { throw new Error('no tray') } }
  })
})
