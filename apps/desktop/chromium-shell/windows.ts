/** The windows of the app, as Electron's `BrowserWindow` makes them. */
import { EventEmitter } from 'node:events'
import type { DesktopWindow, Rectangle, WindowOptions } from '../src/runtime/desktop-runtime.ts'
import { Contents, type ContentsParts } from './contents.ts'
import { preparePage } from './open-page.ts'
import { preventable } from './preventable.ts'
import type { PrivateProfile, PrivateProfiles } from './private-profile.ts'

interface WindowParts extends ContentsParts {
  profiles: PrivateProfiles
  /** Returns the bridge script that a window's options name. */
  readBridgeScript(file: string): Promise<string>
  onAllClosed(): void
}

/**
 * Binds the shared parts into a class, so that the app can call `new BrowserWindow(options)` as in
 * Electron. `open` holds the windows not yet destroyed, and `onAllClosed` is called when the last
 * one leaves it.
 */
export function createWindows(parts: WindowParts) {
  const open = new Set<ChromiumWindow>()

  class BrowserWindow extends ChromiumWindow {
    constructor(options: WindowOptions = {}) {
      super(parts, options)
      open.add(this)
      this.on('closed', () => {
        open.delete(this)
        if (open.size === 0) parts.onAllClosed()
      })
    }
  }

  return { BrowserWindow, open }
}

export class ChromiumWindow extends EventEmitter implements DesktopWindow {
  title: string
  readonly webContents: Contents
  #bounds: Rectangle
  #isVisible: boolean
  #isDestroyed = false

  constructor({ readBridgeScript, profiles, ...parts }: WindowParts, options: WindowOptions) {
    super()
    const { title = '', width = 800, height = 600, x = 0, y = 0, show = true, webPreferences = {} } = options
    const { partition, preload, additionalArguments = [] } = webPreferences
    this.title = title
    this.#bounds = { x, y, width, height }
    this.#isVisible = show
    const profile: PrivateProfile | undefined = partition ? profiles.fromPartition(partition) : undefined
    // Reading starts once, here, and `prepare` is handed the promise. Without a preload the script
    // is empty.
    const script = preload === undefined ? Promise.resolve('') : readBridgeScript(preload)
    const argv = [process.execPath, ...additionalArguments]
    this.webContents = new Contents({
      ...parts,
      size: { width, height },
      // For a private window the profile's `prepare`, spread in afterwards, replaces this one, so
      // its page gets neither script nor `argv`.
      prepare: (page, host) => preparePage(page, host, script, argv),
      ...(profile && { browser: profile.browser, prepare: profile.prepare }),
    })
    this.webContents.on('did-navigate', () => this.emit('ready-to-show'))
    this.webContents.on('page-title-updated', (title: string) => {
      if (preventable((event) => this.emit('page-title-updated', event, title))) this.title = title
    })
    if (profile) this.on('closed', () => void profile.close())
    // The page is already gone, but the app may still refuse. Then the page is opened again,
    // unless a `close` listener has hidden the window.
    this.webContents.on('closed-by-person', () => {
      this.close()
      if (!this.#isDestroyed && this.#isVisible) this.webContents.reopen()
    })
  }

  loadURL(address: string) {
    return this.webContents.loadURL(address)
  }

  show() {
    this.#isVisible = true
    this.webContents.reopen()
  }

  hide() {
    this.#isVisible = false
  }

  setTitle(title: string) {
    this.title = title
  }

  focus() {}
  restore() {}
  removeMenu() {}

  isMinimized() {
    return false
  }

  isVisible() {
    return this.#isVisible
  }

  isDestroyed() {
    return this.#isDestroyed
  }

  getBounds() {
    return { ...this.#bounds }
  }

  /** What a person does who moves the window. */
  moveTo(bounds: Partial<Rectangle>) {
    // Sides left out keep their value: `{ width: 500 }` on 800 by 600 at 0, 0 gives 500 by 600 at
    // 0, 0. Both events follow, whichever side changed.
    this.#bounds = { ...this.#bounds, ...bounds }
    this.webContents.resize(this.#bounds)
    this.emit('move')
    this.emit('resize')
  }

  close() {
    if (preventable((event) => this.emit('close', event))) this.destroy()
  }

  /**
   * Asks nobody, unlike `close`. The contents must be told to end before `endObject` replaces
   * their methods with throwing ones. `closed` can still be emitted last, because `emit` comes
   * from `EventEmitter` and isn't replaced. Its listeners already meet a destroyed window.
   */
  destroy() {
    this.#isDestroyed = true
    void this.webContents.destroy()
    endObject(this.webContents, Contents)
    endObject(this, ChromiumWindow)
    this.emit('closed')
  }
}

/** As in Electron, it can only be asked from now on whether it is destroyed. A test would otherwise miss that the app fails. */
function endObject(object: object, { prototype }: { prototype: object }) {
  function value() {
    throw new TypeError('Object has been destroyed')
  }
  // Takes only the names that the given class declares itself. The throwing versions are set on
  // the one object and hide the prototype's, so other windows keep working.
  const methods = Object.getOwnPropertyNames(prototype).filter((name) => !['constructor', 'isDestroyed'].includes(name))
  for (const name of methods) Object.defineProperty(object, name, { value })
}
