/**
 * What the app needs of the program that it runs in.
 *
 * The types are picked from Electron's own, and `main.ts` hands Electron over unchanged, so the compiler proves that it
 * fits. `chromium-shell` offers the same over an installed Chromium. Events are written out: a picked `on` would ask for
 * the whole class.
 */
import type {
  App,
  BrowserWindow,
  BrowserWindowConstructorOptions,
  Clipboard,
  Display,
  GlobalShortcut,
  MenuItemConstructorOptions,
  MessageBoxOptions,
  NavigationHistory,
  Net,
  OnBeforeRequestListenerDetails,
  PowerMonitor,
  Protocol,
  Rectangle,
  Session,
  Shell,
  Tray,
  UploadData,
  WebContents,
  WebFrameMain,
} from 'electron'

export type { MenuItemConstructorOptions, Rectangle }

export interface DesktopRuntime {
  app: DesktopApp
  protocol: Pick<Protocol, 'registerSchemesAsPrivileged' | 'handle'>
  net: Pick<Net, 'fetch'>
  BrowserWindow: typeof DesktopWindow
  screen: { getAllDisplays(): Pick<Display, 'workArea'>[] }
  ipcMain: DesktopChannels
  session: { defaultSession: DesktopSession; fromPartition(partition: string): PrivateSession }
  Tray: new (icon: string) => DesktopTray
  Menu: {
    buildFromTemplate(template: MenuItemConstructorOptions[]): DesktopMenu
    setApplicationMenu(menu: DesktopMenu | null): void
  }
  globalShortcut: Pick<GlobalShortcut, 'register' | 'unregisterAll'>
  powerMonitor: DesktopPowerMonitor
  shell: Pick<Shell, 'openExternal' | 'openPath'>
  dialog: {
    showErrorBox(title: string, content: string): void
    showMessageBox(options: MessageBoxOptions): Promise<unknown>
    showMessageBox(parent: ParentWindow, options: MessageBoxOptions): Promise<unknown>
  }
  clipboard: Pick<Clipboard, 'readText' | 'writeText'>
}

/** An event that can be kept from having its effect. */
export interface Preventable {
  preventDefault(): void
}

type AppParts = 'setName' | 'getPath' | 'getVersion' | 'isPackaged' | 'whenReady' | 'requestSingleInstanceLock'

export interface DesktopApp extends Pick<App, AppParts | 'setAsDefaultProtocolClient' | 'quit' | 'exit'> {
  on(event: 'second-instance', listener: (event: Preventable, args: string[]) => void): unknown
  on(event: 'open-url', listener: (event: Preventable, url: string) => void): unknown
  on(event: 'activate', listener: () => void): unknown
  on(event: 'before-quit', listener: (event: Preventable) => void): unknown
  on(event: 'will-quit', listener: (event: Preventable) => void): unknown
}

export type WindowOptions = Omit<BrowserWindowConstructorOptions, 'parent'> & { parent?: ParentWindow }

/** What a dialog or another window may stand on. */
export type ParentWindow = Pick<BrowserWindow, 'isDestroyed' | 'isVisible'>

/** A class, since the compiler takes only a class's constructor for one that accepts more kinds of parents. */
export declare class DesktopWindow implements ParentWindow {
  constructor(options?: WindowOptions)
  readonly webContents: DesktopContents & SiteContents
  loadURL(url: string): Promise<void>
  show(): void
  hide(): void
  focus(): void
  restore(): void
  close(): void
  destroy(): void
  isDestroyed(): boolean
  isMinimized(): boolean
  isVisible(): boolean
  getBounds(): Rectangle
  removeMenu(): void
  setTitle(title: string): void
  on(event: 'ready-to-show' | 'resize' | 'move' | 'closed', listener: () => void): unknown
  on(event: 'close' | 'page-title-updated', listener: (event: Preventable) => void): unknown
}

/** What the page is about to load. */
export interface Navigation extends Preventable {
  url: string
  isMainFrame: boolean
  /** Only the address changes: the page and its scripts stay. */
  isSameDocument: boolean
}

type ContentsParts = 'send' | 'reload' | 'isDestroyed' | 'getURL' | 'forcefullyCrashRenderer' | 'setWindowOpenHandler'

export interface DesktopContents extends Pick<WebContents, ContentsParts> {
  readonly mainFrame: DesktopFrame
  on(event: 'did-start-navigation' | 'will-navigate' | 'will-redirect', listener: (event: Navigation) => void): unknown
  on(event: 'will-attach-webview' | 'will-prevent-unload', listener: (event: Preventable) => void): unknown
  on(event: 'did-navigate' | 'render-process-gone', listener: () => void): unknown
}

type SiteParts = 'isLoading' | 'stop' | 'executeJavaScriptInIsolatedWorld' | 'setWebRTCIPHandlingPolicy'

/** What the app needs besides where a window shows the sites of strangers. */
export interface SiteContents extends Pick<WebContents, SiteParts> {
  readonly navigationHistory: Pick<NavigationHistory, 'clear'>
  on(event: 'will-frame-navigate', listener: (event: Navigation) => void): unknown
  /** The page wants to move or resize its window. */
  on(event: 'content-bounds-updated', listener: (event: Preventable) => void): unknown
  on(event: 'did-stop-loading', listener: () => void): unknown
  on(
    event: 'did-fail-load',
    listener: (event: object, code: number, description: string, url: string, isMainFrame: boolean) => void,
  ): unknown
  /** A site asks for a password of HTTP, or for a certificate on the owner's computer. It gets none when `answer` is called. */
  on(event: 'login', listener: (event: Preventable, request: object, site: object, answer: () => void) => void): unknown
  on(
    event: 'select-client-certificate',
    listener: (event: Preventable, url: string, certificates: object[], answer: (...none: never[]) => void) => void,
  ): unknown
}

export type DesktopFrame = Pick<WebFrameMain, 'url'>

/** Who sent a message. */
export interface Sender {
  readonly sender: DesktopContents
  /** Null when the frame has left its page meanwhile. */
  readonly senderFrame: DesktopFrame | null
}

export interface DesktopChannels {
  handle(channel: string, listener: (event: Sender, ...args: unknown[]) => unknown): void
  on(channel: string, listener: (event: Sender, ...args: unknown[]) => void): unknown
}

export interface DesktopSession extends Pick<Session, 'setSpellCheckerEnabled' | 'setSpellCheckerLanguages'> {
  setPermissionRequestHandler(
    handler: (contents: DesktopContents, permission: string, answer: (isGranted: boolean) => void) => void,
  ): void
  setPermissionCheckHandler(handler: (contents: DesktopContents | null, permission: string) => boolean): void
}

type ClearingParts = 'clearStorageData' | 'clearCache' | 'clearAuthCache' | 'closeAllConnections'

/** A browser profile of its own. It is kept in memory alone, unless its name begins with "persist:". */
export interface PrivateSession extends Pick<Session, ClearingParts> {
  setPermissionRequestHandler: DesktopSession['setPermissionRequestHandler']
  setPermissionCheckHandler: DesktopSession['setPermissionCheckHandler']
  setDevicePermissionHandler(handler: () => boolean): void
  on(event: 'will-download', listener: (event: Preventable) => void): unknown
  webRequest: {
    onBeforeRequest(listener: (request: OutgoingRequest, answer: (decision: { cancel: boolean }) => void) => void): void
  }
}

/** What a page is about to send. `bytes` is there for what is held in memory, and not for files. */
export interface OutgoingRequest extends Pick<OnBeforeRequestListenerDetails, 'url' | 'method' | 'resourceType'> {
  uploadData?: Partial<UploadData>[]
}

export interface DesktopTray extends Pick<Tray, 'setToolTip' | 'destroy'> {
  setContextMenu(menu: DesktopMenu | null): void
  on(event: 'double-click', listener: () => void): unknown
}

/** Made by the runtime, and only handed back to it. */
export interface DesktopMenu {
  readonly items: readonly object[]
}

type PowerEvent = 'lock-screen' | 'suspend'

export interface DesktopPowerMonitor extends Pick<PowerMonitor, 'getSystemIdleTime' | 'getSystemIdleState'> {
  on(event: PowerEvent, listener: () => void): unknown
  removeListener(event: PowerEvent, listener: () => void): unknown
}
