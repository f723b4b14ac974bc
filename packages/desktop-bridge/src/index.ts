/**
 * What the page and the desktop's main process say to each other.
 *
 * The page can't reach the main process itself. A script in its window offers it one object, and sends each call on through
 * the channel that the object's type names.
 */

import type { ShieldBrowserMethods, ShieldGatewayMethods } from './shield-gateway.ts'

export * from './browser-rules.ts'
export { validateServerUrl } from './server-url.ts'
export * from './shield-gateway.ts'

/** The calls that the main process answers, by their channels. One that it refuses fails with a sentence for the person. */
export interface DesktopCalls {
  'tavra-desktop-get-server': () => { choice: ServerChoice; configured: boolean; idleSeconds?: number }
  'tavra-desktop-set-server': (choice: ServerChoice) => true
  'tavra-desktop-set-idle': (seconds: number) => true
  'tavra-desktop-privacy': () => unknown
  'tavra-desktop-clear-clipboard': (copied: string, afterMs?: number) => unknown
  'tavra-desktop-signout': () => true
  'tavra-desktop-shield-status': () => AgentShieldStatus
  'tavra-desktop-shield-install': () => AgentShieldStatus
  'tavra-desktop-shield-connect': (agentKey: string) => AgentShieldConnection
  'tavra-desktop-keys-providers': () => readonly string[]
  'tavra-desktop-keys-apps': () => readonly unknown[]
  'tavra-desktop-keys-connect': (policy: unknown) => unknown
  'tavra-desktop-keys-revoke': (id: string) => unknown
  'tavra-desktop-keys-setCap': (id: string, cap: unknown) => unknown
  'tavra-desktop-keys-activity': () => readonly unknown[]
  'tavra-desktop-keys-auditStatus': () => { mode: string; state: string; pending: number }
  'tavra-desktop-keys-lock': () => unknown
}

type Call<Channel extends keyof DesktopCalls> = (
  ...args: Parameters<DesktopCalls[Channel]>
) => Promise<ReturnType<DesktopCalls[Channel]>>

/** What the desktop window offers the page. In a browser there is no such object. */
export interface DesktopBridge {
  /** The base of every server address inside the desktop window. */
  readonly apiUrl: string
  getServerChoice: Call<'tavra-desktop-get-server'>
  setServerChoice: Call<'tavra-desktop-set-server'>
  setIdleSeconds: Call<'tavra-desktop-set-idle'>
  openPrivacy: Call<'tavra-desktop-privacy'>
  /** Agent Shield, a program of its own. It is there for Windows alone. */
  readonly shield: {
    readonly supported: boolean
    status: Call<'tavra-desktop-shield-status'>
    install: Call<'tavra-desktop-shield-install'>
    /** Takes "claude-code", "codex" or "claude-desktop". */
    connect: Call<'tavra-desktop-shield-connect'>
  }
  readonly shieldGateway: { readonly contract: 1 } & Readonly<ShieldGatewayMethods & Partial<ShieldBrowserMethods>>
  /** `lock` and `signOut` lock all of the desktop. The others are older calls, behind which there is no vault. */
  readonly keys: {
    lock: Call<'tavra-desktop-keys-lock'>
    signOut: Call<'tavra-desktop-signout'>
    providers: Call<'tavra-desktop-keys-providers'>
    apps: Call<'tavra-desktop-keys-apps'>
    connect: Call<'tavra-desktop-keys-connect'>
    revoke: Call<'tavra-desktop-keys-revoke'>
    setCap: Call<'tavra-desktop-keys-setCap'>
    activity: Call<'tavra-desktop-keys-activity'>
    auditStatus: Call<'tavra-desktop-keys-auditStatus'>
  }
  /** Each subscription returns the function that ends it. */
  onDeepLink(callback: (url: string) => void): () => void
  onNewItem(callback: () => void): () => void
  onOpenPrivacy(callback: () => void): () => void
  /**
   * The vault must be locked when the callback returns, or when the promise that it returns is fulfilled. If it fails, the
   * desktop ends the page.
   */
  onLock(callback: () => void): () => void
  /**
   * Empties the clipboard if it still holds this text: now, or after this time or a lock, even if the page is gone by then.
   * The page itself may write there only while it has the focus, and right after a press.
   */
  clearClipboard: Call<'tavra-desktop-clear-clipboard'>
}

export interface AgentShieldStatus {
  supported: boolean
  released: boolean
  installed: boolean
  /** The browser has started the host, so agents can ask. */
  running: boolean
  /** This app can install it. */
  bundled: boolean
  /** What starts the host as an MCP server, where it is supported. */
  command?: string
  args?: readonly string[]
}

export interface AgentShieldConnection {
  /** When it is `manual`, the person has to run or to paste what `detail` says. */
  status: 'connected' | 'manual'
  agent: string
  detail?: string
}

/** What the page of the unlock window can reach. It never learns why something failed. */
export interface UnlockBridge {
  command(command: UnlockCommand, input: unknown): Promise<{ status: UnlockStatus }>
  /** Closes the window. */
  cancel(): void
}

export type UnlockCommand = 'signIn' | 'completeSecondFactor'
export type UnlockStatus = 'unlocked' | 'second_factor_required' | 'failed'

export const UNLOCK_COMMAND_CHANNEL = 'tavra-desktop-unlock-command'
export const UNLOCK_CANCEL_CHANNEL = 'tavra-desktop-unlock-cancel'

/** After how many seconds without input the vault may lock: from a minute to eight hours. */
export const IDLE_CHOICES: readonly number[] = [60, 300, 900, 3600, 14_400, 28_800]
export const DEFAULT_IDLE_SECONDS = 300

export type ServerChoice = { mode: 'local'; url?: null } | { mode: 'remote'; url: string }

declare global {
  var orvaneTavraDesktop: DesktopBridge | undefined
}

/** The server that a new install offers. */
export const ORVANE_SERVER = 'https://vault.orvane-tavra.example'

export const desktopBridge = (): DesktopBridge | null => globalThis.orvaneTavraDesktop ?? null
