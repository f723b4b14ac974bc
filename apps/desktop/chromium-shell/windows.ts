/** The windows of the app, as Electron's `BrowserWindow` makes them. */
import { EventEmitter } from 'node:events'
import type { DesktopWindow, Rectangle, WindowOptions } from '../src/runtime/desktop-runtime.ts'
import { Contents, type ContentsParts } from './contents.ts'
import { preventable } from './preventable.ts'

interface WindowParts extends ContentsParts {
  /** Returns the bridge script that a window's options name. */
  readBridgeScript(file: string): Promise<string>
  onAllClosed(): void
}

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
  readonly title: string
  readonly webContents: Contents
  #bounds: Rectangle
  #isVisible: boolean
  #isDestroyed = false

  constructor({ readBridgeScript, ...parts }: WindowParts, options: WindowOptions) {
    super()
    const { title = '', width = 800, height = 600, x = 0, y = 0, show = true, webPreferences = {} } = options
    const { preload, additionalArguments = [] } = webPreferences
    this.title = title
    this.#bounds = { x, y, width, height }
    this.#isVisible = show
    this.webContents = new Contents({
      ...parts,
      size: { width, height },
      script: preload === undefined ? Promise.resolve('') : readBridgeScript(preload),
      argv: [process.execPath, ...additionalArguments],
    })
    this.webContents.on('did-navigate', () => this.emit('ready-to-show'))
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
    this.#bounds = { ...this.#bounds, ...bounds }
    this.webContents.resize(this.#bounds)
    this.emit('move')
    this.emit('resize')
  }

  close() {
    if (preventable((event) => this.emit('close', event))) this.destroy()
  }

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
  const methods = Object.getOwnPropertyNames(prototype).filter((name) => !['constructor', 'isDestroyed'].includes(name))
  for (const name of methods) Object.defineProperty(object, name, { value })
}
