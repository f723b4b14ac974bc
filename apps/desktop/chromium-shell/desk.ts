/** What is around the windows: tray, menus, shortcuts, message boxes, the clipboard and the state of the computer. */
import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type {
  DesktopMenu,
  DesktopRuntime,
  DesktopTray,
  MenuItemConstructorOptions,
} from '../src/runtime/desktop-runtime.ts'

type Parts = 'Tray' | 'Menu' | 'globalShortcut' | 'powerMonitor' | 'shell' | 'dialog' | 'clipboard'

interface DeskOptions {
  /** Whether nobody but a test looks on. Otherwise links really open. */
  headless: boolean
  /** Does what a menu item without code of its own stands for. */
  runRole(role: string): void
  /** Whether the app has waited until it may use everything. */
  isReady(): boolean
}

/**
 * Gives back two sides of the same state. The app calls `runtime`, and `person` plays the user: it
 * reads what was opened or shown and sets off menus, shortcuts and power events. Both close over
 * the variables below, so a change on one side shows at once on the other.
 */
export function createDesk({ headless, runRole, isReady }: DeskOptions) {
  const opened: string[] = []
  const dialogs: string[] = []
  const shortcuts = new Map<string, () => void>()
  // `runtime.powerMonitor` is this same emitter with two methods added, so what `person` emits
  // reaches the listeners of the app.
  const power = new EventEmitter()
  let idleSeconds = 0
  let copied = ''
  let appMenu: DesktopMenu | null = null
  let trayMenu: DesktopMenu | null = null

  function open(target: string) {
    // Noted in either mode, before the system is asked, so the list holds the target even when no
    // opener starts.
    opened.push(target)
    if (!headless) openWithSystem(target)
  }

  function showMessage(...lines: (string | undefined)[]) {
    // Drops missing and empty lines: a message without a detail gives one line, with no line break
    // after it.
    const text = lines.filter(Boolean).join('\n')
    dialogs.push(text)
    if (!headless) console.log(text)
  }

  class Tray extends EventEmitter implements DesktopTray {
    constructor(_icon: string) {
      super()
    }
    setToolTip() {}
    setContextMenu(menu: DesktopMenu | null) {
      trayMenu = menu
    }
    destroy() {
      trayMenu = null
    }
  }

  const runtime: Pick<DesktopRuntime, Parts> = {
    Tray,
    Menu: {
      buildFromTemplate: (items) => ({ items }),
      setApplicationMenu(menu) {
        appMenu = menu
      },
    },
    globalShortcut: {
      register(keys, run) {
        shortcuts.set(plainKeys(keys), run)
        return true
      },
      unregisterAll() {
        // Electron throws here too, so a call that comes too early fails in the same way.
        if (!isReady()) throw new Error('globalShortcut cannot be used before the app is ready')
        shortcuts.clear()
      },
    },
    powerMonitor: Object.assign(power, {
      getSystemIdleTime: () => idleSeconds,
      getSystemIdleState: () => 'unknown' as const,
    }),
    shell: {
      openExternal: async (url) => open(url),
      async openPath(path) {
        open(path)
        return ''
      },
    },
    dialog: {
      showErrorBox: showMessage,
      async showMessageBox(...args: unknown[]) {
        // Electron allows a window before the options, so the options are the last argument either
        // way.
        const { message, detail } = args.at(-1) as { message: string; detail?: string }
        showMessage(message, detail)
        // Nobody is asked: the answer is at once the button with index 0.
        return { response: 0, checkboxChecked: false }
      },
    },
    clipboard: {
      readText: async () => copied,
      async writeText(text) {
        copied = text
      },
    },
  }

  function choose(menu: DesktopMenu | null, label: string) {
    // Searches submenus too. With equal labels the first in menu order wins.
    const item = allItems(menu?.items ?? []).find((each) => each.label === label)
    if (!item) throw new Error(`No menu item is called ${label}.`)
    if (item.click) item.click(item as never, undefined, {} as never)
    else runRole(String(item.role))
  }

  const person = {
    opened,
    dialogs,
    clipboard: runtime.clipboard,
    trayMenu: (label: string) => choose(trayMenu, label),
    appMenu: (label: string) => choose(appMenu, label),
    shortcut(keys: string) {
      const run = shortcuts.get(plainKeys(keys))
      if (!run) throw new Error(`Nothing listens to ${keys}.`)
      run()
    },
    idle(seconds: number) {
      idleSeconds = seconds
    },
    lockScreen: () => void power.emit('lock-screen'),
    suspend: () => void power.emit('suspend'),
  }

  return { runtime, person }
}

function allItems(items: readonly MenuItemConstructorOptions[]): MenuItemConstructorOptions[] {
  // Puts an item before those of its submenu: File [Open, Quit], Edit becomes File, Open, Quit,
  // Edit.
  return items.flatMap((item) => [item, ...(Array.isArray(item.submenu) ? allItems(item.submenu) : [])])
}

/**
 * Used for registering and for pressing, so that both spellings meet in one key: CmdOrCtrl+K is
 * stored as CommandOrControl+K.
 */
const plainKeys = (keys: string) => keys.replace('CmdOrCtrl', 'CommandOrControl')

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'open', win32: 'explorer' }

function openWithSystem(target: string) {
  const opener = spawn(OPENERS[process.platform] ?? 'xdg-open', [target], { stdio: 'ignore', detached: true })
  // Without a listener, an opener that is not installed would end the whole program with an
  // uncaught error.
  opener.on('error', () => console.error('The system could not open a link.'))
  // Together with `detached` and the ignored streams, this lets the program exit while the opener
  // still runs.
  opener.unref()
}
