/**
 * Runs the desktop app over an installed Chromium: `runtime` offers what the app needs of Electron, and `person` does what
 * a person or the computer would do.
 */
import { EventEmitter } from 'node:events'
import { basename } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import type { Page } from 'playwright'
import desktop from '../package.json' with { type: 'json' }
import type { BridgeScript } from '../src/bridge-scripts/bridge-script-path.ts'
import { bundleBridgeScript } from '../src/bridge-scripts/bundle-bridge-script.ts'
import type { DesktopApp, DesktopRuntime, Rectangle } from '../src/runtime/desktop-runtime.ts'
import { createBrowser } from './browser.ts'
import { createChannels } from './channels.ts'
import { createClipboard } from './clipboard.ts'
import { createDesk } from './desk.ts'
import { createNetwork } from './network.ts'
import { createPermissions } from './permissions.ts'
import { preventable } from './preventable.ts'
import { createPrivateProfiles } from './private-profile.ts'
import { createWindows } from './windows.ts'

/** How long a window may take to show something. */
const PATIENCE_MS = 30_000

export interface ChromiumShellOptions {
  /** The person's folder, and the one in which the app keeps its data. */
  home: string
  dataFolder: string
  headless?: boolean
  displays?: Rectangle[]
  /** Returns the script that a window's `preload` names. It is bundled anew, so that no stale build is used. */
  readBridgeScript?: (file: string) => Promise<string>
}

export type ChromiumShell = ReturnType<typeof createChromiumShell>

export function createChromiumShell(options: ChromiumShellOptions) {
  const { home, dataFolder, headless = true, readBridgeScript = bundle } = options
  const { displays = [{ x: 0, y: 0, width: 1920, height: 1080 }] } = options
  const events = new EventEmitter()
  const exited = Promise.withResolvers<void>()
  let isReady = false
  let isQuitting = false
  let closing: Promise<void> | undefined

  const browser = createBrowser({ dataFolder, headless })
  const channels = createChannels()
  const network = createNetwork()
  const desk = createDesk({ headless, runRole, isReady: () => isReady })
  const permissions = createPermissions(desk.runtime.clipboard)
  const profiles = createPrivateProfiles({ headless })
  const parts = { browser, channels, network, permissions, profiles, readBridgeScript }
  const windows = createWindows({ ...parts, onAllClosed: quit })

  /** Returns whether the app lets it happen. */
  function raise(name: string, ...details: unknown[]) {
    return preventable((event) => events.emit(name, event, ...details))
  }

  async function quit() {
    if (isQuitting) return
    isQuitting = raise('before-quit')
    if (!isQuitting) return
    // As in Electron, a page still does what the app has just asked of it.
    await Promise.all(Array.from(windows.open, ({ webContents }) => webContents.finishTalk()))
    if (closing) return
    isQuitting = closeWindows() && raise('will-quit')
    if (isQuitting) void close()
  }

  function closeWindows() {
    return [...windows.open].every((window) => {
      window.close()
      return window.isDestroyed()
    })
  }

  /** Ends all that belongs to the app, and nothing else of this process. */
  function close() {
    closing ??= closeAll()
    return closing
  }

  async function closeAll() {
    isQuitting = true
    try {
      for (const window of windows.open) window.destroy()
    } finally {
      await Promise.all([browser.close(), profiles.close()])
      exited.resolve()
    }
  }

  const findWindow = (title: string) => [...windows.open].find((window) => window.title === title)

  function runRole(role: string) {
    const inFront = [...windows.open].at(-1)
    if (role === 'quit') void quit()
    else if (role === 'close') inFront?.close()
    else if (role === 'reload') inFront?.webContents.reload()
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
    async whenReady() {
      isReady = true
    },
    // The app itself claims its data folder, which is enough here.
    requestSingleInstanceLock: () => true,
    setAsDefaultProtocolClient: () => true,
    on: (name: string, listener: (...details: never[]) => void) => events.on(name, listener as () => void),
    quit,
    exit: () => void close(),
  }

  const shownPage = () => [...windows.open].find(({ webContents }) => webContents.page)?.webContents.page

  /** A browser that nobody sees has a clipboard of its own, which ends with it. */
  async function copyUnseen(text: string) {
    await desk.runtime.clipboard.writeText(text)
    await shownPage()
      ?.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`)
      .catch(() => {})
  }

  const runtime: DesktopRuntime = {
    ...desk.runtime,
    clipboard: headless ? { ...desk.runtime.clipboard, writeText: copyUnseen } : createClipboard(shownPage),
    app,
    protocol: network.protocol,
    net: network.net,
    BrowserWindow: windows.BrowserWindow,
    screen: { getAllDisplays: () => displays.map((workArea) => ({ workArea })) },
    ipcMain: channels.ipcMain,
    session: {
      defaultSession: permissions.session,
      fromPartition: (partition) => profiles.fromPartition(partition).session,
    },
  }

  const person = {
    ...desk.person,
    openLink: (url: string) => void raise('second-instance', [process.execPath, url]),
    moveWindow: (title: string, bounds: Partial<Rectangle>) => findWindow(title)?.moveTo(bounds),
    windows: () =>
      [...windows.open].map((window) => ({
        title: window.title,
        visible: window.isVisible(),
        bounds: window.getBounds(),
      })),
    quit,
  }

  /** Returns the page that the window with this title shows, once there is one. */
  async function page(title: string): Promise<Page> {
    for (let waited = 0; waited < PATIENCE_MS && !closing; waited += 5) {
      const shown = findWindow(title)?.webContents.page
      if (shown) return shown
      await setTimeout(5)
    }
    throw new Error(`No window called ${title} shows a page.`)
  }

  return { runtime, person, page, close, exited: exited.promise }
}

const bundle = (file: string) => bundleBridgeScript(basename(file, '.cjs') as BridgeScript)
