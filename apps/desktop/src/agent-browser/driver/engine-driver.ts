/**
 * The windows of the agent browser.
 *
 * Each has a profile of its own, which the engine keeps in memory alone. All that it wants to load passes the session's
 * gate, and whatever a site could ask of the owner is refused without a question. The window is hidden, but for the time in
 * which she has to do something in it.
 */
import type {
  DesktopRuntime,
  DesktopWindow,
  OutgoingRequest,
  PrivateSession,
  WindowOptions,
} from '../../runtime/desktop-runtime.ts'
import type { BrowserDriver, CreateBrowserDriver, DriverOptions } from './browser-driver.ts'
import type { Timers } from './in-time.ts'
import { type PageWay, pageRequestOf, schemeOf } from './outgoing-requests.ts'
import { createPageCalls } from './page-calls.ts'
import { createPageLoads } from './page-loads.ts'

const TITLE = 'Tavra browser'
const LOAD_TIMEOUT_MS = 20_000

/** How many refused addresses are kept. The first tells why a page didn't come, and each can have two million letters. */
const MOST_BLOCKED = 5

interface FactoryOptions extends Partial<Timers> {
  engine: Pick<DesktopRuntime, 'app' | 'BrowserWindow' | 'session'>
  loadTimeoutMs?: number
}

export function createEngineDriverFactory(options: FactoryOptions): CreateBrowserDriver {
  const { engine, loadTimeoutMs = LOAD_TIMEOUT_MS, setTimeoutFn = setTimeout, clearTimeoutFn = clearTimeout } = options
  if (typeof engine?.BrowserWindow !== 'function') throw new TypeError('the engine has no windows')
  if (typeof engine.session?.fromPartition !== 'function') throw new TypeError('the engine has no private profiles')
  const timers = { setTimeoutFn, clearTimeoutFn }
  let isQuitting = false
  engine.app.on('before-quit', () => {
    isQuitting = true
  })

  return async function createDriver(asked: DriverOptions): Promise<BrowserDriver> {
    const { partition, onClosedByOwner, onWindowRefused } = asked
    // Without a name it would be the profile of the app itself.
    if (typeof partition !== 'string' || partition === '' || partition.startsWith('persist:')) {
      throw new TypeError('an in-memory partition is required')
    }
    const gate = createGate(asked, stayOnPage)
    const profile = engine.session.fromPartition(partition)
    guardProfile(profile, gate)
    let isOver = false
    let view = openView()

    function openView() {
      const window = new engine.BrowserWindow(windowOptions(partition))
      guardPage(window, gate, onWindowRefused)
      nameSite(window)
      window.on('close', (event) => {
        if (isQuitting) return
        event.preventDefault()
        window.hide()
        onClosedByOwner?.()
      })
      return {
        window,
        loads: createPageLoads(window, loadTimeoutMs, timers),
        calls: createPageCalls(window, timers),
      }
    }

    /** Otherwise the engine puts its own page about the refusal in the place of the one that wanted to go on. */
    function stayOnPage() {
      if (!view.window.isDestroyed()) view.window.webContents.stop()
    }

    /** A page that leads back there would show the agent what the owner has typed: browsers fill it in again. */
    function forgetEarlierPages() {
      if (!view.window.isDestroyed()) view.window.webContents.navigationHistory.clear()
    }

    return {
      async navigate(url) {
        if (isOver) return false
        // A page can close its window. The session goes on in another.
        if (view.window.isDestroyed()) view = openView()
        await view.calls.endHangingPage()
        const hasCome = await view.loads.navigate(url)
        forgetEarlierPages()
        return hasCome
      },
      async call(script) {
        if (!view.loads.hasPage()) throw new Error('there is no page')
        return view.calls.call(script)
      },
      url: () => (view.window.isDestroyed() ? '' : view.window.webContents.getURL()),
      settle: () => view.loads.settle(),
      takeBlocked: gate.takeBlocked,
      reveal() {
        if (view.window.isDestroyed()) return
        view.window.show()
        view.window.focus()
      },
      hide() {
        if (!view.window.isDestroyed()) view.window.hide()
        forgetEarlierPages()
      },
      async destroy() {
        isOver = true
        await quietly(() => view.window.destroy())
        await quietly(async () => {
          await profile.clearStorageData()
          await profile.clearCache()
          await profile.clearAuthCache()
        })
        await quietly(() => profile.closeAllConnections())
      },
    }
  }
}

type Gate = ReturnType<typeof createGate>

/** Asks the session. Whatever goes wrong there is a no. */
function createGate({ allowNavigation, allowRequest }: DriverOptions, stayOnPage: () => void) {
  let blocked: string[] = []
  let way: PageWay = { url: '', isRedirect: false }

  function isYes(ask: () => unknown): boolean {
    try {
      return ask() === true
    } catch {
      return false
    }
  }

  function allowsNavigation(url: string, isMainFrame: boolean): boolean {
    const isAllowed = isYes(() => allowNavigation(url, isMainFrame ? 'mainFrame' : 'subFrame'))
    if (!isAllowed && isMainFrame && blocked.length < MOST_BLOCKED) blocked.push(url)
    return isAllowed
  }

  return {
    allowsNavigation,
    /** The page itself is on its way there. Its request comes after this. */
    follow(next: PageWay) {
      way = next
    },
    allowsRequest(outgoing: OutgoingRequest): boolean {
      const request = pageRequestOf(outgoing, way)
      const { url, navigation, resourceType, isRedirect } = request
      const isPage = resourceType === 'mainFrame'
      const isAllowed = (!navigation || allowsNavigation(url, isPage)) && isYes(() => allowRequest?.(request))
      // After a redirect, the page before it has been sent already. Nobody should send it again.
      if (!isAllowed && isPage && !isRedirect) stayOnPage()
      return isAllowed
    },
    takeBlocked(): string[] {
      const taken = blocked
      blocked = []
      return taken
    },
  }
}

function guardProfile(profile: PrivateSession, gate: Gate) {
  profile.setPermissionRequestHandler((_contents, _permission, answer) => answer(false))
  profile.setPermissionCheckHandler(() => false)
  profile.setDevicePermissionHandler(() => false)
  profile.on('will-download', (event) => event.preventDefault())
  profile.webRequest.onBeforeRequest((request, answer) => {
    const scheme = schemeOf(request.url)
    const isWeb = ['http', 'https', 'ws', 'wss'].includes(scheme)
    const isAllowed = scheme === 'devtools' || (isWeb && gate.allowsRequest(request))
    answer({ cancel: !isAllowed })
  })
}

function guardPage({ webContents: contents }: DesktopWindow, gate: Gate, onWindowRefused = (_url: string) => {}) {
  contents.setWindowOpenHandler(({ url }) => {
    onWindowRefused(url)
    return { action: 'deny' }
  })
  // Calls between browsers pass no gate. This leaves them only what goes over TCP.
  contents.setWebRTCIPHandlingPolicy('disable_non_proxied_udp')
  contents.on('will-attach-webview', (event) => event.preventDefault())
  // A page could otherwise push the title off the screen, which tells the owner where she is.
  contents.on('content-bounds-updated', (event) => event.preventDefault())
  // A page can't refuse to be left.
  contents.on('will-prevent-unload', (event) => event.preventDefault())
  contents.on('login', (event, _request, _site, answer) => {
    event.preventDefault()
    answer()
  })
  // The engine would otherwise hand the owner's first certificate to any site that asks.
  contents.on('select-client-certificate', (event, _url, _certificates, answer) => {
    event.preventDefault()
    answer()
  })
  contents.on('did-start-navigation', ({ url, isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) gate.follow({ url, isRedirect: false })
  })
  for (const name of ['will-navigate', 'will-redirect'] as const) {
    contents.on(name, (event) => {
      const { url, isMainFrame } = event
      if (!gate.allowsNavigation(url, isMainFrame)) event.preventDefault()
      else if (isMainFrame && name === 'will-redirect') gate.follow({ url, isRedirect: true })
    })
  }
  contents.on('will-frame-navigate', (event) => {
    // It comes for the page itself too, which has been asked about by then.
    if (!event.isMainFrame && !gate.allowsNavigation(event.url, false)) event.preventDefault()
  })
}

/** There is no address line, so the title tells the owner where she types her password. The page has no say in it. */
function nameSite(window: DesktopWindow) {
  window.on('page-title-updated', (event) => event.preventDefault())
  window.webContents.on('did-navigate', () => {
    const site = URL.parse(window.webContents.getURL())?.host
    window.setTitle(site ? `${TITLE} · ${site}` : TITLE)
  })
}

function windowOptions(partition: string): WindowOptions {
  return {
    title: TITLE,
    width: 1280,
    height: 900,
    show: false,
    autoHideMenuBar: true,
    webPreferences: {
      partition,
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      nodeIntegrationInSubFrames: false,
      nodeIntegrationInWorker: false,
      webSecurity: true,
      allowRunningInsecureContent: false,
      webviewTag: false,
      devTools: false,
      spellcheck: false,
      experimentalFeatures: false,
      backgroundThrottling: false,
      disableDialogs: true,
    },
  }
}

async function quietly(step: () => unknown) {
  try {
    await step()
  } catch {
    // The window or its profile is gone already.
  }
}
