/**
 * A private browser profile, as Electron's `session.fromPartition` gives it: a Chromium of its own that keeps nothing.
 *
 * All that its page sends is asked about first, whichever frame or worker sends it. DevTools tells of everything but
 * WebSockets and what a page has fetched ahead. Those are led through `socket-proxy.ts`, and this is turned off.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { type BrowserContext, type CDPSession, chromium, type Page } from 'playwright'
import { findChromium } from '../../../scripts/chromium.js'
import type { OutgoingRequest, PrivateSession } from '../src/runtime/desktop-runtime.ts'
import { type Size, SMALLEST_WINDOW } from './browser.ts'
import { followPage, type OpenPage, type PageHost } from './open-page.ts'
import { openSocketProxy } from './socket-proxy.ts'

type RequestHandler = Parameters<PrivateSession['webRequest']['onBeforeRequest']>[0]

interface PausedRequest {
  request: { url: string; method: string; hasPostData?: boolean; postDataEntries?: { bytes?: string }[] }
  resourceType: string
  frameId: string
  redirectedRequestId?: string
}

/** What Chromium and Electron call a request's purpose. All else is "other". */
const RESOURCE_TYPES: Record<string, OutgoingRequest['resourceType']> = {
  Stylesheet: 'stylesheet',
  Image: 'image',
  Media: 'media',
  Font: 'font',
  Script: 'script',
  XHR: 'xhr',
  Fetch: 'xhr',
  Ping: 'ping',
  CSPViolationReport: 'cspReport',
}

interface Running {
  context: BrowserContext
  endPages(): Promise<void>
  close(): Promise<void>
}

interface Shown {
  frame: string
  host: PageHost
  /** Whether the page itself may go there. */
  isAllowed(url: string, isRedirect: boolean): boolean
}

function mayNavigate({ host, isAllowed }: Shown, url: string, isMainFrame: boolean, isRedirect: boolean): boolean {
  if (isMainFrame) return isAllowed(url, isRedirect)
  const event = isRedirect ? 'will-redirect' : 'will-frame-navigate'
  return host.onNavigation(event, { url, isMainFrame, isSameDocument: false })
}

export type PrivateProfiles = ReturnType<typeof createPrivateProfiles>
export type PrivateProfile = ReturnType<typeof createPrivateProfile>

export function createPrivateProfiles({ headless }: { headless: boolean }) {
  const profiles = new Map<string, PrivateProfile>()

  function fromPartition(partition: string): PrivateProfile {
    const profile = profiles.get(partition) ?? createPrivateProfile({ headless })
    profiles.set(partition, profile)
    return profile
  }

  return { fromPartition, close: () => Promise.all(Array.from(profiles.values(), (profile) => profile.close())) }
}

function createPrivateProfile({ headless }: { headless: boolean }) {
  let onRequest: RequestHandler = (_request, answer) => answer({ cancel: false })
  let running: Promise<Running> | undefined
  let closing = Promise.resolve()
  let shown: Shown | undefined
  let opening: Promise<Page> | undefined
  let crashing: Promise<void> | undefined
  const own = new WeakSet<Page>()
  /** The frames of all windows, also of those that pages open. */
  const windows = new Set<string>()

  const isAllowed = (request: OutgoingRequest) =>
    new Promise<boolean>((resolve) => onRequest(request, ({ cancel }) => resolve(!cancel)))

  /** Returns why a request isn't sent, if so. The page stays where it is only when its way there was refused. */
  async function refusalOf(paused: PausedRequest): Promise<'Aborted' | 'BlockedByClient' | null> {
    const { request, resourceType, frameId, redirectedRequestId } = paused
    // Another window, which a page has opened although the app allows none.
    if (!shown || (windows.has(frameId) && frameId !== shown.frame)) return 'BlockedByClient'
    const isMainFrame = frameId === shown.frame
    const isDocument = resourceType === 'Document'
    if (isDocument && !mayNavigate(shown, request.url, isMainFrame, redirectedRequestId !== undefined)) return 'Aborted'

    const type = isDocument ? (isMainFrame ? 'mainFrame' : 'subFrame') : (RESOURCE_TYPES[resourceType] ?? 'other')
    const parts = request.postDataEntries ?? (request.hasPostData ? [{}] : [])
    const uploadData = parts.map(({ bytes }) => (bytes === undefined ? {} : { bytes: Buffer.from(bytes, 'base64') }))
    const { url, method } = request
    const sent = { url, method, resourceType: type, ...(uploadData.length > 0 && { uploadData }) }
    return (await isAllowed(sent)) ? null : 'BlockedByClient'
  }

  async function start(): Promise<Running> {
    const proxy = await openSocketProxy((url) => isAllowed({ url, method: 'GET', resourceType: 'webSocket' }))
    const folder = await makeProfileFolder()
    const ordinary = await chromium.launchPersistentContext(folder, {
      executablePath: findChromium(),
      headless,
      viewport: null,
      chromiumSandbox: process.getuid?.() !== 0,
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
      args: [
        `--proxy-server=http=direct://;https=direct://;socks=http://127.0.0.1:${proxy.port}`,
        // Chromium would otherwise go to this computer without it.
        '--proxy-bypass-list=<-loopback>',
        '--webrtc-ip-handling-policy=disable_non_proxied_udp',
        // This window stays open. Otherwise the browser would end when a person closes the one with the page.
        ...(headless ? [] : SMALLEST_WINDOW),
      ],
    })
    const browser = ordinary.browser()!
    const session = await browser.newBrowserCDPSession()
    await watchRequests(session)
    // The sites of tests sign their certificates themselves.
    const context = await browser.newContext({ acceptDownloads: false, ignoreHTTPSErrors: headless })
    context.on('page', closeUnasked)
    await context.grantPermissions([])
    async function pageProcesses() {
      const { processInfo } = await session.send('SystemInfo.getProcessInfo')
      return processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id)
    }
    async function endPages() {
      const ended = await pageProcesses()
      for (const id of ended) process.kill(id, 'SIGKILL')
      // Until the browser has noticed, it may give the next page to one of them.
      while ((await pageProcesses()).some((id) => ended.includes(id))) await setTimeout(5)
    }
    async function close() {
      // Whatever a page still waits to send would go out unasked when DevTools leaves.
      await endPages().catch(() => {})
      await browser.close()
      proxy.close()
      await rm(folder, { recursive: true, force: true })
    }
    return { context, endPages, close }
  }

  async function watchRequests(session: CDPSession) {
    session.on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type === 'page') windows.add(targetInfo.targetId)
    })
    session.on('Target.targetInfoChanged', ({ targetInfo }) => {
      if (targetInfo.targetId === shown?.frame) shown.host.onTitle(targetInfo.title)
    })
    session.on('Fetch.requestPaused', async (paused) => {
      const { requestId } = paused
      const errorReason = await refusalOf(paused)
      const sent = errorReason
        ? session.send('Fetch.failRequest', { requestId, errorReason })
        : session.send('Fetch.continueRequest', { requestId })
      // Its page has gone meanwhile.
      sent.catch(() => {})
    })
    await session.send('Target.setDiscoverTargets', { discover: true })
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
  }

  function runningBrowser(): Promise<Running> {
    if (running) return running
    const started = start()
    // A person can end it, too, or it doesn't start. The next page gets another.
    const forget = () => {
      if (running === started) void close()
    }
    started.then(({ context }) => context.browser()!.once('disconnected', forget), forget)
    running = started
    return started
  }

  async function openPage(size: Size): Promise<Page> {
    const { context } = await runningBrowser()
    await crashing
    opening = context.newPage()
    const page = await opening
    own.add(page)
    await resize(page, size)
    return page
  }

  /** Closes what a page has opened past the app. */
  async function closeUnasked(page: Page) {
    await opening?.catch(() => {})
    if (!own.has(page)) await page.close().catch(() => {})
  }

  const resize = (page: Page, size: Size) => page.setViewportSize(size)

  async function prepare(page: Page, host: PageHost): Promise<OpenPage> {
    const { isAllowed, frame, ...open } = await followPage(page, host)
    shown = { frame, host, isAllowed }
    // A page that hangs from its first moment doesn't hear DevTools any more.
    const crash = () => {
      crashing = running?.then(({ endPages }) => endPages()).catch(() => {})
    }
    return { ...open, crash, post: async () => {}, setPermission: async () => {} }
  }

  function close(): Promise<void> {
    const started = running
    running = undefined
    if (started) closing = started.then((browser) => browser.close()).catch(() => {})
    return closing
  }

  /** Chromium forgets all of it when it ends, and allows nothing that needs a permission. */
  const session: PrivateSession = {
    webRequest: {
      onBeforeRequest(handler) {
        onRequest = handler
      },
    },
    setPermissionRequestHandler() {},
    setPermissionCheckHandler() {},
    setDevicePermissionHandler() {},
    on() {},
    async clearStorageData() {},
    async clearCache() {},
    async clearAuthCache() {},
    closeAllConnections: close,
  }

  return { session, browser: { openPage, resize }, prepare, close }
}

/** Returns a new folder for Chromium in which it is set to fetch nothing ahead. */
async function makeProfileFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tavra-browser-'))
  await mkdir(join(folder, 'Default'))
  await writeFile(join(folder, 'Default/Preferences'), JSON.stringify({ net: { network_prediction_options: 2 } }))
  return folder
}
