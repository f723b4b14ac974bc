/**
 * Runs the desktop app over an installed Chromium: `runtime` offers what the app needs of Electron, and `person` does what
 * a person or the computer would do.
 */
import { EventEmitter, once } from 'node:events'
import { basename } from 'node:path'
import type { Page } from 'playwright'
import desktop from '../package.json' with { type: 'json' }
import type { BridgeScript } from '../src/bridge-scripts/bridge-script-path.ts'
import { bundleBridgeScript } from '../src/bridge-scripts/bundle-bridge-script.ts'
import type { DesktopApp, DesktopRuntime, Rectangle } from '../src/runtime/desktop-runtime.ts'
import { createBrowser } from './browser.ts'
import { createChannels } from './channels.ts'
import { createDesk } from './desk.ts'
import { createNetwork } from './network.ts'
import { createPermissions } from './permissions.ts'
import { preventable } from './preventable.ts'
import { openSingleInstance } from './single-instance.ts'
import { createWindows } from './windows.ts'

export interface ChromiumShellOptions {
  /** The person's folder, and the one in which the app keeps its data. */
  home: string
  dataFolder: string
  headless?: boolean
  /** With which the app was started. */
  args?: string[]
  displays?: Rectangle[]
  /** Returns the script that a window's `preload` names. It is bundled anew, so that no stale build is used. */
  readBridgeScript?: (file: string) => Promise<string>
}

export type ChromiumShell = Awaited<ReturnType<typeof createChromiumShell>>

export async function createChromiumShell(options: ChromiumShellOptions) {
  const { home, dataFolder, headless = true, args = process.argv, readBridgeScript = bundle } = options
  const { displays = [{ x: 0, y: 0, width: 1920, height: 1080 }] } = options
  const events = new EventEmitter()
  let isQuitting = false
  let closing: Promise<void> | undefined

  const instance = await openSingleInstance(dataFolder, (others) => tell('second-instance', others))
  const browser = createBrowser({ dataFolder, headless })
  const channels = createChannels()
  const network = createNetwork()
  const desk = createDesk(runRole)
  const permissions = createPermissions(desk.runtime.clipboard)
  const windows = createWindows({
    browser,
    channels,
    network,
    permissions,
    readBridgeScript,
    onAllClosed: () => isQuitting || quit(),
  })

  const tell = (name: string, ...details: unknown[]) => preventable((event) => events.emit(name, event, ...details))

  function quit() {
    isQuitting = tell('before-quit')
    if (!isQuitting) return
    for (const window of [...windows.open]) {
      window.close()
      if (!window.isDestroyed()) {
        isQuitting = false
        return
      }
    }
    if (tell('will-quit')) void close()
  }

  function close() {
    closing ??= closeAll()
    return closing
  }

  async function closeAll() {
    isQuitting = true
    for (const window of [...windows.open]) window.destroy()
    await browser.close()
    instance.close()
    events.emit('exit')
  }

  function runRole(role: string) {
    if (role === 'quit') quit()
    else if (role === 'close') [...windows.open].at(-1)?.close()
    else throw new Error(`The menu's ${role} does nothing here.`)
  }

  const app: DesktopApp = {
    isPackaged: false,
    setName() {},
    getVersion: () => desktop.version,
    getPath(name) {
      if (name === 'home') return home
      if (name === 'userData') return dataFolder
      throw new Error(`The app has no ${name} folder here.`)
    },
    whenReady: async () => {},
    requestSingleInstanceLock: () => instance.request(args),
    setAsDefaultProtocolClient: () => true,
    on: (name: string, listener: (...details: never[]) => void) => events.on(name, listener as () => void),
    quit,
    exit: () => void close(),
  }

  const runtime: DesktopRuntime = {
    ...desk.runtime,
    app,
    protocol: network.protocol,
    net: network.net,
    BrowserWindow: windows.BrowserWindow,
    screen: { getAllDisplays: () => displays.map((workArea) => ({ workArea })) },
    ipcMain: channels.ipcMain,
    session: { defaultSession: permissions.session },
  }

  const findWindow = (title: string) => [...windows.open].find((window) => window.title === title)

  const person = {
    ...desk.person,
    openLink: (url: string) => void tell('second-instance', [process.execPath, url]),
    moveWindow: (title: string, bounds: Partial<Rectangle>) => findWindow(title)?.moveTo(bounds),
    windows: () =>
      [...windows.open].map((window) => ({
        title: window.title,
        visible: window.isVisible(),
        bounds: window.getBounds(),
      })),
    quit,
  }

  /** Returns the page of the window with this title, as soon as it shows something. */
  async function page(title: string): Promise<Page> {
    for (;;) {
      const shown = findWindow(title)?.webContents.page
      if (shown) return shown
      await new Promise((resolve) => setTimeout(resolve, 5))
    }
  }

  return { runtime, person, page, close, exited: once(events, 'exit') }
}

const bundle = (file: string) => bundleBridgeScript(basename(file, '.cjs') as BridgeScript)
