/**
 * What a window shows, as Electron's `webContents`.
 *
 * Behind it stands a page of the browser. When that has crashed, or a person has closed it, the next load puts another page
 * in its place. So the app keeps one object for as long as its window lives.
 */
import { EventEmitter, once } from 'node:events'
import { setTimeout } from 'node:timers/promises'
import type { Page } from 'playwright'
import type { DesktopContents, Sender, SiteContents } from '../src/runtime/desktop-runtime.ts'
import type { Browser, Size } from './browser.ts'
import type { Channels } from './channels.ts'
import type { Network } from './network.ts'
import type { OpenPage, PageHost, Target } from './open-page.ts'
import type { Permissions } from './permissions.ts'
import { preventable } from './preventable.ts'
import { toShown } from './private-address.ts'
import { createPacking } from './worlds.ts'

const TALK_MS = 1000

/** Chromium's code for a load without a page. */
const FAILED = -2

export interface ContentsParts {
  browser: Pick<Browser, 'openPage' | 'resize'>
  channels: Channels
  network: Network
  permissions: Permissions
}

interface ContentsOptions extends ContentsParts {
  size: Size
  prepare(page: Page, host: PageHost): Promise<OpenPage>
}

type WindowOpenHandler = Parameters<DesktopContents['setWindowOpenHandler']>[0]

const { pack, unpack } = createPacking()

export class Contents extends EventEmitter implements DesktopContents, SiteContents {
  mainFrame = { url: '' }
  readonly navigationHistory = { clear: () => this.#open?.clearHistory() }
  /** What a test drives: there as soon as something has been loaded. */
  page: Page | undefined
  #options: ContentsOptions
  #opening: Promise<OpenPage> | undefined
  #open: OpenPage | undefined
  /** Complete when the page has dealt with all that it was sent, and the app with all that the page has sent. */
  #pageIsDone: Promise<unknown> | undefined
  #appIsDone: Promise<unknown> | undefined
  #gone: Page | undefined
  #isLoading = false
  #isClosed = false
  #isDestroyed = false
  #onWindowOpen: WindowOpenHandler | undefined

  constructor(options: ContentsOptions) {
    super()
    this.#options = options
    // The browser starts while the app prepares the window. Whoever loads something learns of a failure.
    this.#ensurePage().catch(() => {})
  }

  #ensurePage(): Promise<OpenPage> {
    this.#opening ??= this.#openPage().catch((error) => {
      // The next load tries again.
      this.#opening = undefined
      throw error
    })
    return this.#opening
  }

  async #openPage(): Promise<OpenPage> {
    this.#isClosed = false
    const { browser, size, prepare } = this.#options
    const page = await browser.openPage(size)
    page.on('crash', () => {
      this.#forget(page)
      this.emit('render-process-gone')
    })
    page.on('close', () => {
      if (this.page !== page || this.#isDestroyed) return
      this.#forget(page)
      this.#isClosed = true
      // The app learns that nothing is open there any more.
      this.#navigate('did-start-navigation', { url: this.getURL(), isMainFrame: true, isSameDocument: false })
      this.emit('closed-by-person')
    })
    // Only now, since a browser that people see ends with its last page.
    await this.#gone?.close()
    this.#open = await prepare(page, this.#host(page))
    return this.#open
  }

  #forget(page: Page) {
    this.#gone = page
    this.#open = undefined
    this.#opening = undefined
    this.page = undefined
    this.#setLoading(false)
  }

  #setLoading(isLoading: boolean) {
    const isOver = this.#isLoading && !isLoading
    this.#isLoading = isLoading
    if (isOver) this.emit('did-stop-loading')
  }

  #host(page: Page): PageHost {
    return {
      network: this.#options.network,
      onNavigation: (name, target) => this.#navigate(name, target),
      onWindowOpen: (url) => void this.#onWindowOpen?.({ url } as Parameters<WindowOpenHandler>[0]),
      onDocument: (url) => {
        this.mainFrame = { url }
        this.page = page
        this.emit('did-navigate')
      },
      onFailure: (url) => {
        this.mainFrame = { url }
        this.page = page
        this.emit('did-fail-load', {}, FAILED, 'ERR_FAILED', url, true)
      },
      onLoading: (isLoading) => this.#setLoading(isLoading),
      onTitle: (title) => void this.emit('page-title-updated', title),
      onAddress: (url) => {
        this.mainFrame.url = url
      },
      onMessage: (text, answer) => {
        this.#appIsDone = Promise.all([this.#receive(text, answer), this.#appIsDone]).then(() => {})
      },
    }
  }

  #navigate(name: string, target: Target) {
    return preventable((event) => this.emit(name, { ...event, ...target }))
  }

  async #receive(text: string, answer: (text: string) => void) {
    const { channels, permissions } = this.#options
    const [kind, id, channel, packed] = JSON.parse(text)
    const args = unpack(packed) as unknown[]
    if (kind === 'send') channels.send(this.#sender(), channel, args)
    else if (kind === 'invoke') {
      const [error, result] = await channels.invoke(this.#sender(), channel, args)
      answer(JSON.stringify(['answer', id, error, result]))
    } else {
      const decision = await permissions.ask(this, channel, args[0])
      if (decision) await this.#open?.setPermission(decision.name, decision.isGranted)
      answer(JSON.stringify(['answer', id, null, null]))
    }
  }

  #sender(): Sender {
    const contents = this
    const frame = this.mainFrame
    return {
      sender: this,
      get senderFrame() {
        return contents.mainFrame === frame ? frame : null
      },
    }
  }

  send(channel: string, ...args: unknown[]) {
    this.#pageIsDone = this.#open?.post(JSON.stringify(['message', channel, pack(args)]))
  }

  /** Gives the page a moment for what the app has just asked of it. */
  async finishTalk() {
    const finished = Promise.resolve(this.#pageIsDone).then(() => this.#appIsDone)
    await Promise.race([finished, setTimeout(TALK_MS, undefined, { ref: false })])
  }

  loadURL(address: string): Promise<void> {
    const loading = this.#ensurePage().then(async ({ page }) => {
      await page.goto(toShown(address), { timeout: 0, waitUntil: 'commit' })
      // A page that is kept from going on elsewhere while it loads never reaches its end.
      await Promise.race([page.waitForLoadState('load', { timeout: 0 }), this.#stopsLoading()])
    })
    // As in Electron, nobody has to look.
    loading.catch(() => {})
    return loading
  }

  reload() {
    if (this.#open) this.#open.page.reload({ timeout: 0 }).catch(() => {})
    else void this.loadURL(this.mainFrame.url)
  }

  /** Brings back what a person has closed. */
  reopen() {
    if (this.#isClosed) this.reload()
  }

  isLoading() {
    return this.#isLoading
  }

  async #stopsLoading() {
    if (this.#isLoading) await once(this, 'did-stop-loading')
  }

  stop() {
    this.#open?.stop()
  }

  async executeJavaScriptInIsolatedWorld(world: number, scripts: { code: string }[]): Promise<unknown> {
    // As in Electron, which also tells nothing of a script that fails.
    await this.#stopsLoading()
    return this.#open?.runIn(String(world), scripts.map(({ code }) => code).join('\n'))
  }

  /** A private profile's browser has been started with it. */
  setWebRTCIPHandlingPolicy() {}

  forcefullyCrashRenderer() {
    this.#open?.crash()
  }

  getURL() {
    return this.mainFrame.url
  }

  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.#onWindowOpen = handler
  }

  isDestroyed() {
    return this.#isDestroyed
  }

  /** What a person does who changes the size of the window. */
  resize(size: Size) {
    this.#options.size = size
    if (this.page) this.#options.browser.resize(this.page, size).catch(() => {})
  }

  async destroy() {
    this.#isDestroyed = true
    // As in Electron, the app hears nothing more of it.
    this.removeAllListeners()
    const open = await this.#opening?.catch(() => undefined)
    await Promise.all([open?.page.close(), this.#gone?.close()]).catch(() => {})
  }
}
