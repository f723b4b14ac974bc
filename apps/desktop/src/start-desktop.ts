/** What the app consists of, in the order in which it starts. What has to end with the app says so beside its start. */
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { BUILT_SITE } from '@orvane-tavra/web/built-site'
import { agentBrowserEnabled, browserHostOptions } from './agent-browser/agent-browser-switch.ts'
import { createAgentShield } from './agent-shield/agent-shield.ts'
import { createAppEnd } from './app-end.ts'
import { APP_SCHEME_PRIVILEGES, createAppSchemeHandler } from './app-scheme/app-scheme.ts'
import { APP_SCHEME } from './app-scheme/app-url.ts'
import { createGatewayConfigLauncher } from './app-settings/launcher/gateway-config-launcher.ts'
import { bridgeScriptPath } from './bridge-scripts/bridge-script-path.ts'
import { isFromVaultPage, serveCalls } from './channels/serve-calls.ts'
import { serveShieldCalls } from './channels/serve-shield-calls.ts'
import { createClipboardWipe } from './clipboard-wipe.ts'
import { createProtectedCopy } from './cloud-tickets/protected-copy.ts'
import type { GatewayConnectionPolicy } from './gateway/connections/connection-policy.ts'
import { createKeyGatewayController } from './gateway/controller/key-gateway-controller.ts'
import { claimDataFolder } from './links/data-folder-claim.ts'
import { createDeepLinkDelivery, deepLinkFromArgs, takeDeepLinks } from './links/deep-links.ts'
import { createInfoPages } from './links/info-pages.ts'
import { installNavigationGuards } from './links/navigation-guards.ts'
import { installSessionGuards } from './links/session-guards.ts'
import { comeToFront, installSingleInstance } from './links/single-instance.ts'
import { createAutoLock } from './lock/auto-lock.ts'
import { createDesktopLock } from './lock/desktop-lock.ts'
import { createPageLock } from './lock/page-lock.ts'
import { installMenu } from './menus/app-menu.ts'
import { createCompanionSetup } from './menus/companion-setup.ts'
import { APP_ICON, TRAY_ICON } from './menus/icons.ts'
import { createTray } from './menus/tray.ts'
import type { DesktopRuntime } from './runtime/desktop-runtime.ts'
import { LocalVaultError } from './server/local-server.ts'
import { createWindowServer } from './server/window-server.ts'
import { openSettings } from './settings/desktop-settings.ts'
import { loadCore, type ShieldHost, type ShieldHostOptions } from './shield/shield-host.ts'
import { createUnlockPrompt } from './unlock-window/unlock-prompt.ts'
import { createVaultWindow } from './window/vault-window.ts'

export interface DesktopOptions {
  runtime: DesktopRuntime
  environment: Record<string, string | undefined>
  /** What the app was started with. One of the arguments may be a link into the vault. */
  args?: readonly string[]
  /** The folder of the built web app. */
  site?: string
  /** Makes the host of Shield. Without it, the app is a vault alone. */
  createShieldHost?: (options: ShieldHostOptions) => ShieldHost
  /** Laid over what the app gives that host. */
  shieldHost?: Partial<ShieldHostOptions>
  /** How long the window's page may take to lock before it is ended. */
  pageAnswerMs?: number
}

export interface Desktop {
  /** Quits the app, and completes once everything is closed. */
  quit(): Promise<void>
}

/** How long Shield's host may take to close. */
const HOST_CLOSING_MS = 3000

/** Has to be called before the runtime is ready: the private address of the page can't be registered later. */
export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const { runtime, environment, args = process.argv, site = BUILT_SITE, createShieldHost, shieldHost } = options
  const { app, ipcMain, shell } = runtime
  app.setName('Orvane Tavra')
  runtime.protocol.registerSchemesAsPrivileged([APP_SCHEME_PRIVILEGES])

  // What doesn't exist yet is null. A lock or a second start can come at any moment.
  let unlockPrompt: ReturnType<typeof createUnlockPrompt> | null = null
  let host: ShieldHost | null = null
  let vaultWindow: ReturnType<typeof createVaultWindow> | null = null

  const launchToken = randomBytes(32).toString('hex')
  const vaultPage = () => vaultWindow?.contents ?? null
  const focus = () => vaultWindow?.focus()

  const links = createDeepLinkDelivery((link) => vaultWindow?.send('tavra-desktop-deep-link', link))
  const pageLock = createPageLock({ contents: vaultPage, launchToken, answerMs: options.pageAnswerMs })
  const desktopLock = createDesktopLock({
    // No vault is behind the window's older calls about keys, so no app is ever connected through them.
    keys: createKeyGatewayController(),
    shieldHost: () => host,
    unlockWindow: () => unlockPrompt,
  })
  const clipboardWipe = createClipboardWipe(runtime.clipboard)
  const autoLock = createAutoLock({ powerMonitor: runtime.powerMonitor, lock: lockNow })

  function lockNow() {
    lockHere()
    pageLock.request()
  }

  /** Locks all but the vault in the window, which only its page can lock. */
  function lockHere() {
    void desktopLock.lock()
    void clipboardWipe.wipeNow()
  }

  const { atEnd, isQuitting, quit } = createAppEnd(app, () => {
    const ticketsEnded = desktopLock.endCloud('quit')
    lockNow()
    return ticketsEnded
  })
  atEnd(clipboardWipe.finish)

  const onSecondStart = comeToFront({ focus, open: links.enqueue })
  if (!installSingleInstance(app, onSecondStart)) return { quit }
  takeDeepLinks(app)
  await app.whenReady()
  try {
    await open()
  } catch (error) {
    console.error('The app could not start:', error)
    runtime.dialog.showErrorBox(
      'Orvane Tavra could not start',
      error instanceof LocalVaultError
        ? error.message
        : 'The local vault service could not start. Check that the application can write to your user data folder.',
    )
    app.quit()
  }
  return { quit }

  /** Starts all that needs a runtime that is ready. */
  async function open() {
    const dataFolder = app.getPath('userData')
    const leaveFolder = await claimDataFolder(dataFolder, { args, onSecondStart })
    if (!leaveFolder) return app.quit()
    atEnd(leaveFolder)
    const folder = join(dataFolder, 'vault')
    const settings = openSettings(join(folder, 'desktop-settings.json'))

    const server = createWindowServer({ folder, environment, settings, lock: lockNow })
    atEnd(async () => {
      try {
        // The host tells the vault server that the owner has left, and that server may be the one in here.
        await Promise.race([host?.close(), pause(HOST_CLOSING_MS, undefined, { ref: false })])
      } finally {
        await server.close()
      }
    })
    const browserOptions = browserHostOptions(environment, () => loadDriverFactory(runtime))
    const [browser] = await Promise.all([browserOptions, server.start()])
    if (isQuitting()) return

    const getServer = () => server.pageAddress
    const fetch: typeof runtime.net.fetch = (...request) => runtime.net.fetch(...request)
    runtime.protocol.handle(APP_SCHEME, createAppSchemeHandler({ site, getServer, fetch }))

    const infoPages = createInfoPages({ site, shell, getRemoteOrigin: () => server.remoteOrigin })
    const openPrivacy = () => infoPages.open('/privacy.html')
    const agentShield = createAgentShield(app, environment)
    const { keys } = desktopLock
    serveCalls(ipcMain, vaultPage, {
      'tavra-desktop-get-server': server.status,
      'tavra-desktop-set-server': server.change,
      'tavra-desktop-set-idle': (seconds) => autoLock.change(seconds, settings.change),
      'tavra-desktop-privacy': openPrivacy,
      'tavra-desktop-clear-clipboard': clipboardWipe.wipe,
      'tavra-desktop-signout': desktopLock.signOut,
      'tavra-desktop-shield-status': agentShield.status,
      'tavra-desktop-shield-install': agentShield.install,
      'tavra-desktop-shield-connect': agentShield.connect,
      'tavra-desktop-keys-providers': keys.providers,
      'tavra-desktop-keys-apps': keys.apps,
      'tavra-desktop-keys-connect': (policy) => keys.connect(policy as GatewayConnectionPolicy),
      'tavra-desktop-keys-revoke': keys.revoke,
      'tavra-desktop-keys-setCap': keys.setCap,
      'tavra-desktop-keys-activity': keys.activity,
      'tavra-desktop-keys-auditStatus': keys.auditStatus,
      'tavra-desktop-keys-lock': keys.lock,
    })

    const prompt = createUnlockPrompt({
      BrowserWindow: runtime.BrowserWindow,
      ipcMain,
      parent: () => vaultWindow?.window,
      dispatch: async (event, command, input) => {
        if (!host) throw new Error('Refused.')
        return host.dispatchUnlock(event, command, input)
      },
      bridgeScript: bridgeScriptPath('unlock-bridge'),
    })
    unlockPrompt = prompt
    if (createShieldHost) {
      host = createShieldHost({
        dataDir: join(dataFolder, 'shield-gateway'),
        getOrigin: () => server.origin,
        fetchImpl: server.request,
        loadCore,
        launcher: createGatewayConfigLauncher({ home: app.getPath('home'), env: environment }),
        promptUnlock: prompt.prompt,
        isUnlockSender: prompt.isTrustedSender,
        cloud: {
          enabled: environment.TAVRA_CLOUD_TICKETS === '1',
          relayHost: environment.TAVRA_CLOUD_RELAY_HOST,
          allowed: () => server.remoteOrigin !== null,
          copyProtected: createProtectedCopy({ clipboard: runtime.clipboard }),
        },
        browser,
        ...shieldHost,
      })
      serveShieldCalls(ipcMain, vaultPage, host.contract)
    }

    installSessionGuards(runtime.session.defaultSession, vaultPage)
    ipcMain.on('tavra-desktop-locked', (event, message) => {
      if (isFromVaultPage(event, vaultPage())) pageLock.answered(message)
    })
    ipcMain.on('tavra-desktop-renderer-ready', (event) => {
      if (!isFromVaultPage(event, vaultPage())) return
      pageLock.markReady()
      links.markReady()
    })

    vaultWindow = createVaultWindow({
      runtime,
      settings,
      launchToken,
      bridgeScript: bridgeScriptPath('vault-bridge'),
      offersBrowser: agentBrowserEnabled(environment),
      icon: APP_ICON,
      isQuitting,
      installGuards: (contents) =>
        installNavigationGuards(contents, {
          openExternal: (url) => shell.openExternal(url),
          openInfoPage: infoPages.open,
        }),
      onLeave() {
        lockHere()
        links.markNotReady()
      },
      onGone: pageLock.markNotReady,
    })
    atEnd(vaultWindow.saveBounds)
    atEnd(pageLock.cancel)

    const getWindow = () => vaultWindow
    const tray = createTray({
      runtime,
      icon: TRAY_ICON,
      open: focus,
      lock: lockNow,
      setUpCompanion: createCompanionSetup({ runtime, window: getWindow, environment, status: agentShield.status }),
      quit: () => app.quit(),
    })
    // This also keeps hold of the tray, which would disappear otherwise.
    atEnd(() => tray?.destroy())

    autoLock.start(settings.values.idleSeconds)
    atEnd(autoLock.stop)
    runtime.globalShortcut.register('CommandOrControl+Shift+L', lockNow)
    atEnd(() => runtime.globalShortcut.unregisterAll())

    const isDevelopment = environment.NODE_ENV === 'development'
    installMenu({ runtime, window: getWindow, lock: lockNow, openPrivacy, isDevelopment, icon: APP_ICON })
    app.on('activate', focus)
    const link = deepLinkFromArgs(args)
    if (link) links.enqueue(link)
  }
}

/** Makes the windows in which agents work. Where these are off, the app starts without their code. */
async function loadDriverFactory(engine: DesktopRuntime) {
  const { createEngineDriverFactory } = await import('./agent-browser/driver/engine-driver.ts')
  return createEngineDriverFactory({ engine })
}
