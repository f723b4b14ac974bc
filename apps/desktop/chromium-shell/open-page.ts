/** One page of the browser behind a window of the app, and what the app has to know and to decide about it. */
import type { CDPSession, Page } from 'playwright'
import { APP_ORIGIN } from '../src/app-scheme/app-url.ts'
import type { Network } from './network.ts'
import { SHOWN_ADDRESSES, toPrivate, toShown } from './private-address.ts'
import { createPacking, joinWorlds, openBridgeWorld, openPageWorld } from './worlds.ts'

/** The name of the world in which the bridge script runs, and of the function there that reaches the program. */
const BRIDGE = 'tavraBridge'

/** Keeps a page from opening windows. The browser tells of the attempt, but asks nobody before it shows one. */
const NO_WINDOWS = {
  name: 'content-security-policy',
  value: 'sandbox allow-downloads allow-forms allow-modals allow-pointer-lock allow-same-origin allow-scripts',
}

type NavigationEvent = 'did-start-navigation' | 'will-navigate' | 'will-frame-navigate' | 'will-redirect'

export interface PageHost {
  network: Network
  /** Returns whether the page may go there. */
  onNavigation(event: NavigationEvent, target: Target): boolean
  onWindowOpen(url: string): void
  /** Another document stands in the page. */
  onDocument(url: string): void
  /** The document has another address. */
  onAddress(url: string): void
  /** The browser shows its own page about an error instead. */
  onFailure(url: string): void
  onLoading(isLoading: boolean): void
  onTitle(title: string): void
  onMessage(text: string, answer: (text: string) => void): void
}

export interface Target {
  url: string
  isMainFrame: boolean
  isSameDocument: boolean
}

export interface OpenPage {
  page: Page
  /** Hands a message to the bridge script, and completes when that has dealt with it. */
  post(text: string): Promise<unknown>
  crash(): void
  stop(): void
  clearHistory(): void
  /** Runs a script in a world of this name, and returns its value. It has none when the script fails. */
  runIn(world: string, expression: string): Promise<unknown>
  setPermission(name: string, isGranted: boolean): Promise<void>
}

export async function preparePage(
  page: Page,
  host: PageHost,
  script: Promise<string>,
  argv: string[],
): Promise<OpenPage> {
  const { session, frame, isAllowed, ...open } = await followPage(page, host)
  answerRequests(session, frame, host, isAllowed)
  const post = joinBridge(session, frame, host)
  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Fetch.enable', {
      patterns: [{ resourceType: 'Document' }, ...SHOWN_ADDRESSES.map((urlPattern) => ({ urlPattern }))],
    }),
    session.send('Runtime.addBinding', { name: BRIDGE, executionContextName: BRIDGE }),
    addWorlds(session, script, argv),
  ])
  return {
    ...open,
    post,
    async setPermission(name, isGranted) {
      const setting = isGranted ? 'granted' : 'denied'
      // A page that has gone meanwhile needs none.
      await session.send('Browser.setPermission', { permission: { name }, setting }).catch(() => {})
    },
  }
}

/** Tells the host where the page goes, and lets the program act on it. */
export async function followPage(page: Page, host: PageHost) {
  const session = await page.context().newCDPSession(page)
  const { frameTree } = await session.send('Page.getFrameTree')
  const frame = frameTree.frame.id
  const isAllowed = watchNavigation(session, frame, host)
  watchLoading(session, host)
  await session.send('Page.enable')

  async function runIn(worldName: string, expression: string) {
    const world = await session.send('Page.createIsolatedWorld', { frameId: frame, worldName })
    const call = { expression, contextId: world.executionContextId, returnByValue: true }
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', call)
    return exceptionDetails ? undefined : result.value
  }

  return {
    page,
    session,
    frame,
    /** Whether the page itself may go on to where it is being led. */
    isAllowed,
    runIn,
    // It never answers.
    crash: () => void session.send('Page.crash').catch(() => {}),
    stop: () => void session.send('Page.stopLoading').catch(() => {}),
    clearHistory: () => void session.send('Page.resetNavigationHistory').catch(() => {}),
  }
}

function watchLoading(session: CDPSession, host: PageHost) {
  const frames = new Set<string>()

  function finish(frameId: string) {
    if (frames.delete(frameId) && frames.size === 0) host.onLoading(false)
  }
  session.on('Page.frameStartedLoading', ({ frameId }) => {
    frames.add(frameId)
    host.onLoading(true)
  })
  session.on('Page.frameStoppedLoading', ({ frameId }) => finish(frameId))
  session.on('Page.frameDetached', ({ frameId }) => finish(frameId))
}

async function addWorlds(session: CDPSession, script: Promise<string>, argv: string[]) {
  const process = JSON.stringify({ argv, platform: globalThis.process.platform })
  const bridgeScript = (await script).replaceAll(APP_ORIGIN, toShown(APP_ORIGIN))
  const code = `function (require, process, module, exports) {${bridgeScript}\n}`
  // In this order: the page's world waits for the other.
  await Promise.all([
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${openPageWorld})(${createPacking}, ${joinWorlds})`,
    }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      worldName: BRIDGE,
      source: `(${openBridgeWorld})(${createPacking}, ${joinWorlds}, ${process}, ${BRIDGE}, ${code})`,
    }),
  ])
}

/** Passes messages between the program and the bridge script of the document that stands there at the time. */
function joinBridge(session: CDPSession, mainFrame: string, host: PageHost) {
  let world: number | undefined

  async function postTo(contextId: number | undefined, text: string) {
    if (contextId === undefined) return
    const expression = `tavraReceive(${JSON.stringify(text)})`
    // A page that has gone meanwhile needs no message.
    await session.send('Runtime.evaluate', { contextId, expression }).catch(() => {})
  }

  session.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.name === BRIDGE && context.auxData?.frameId === mainFrame) world = context.id
  })
  session.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
    if (executionContextId === world) host.onMessage(payload, (text) => postTo(executionContextId, text))
  })
  return (text: string) => postTo(world, text)
}

function watchNavigation(session: CDPSession, mainFrame: string, host: PageHost) {
  let isBegunByPage = false

  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== mainFrame) return
    if (frame.unreachableUrl) host.onFailure(toPrivate(frame.unreachableUrl))
    else host.onDocument(toPrivate(frame.url + (frame.urlFragment ?? '')))
  })
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    const isMainFrame = frameId === mainFrame
    host.onNavigation('did-start-navigation', { url: toPrivate(url), isMainFrame, isSameDocument: true })
    if (isMainFrame) host.onAddress(toPrivate(url))
  })
  session.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
    if (disposition !== 'currentTab') host.onWindowOpen(toPrivate(url))
    else if (frameId === mainFrame) isBegunByPage = true
  })
  session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
    if (navigationType === 'sameDocument' || navigationType === 'historySameDocument') return
    const isMainFrame = frameId === mainFrame
    host.onNavigation('did-start-navigation', { url: toPrivate(url), isMainFrame, isSameDocument: false })
  })
  session.on('Page.windowOpen', ({ url }) => host.onWindowOpen(toPrivate(url)))

  return function isAllowed(url: string, isRedirect: boolean): boolean {
    const event = isRedirect ? 'will-redirect' : 'will-navigate'
    const isAsked = isRedirect || isBegunByPage
    isBegunByPage = false
    return !isAsked || host.onNavigation(event, { url: toPrivate(url), isMainFrame: true, isSameDocument: false })
  }
}

type IsAllowed = ReturnType<typeof watchNavigation>

function answerRequests(session: CDPSession, mainFrame: string, host: PageHost, isAllowed: IsAllowed) {
  session.on('Fetch.requestPaused', async ({ requestId, request, resourceType, frameId, redirectedRequestId }) => {
    const isDocument = resourceType === 'Document'
    try {
      if (isDocument && frameId === mainFrame && !isAllowed(request.url, redirectedRequestId !== undefined)) {
        await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      } else if (toPrivate(request.url) === request.url) {
        await session.send('Fetch.continueRequest', { requestId })
      } else {
        const answer = await host.network.answer(request)
        if (isDocument) answer.responseHeaders.push(NO_WINDOWS)
        await session.send('Fetch.fulfillRequest', { requestId, ...answer })
      }
    } catch {
      // The app has no answer. Or the page has gone, and needs none.
      session.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }).catch(() => {})
    }
  })
}
