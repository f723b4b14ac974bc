/**
 * Runs in the vault's window before the page does, in a world that the page can't enter, and offers the page
 * `orvaneTavraDesktop`. Electron copies the object into the page's world, frozen.
 */
import {
  type DesktopBridge,
  type DesktopCalls,
  SHIELD_BROWSER_METHODS,
  SHIELD_PAGE_METHODS,
  type ShieldBrowserMethods,
  type ShieldGatewayMethods,
} from '@orvane-tavra/desktop-bridge'
import { contextBridge, type IpcRendererEvent, ipcRenderer } from 'electron'
import { APP_ORIGIN } from '../app-scheme/app-url.ts'
import { callMain } from './call-main.ts'

const TOKEN_ARGUMENT = '--tavra-desktop-token='

/** Proves to the main process that the page has locked. The page itself never sees it. */
const launchToken = process.argv.find((argument) => argument.startsWith(TOKEN_ARGUMENT))?.slice(TOKEN_ARGUMENT.length)

/** The main process says so, since it has the same switch. */
const offersBrowser = process.argv.includes('--tavra-agent-browser')

const bridge: DesktopBridge = {
  apiUrl: APP_ORIGIN,
  getServerChoice: call('tavra-desktop-get-server'),
  setServerChoice: call('tavra-desktop-set-server'),
  setIdleSeconds: call('tavra-desktop-set-idle'),
  openPrivacy: call('tavra-desktop-privacy'),
  shield: {
    supported: process.platform === 'win32',
    status: call('tavra-desktop-shield-status'),
    install: call('tavra-desktop-shield-install'),
    connect: call('tavra-desktop-shield-connect'),
  },
  shieldGateway: { contract: 1, ...shieldMethods() },
  keys: {
    lock: call('tavra-desktop-keys-lock'),
    signOut: call('tavra-desktop-signout'),
    providers: call('tavra-desktop-keys-providers'),
    apps: call('tavra-desktop-keys-apps'),
    connect: call('tavra-desktop-keys-connect'),
    revoke: call('tavra-desktop-keys-revoke'),
    setCap: call('tavra-desktop-keys-setCap'),
    activity: call('tavra-desktop-keys-activity'),
    auditStatus: call('tavra-desktop-keys-auditStatus'),
  },
  onDeepLink(callback) {
    const stop = listen('tavra-desktop-deep-link', callback, (link) => callback(String(link)))
    // Links that came before anybody could open them have waited for this.
    if (typeof callback === 'function') ipcRenderer.send('tavra-desktop-renderer-ready')
    return stop
  },
  onNewItem: (callback) => listen('tavra-desktop-new-item', callback, () => callback()),
  onOpenPrivacy: (callback) => listen('tavra-desktop-open-privacy', callback, () => callback()),
  onLock: (callback) => listen('tavra-desktop-lock', callback, (requestId) => lockPage(callback, requestId)),
  clearClipboard: call('tavra-desktop-clear-clipboard'),
}

contextBridge.exposeInMainWorld('orvaneTavraDesktop', bridge)

function call<Channel extends keyof DesktopCalls>(channel: Channel) {
  return (...args: Parameters<DesktopCalls[Channel]>) => callMain<ReturnType<DesktopCalls[Channel]>>(channel, ...args)
}

function shieldMethods() {
  const offered = offersBrowser ? [...SHIELD_PAGE_METHODS, ...SHIELD_BROWSER_METHODS] : SHIELD_PAGE_METHODS
  const methods = offered.map((name) => [
    name,
    (...args: unknown[]) => callMain(`tavra-desktop-shieldgw-${name}`, ...args),
  ])
  return Object.fromEntries(methods) as unknown as ShieldGatewayMethods & Partial<ShieldBrowserMethods>
}

/** The page gets only what it is to know: Electron's event would lead it to everything that this script can do. */
function listen(channel: string, callback: unknown, onMessage: (message: unknown) => unknown): () => void {
  if (typeof callback !== 'function') return () => {}
  const listener = (_event: IpcRendererEvent, message: unknown) => onMessage(message)
  ipcRenderer.on(channel, listener)
  return () => {
    ipcRenderer.off(channel, listener)
  }
}

/** Answers only for a page that has locked. The main process ends one that it hears nothing of. */
async function lockPage(lock: () => unknown, requestId: unknown) {
  try {
    await lock()
  } catch (error) {
    console.error('The page could not lock:', error)
    return
  }
  ipcRenderer.send('tavra-desktop-locked', { token: launchToken, requestId })
}
