/** The window in which the owner sees the vault. Closing it only hides it: the app goes on. */
import { isAppNavigation } from '../app-scheme/app-url.ts'
import type {
  DesktopContents,
  DesktopRuntime,
  DesktopWindow,
  Rectangle,
  WindowOptions,
} from '../runtime/desktop-runtime.ts'
import { createDebouncedWriter } from '../settings/debounced-writer.ts'
import type { DesktopSettings } from '../settings/desktop-settings.ts'
import { boundsInSight, SMALLEST } from './bounds-in-sight.ts'
import { loadVaultPage } from './load-vault-page.ts'

interface VaultWindowOptions {
  runtime: Pick<DesktopRuntime, 'BrowserWindow' | 'screen' | 'dialog'>
  settings: DesktopSettings
  /** Goes to the bridge script, and never to the page. */
  launchToken: string
  /** The path of the script that runs before the page. */
  bridgeScript: string
  /** Whether that script offers the page what belongs to the browser in which agents work. */
  offersBrowser: boolean
  icon: string
  isQuitting: () => boolean
  /** Keeps the window on the vault's own pages. */
  installGuards: (contents: DesktopContents) => void
  /** The page is about to go, or has gone. */
  onLeave: () => void
  /** The page has gone, with all that it had open: another one stands there, or its process has ended. */
  onGone: () => void
}

export function createVaultWindow(options: VaultWindowOptions) {
  const { runtime, settings, isQuitting, installGuards, onLeave, onGone } = options
  const window = new runtime.BrowserWindow(windowOptions(options))
  const contents = window.webContents
  installGuards(contents)
  const saveBounds = rememberBounds(window, settings)

  let wasShown = false
  function show() {
    wasShown = true
    window.show()
  }
  // This also comes when a hidden window has loaded its page again. That one stays hidden.
  window.on('ready-to-show', () => {
    if (!wasShown) show()
  })
  window.on('close', (event) => {
    if (isQuitting()) return
    event.preventDefault()
    window.hide()
  })

  function focus() {
    if (window.isDestroyed()) return
    if (window.isMinimized()) window.restore()
    show()
    window.focus()
  }

  contents.on('did-start-navigation', ({ url, isMainFrame, isSameDocument }) => {
    // The page stays when only its address changes, or when the guards keep it from going elsewhere.
    if (isMainFrame && !isSameDocument && isAppNavigation(url)) onLeave()
  })
  contents.on('did-navigate', onGone)
  contents.on('render-process-gone', () => {
    onLeave()
    onGone()
  })
  loadVaultPage({ window, dialog: runtime.dialog, focus, isQuitting })

  return {
    /** Null once it has been destroyed, as are its contents. */
    get window() {
      return window.isDestroyed() ? null : window
    },
    get contents() {
      return contents.isDestroyed() ? null : contents
    },
    focus,
    send(channel: string, ...args: unknown[]) {
      if (!contents.isDestroyed()) contents.send(channel, ...args)
    },
    saveBounds,
  }
}

function windowOptions({ runtime, settings, icon, ...options }: VaultWindowOptions): WindowOptions {
  const { launchToken, bridgeScript, offersBrowser } = options
  const screens = runtime.screen.getAllDisplays().map(({ workArea }) => workArea)
  return {
    title: 'Orvane Tavra',
    ...boundsInSight(settings.values.bounds, screens),
    minWidth: SMALLEST.width,
    minHeight: SMALLEST.height,
    show: false,
    backgroundColor: '#06060A',
    icon,
    webPreferences: {
      preload: bridgeScript,
      additionalArguments: [
        `--tavra-desktop-token=${launchToken}`,
        ...(offersBrowser ? ['--tavra-agent-browser'] : []),
      ],
      nodeIntegration: false,
      contextIsolation: true,
      sandbox: true,
      webviewTag: false,
      webSecurity: true,
      // Otherwise a hidden page might answer a lock too late.
      backgroundThrottling: false,
    },
  }
}

/** Saves where the window is when it has come to rest. Returns the function that saves it at once. */
function rememberBounds(window: DesktopWindow, settings: DesktopSettings): () => void {
  const writer = createDebouncedWriter((bounds: Rectangle) => settings.change({ bounds }))

  function schedule() {
    if (!window.isDestroyed()) writer.schedule(window.getBounds())
  }
  window.on('resize', schedule)
  window.on('move', schedule)
  window.on('close', schedule)

  return () => {
    schedule()
    writer.flush()
  }
}
