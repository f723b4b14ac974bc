/**
 * What a window shows.
 *
 * Behind it stands a page of the browser. When that page has crashed, the next load opens another one in its place, so the
 * app keeps one object for as long as its window lives.
 */
import { EventEmitter } from 'node:events'
import type { CDPSession, Page } from 'playwright'
import { APP_ORIGIN } from '../src/app-scheme/app-url.ts'
import type { DesktopContents, DesktopFrame, Navigation, Preventable, Sender } from '../src/runtime/desktop-runtime.ts'
import type { Browser, Size } from './browser.ts'
import type { Channels } from './channels.ts'
import type { Network } from './network.ts'
import { SHOWN_ADDRESSES, toPrivate, toShown } from './private-address.ts'
import { createPacking, joinWorlds, openBridgeWorld, openPageWorld } from './worlds.ts'

/** The name of the world in which the bridge script runs, and of the function there that reaches the program. */
const BRIDGE = 'tavraBridge'

/** Keeps the page from opening windows by itself: the browser asks nobody before it shows one. */
const NO_WINDOWS = {
  name: 'content-security-policy',
  value: 'sandbox allow-downloads allow-forms allow-modals allow-pointer-lock allow-same-origin allow-scripts',
}

export interface ContentsParts {
  browser: Browser
  channels: Channels
  network: Network
}

interface ContentsOptions extends ContentsParts {
  size: Size
  /** The bridge script with its arguments, or none. */
  script: Promise<string> | undefined
  argv: string[]
}

interface OpenPage {
  page: Page
  session: CDPSession
  /** The world of the bridge script in the document that stands there now. */
  world?: number
}

const { pack, unpack } = createPacking()

export class Contents extends EventEmitter implements DesktopContents {
  mainFrame: { url: string } & DesktopFrame = { url: '' }
  #options: ContentsOptions
  #opening: Promise<OpenPage>
  #open: OpenPage | undefined
  #isDestroyed = false
  #answerWindowOpen: Parameters<DesktopContents['setWindowOpenHandler']>[0] | undefined

  constructor(options: ContentsOptions) {
    super()
    this.#options = options
    this.#opening = this.#openPage()
    this.#opening.catch(() => {})
  }

  async #openPage(): Promise<OpenPage> {
    const { browser, size, script, argv } = this.#options
    const page = await browser.openPage(size)
    const session = await page.context().newCDPSession(page)
    const { frameTree } = await session.send('Page.getFrameTree')
    const open: OpenPage = { page, session }
    this.#listen(open, frameTree.frame.id)
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Fetch.enable', {
        patterns: [{ resourceType: 'Document' }, ...SHOWN_ADDRESSES.map((urlPattern) => ({ urlPattern }))],
      }),
      script && this.#addBridge(session, (await script).replaceAll(APP_ORIGIN, toShown(APP_ORIGIN)), argv),
    ])
    this.#open = open
    return open
  }

  async #addBridge(session: CDPSession, script: string, argv: string[]) {
    const process = JSON.stringify({ argv, platform: globalThis.process.platform })
    await Promise.all([
      session.send('Runtime.addBinding', { name: BRIDGE, executionContextName: BRIDGE }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${openPageWorld})(${createPacking}, ${joinWorlds})`,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        worldName: BRIDGE,
        source: `(${openBridgeWorld})(${createPacking}, ${joinWorlds}, ${process}, ${BRIDGE}, function (require, process, module, exports) {${script}\n})`,
      }),
    ])
  }

  #listen(open: OpenPage, mainFrame: string) {
    const { page, session } = open
    let isBegunByPage = false

    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === BRIDGE) open.world = context.id
    })
    session.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
      if (executionContextId === open.world) void this.#receive(open, payload)
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.mainFrame = { url: toPrivate(frame.url + (frame.urlFragment ?? '')) }
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const isMainFrame = frameId === mainFrame
      if (isMainFrame) this.mainFrame.url = toPrivate(url)
      this.#navigate('did-start-navigation', url, isMainFrame, true)
    })
    session.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
      if (frameId === mainFrame && disposition === 'currentTab') isBegunByPage = true
    })
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      if (navigationType === 'sameDocument' || navigationType === 'historySameDocument') return
      this.#navigate('did-start-navigation', url, frameId === mainFrame, false)
    })
    session.on('Page.windowOpen', ({ url }) => this.#answerWindowOpen?.({ url: toPrivate(url) } as never))
    session.on('Fetch.requestPaused', async ({ requestId, request, resourceType, frameId, redirectedRequestId }) => {
      const isNavigation = resourceType === 'Document' && frameId === mainFrame
      if (isNavigation) {
        const event = redirectedRequestId ? 'will-redirect' : isBegunByPage && 'will-navigate'
        isBegunByPage = false
        if (event && !this.#navigate(event, request.url, true, false)) {
          await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
          return
        }
      }
      if (toPrivate(request.url) === request.url) {
        await session.send('Fetch.continueRequest', { requestId })
        return
      }
      const answer = await this.#options.network.answer(request)
      if (resourceType === 'Document') answer.responseHeaders.push(NO_WINDOWS)
      await session.send('Fetch.fulfillRequest', { requestId, ...answer })
    })
    page.on('domcontentloaded', () => this.emit('shown'))
    page.on('crash', () => this.emit('render-process-gone'))
  }

  /** Returns whether the app lets the page go there. */
  #navigate(event: string, url: string, isMainFrame: boolean, isSameDocument: boolean) {
    let isAllowed = true
    const navigation: Navigation = {
      url: toPrivate(url),
      isMainFrame,
      isSameDocument,
      preventDefault() {
        isAllowed = false
      },
    }
    this.emit(event, navigation)
    return isAllowed
  }

  async #receive(open: OpenPage, text: string) {
    const [kind, id, channel, packed] = JSON.parse(text)
    const args = unpack(packed) as unknown[]
    const frame = this.mainFrame
    const contents = this
    const event: Sender = {
      sender: this,
      get senderFrame() {
        return contents.mainFrame === frame ? frame : null
      },
    }
    const { channels } = this.#options
    if (kind === 'send') channels.send(event, channel, args)
    else {
      const { world } = open
      const [error, result] = await channels.invoke(event, channel, args)
      this.#post(open, world, ['answer', id, error, result])
    }
  }

  #post({ session }: OpenPage, contextId: number | undefined, message: unknown[]) {
    if (contextId === undefined) return
    const text = JSON.stringify(JSON.stringify(pack(message)))
    // A page that has gone meanwhile needs no message.
    session.send('Runtime.evaluate', { contextId, expression: `tavraReceive(${text})` }).catch(() => {})
  }

  send(channel: string, ...args: unknown[]) {
    if (this.#open) this.#post(this.#open, this.#open.world, ['message', channel, args])
  }

  loadURL(address: string) {
    const loading = this.#opening.then(async ({ page }) => {
      await page.goto(toShown(address), { timeout: 0 })
    })
    loading.catch(() => {})
    return loading
  }

  reload() {
    this.#opening.then(({ page }) => page.reload({ timeout: 0 })).catch(() => {})
  }

  forcefullyCrashRenderer() {
    this.#opening.then(({ session }) => session.send('Page.crash')).catch(() => {})
  }

  getURL() {
    return this.mainFrame.url
  }

  setWindowOpenHandler(handler: Parameters<DesktopContents['setWindowOpenHandler']>[0]) {
    this.#answerWindowOpen = handler
  }

  isDestroyed() {
    return this.#isDestroyed
  }

  get page() {
    return this.#open?.page
  }

  async destroy() {
    this.#isDestroyed = true
    const open = await this.#opening.catch(() => undefined)
    await open?.page.close()
  }
}
