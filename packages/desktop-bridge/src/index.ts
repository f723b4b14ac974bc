/**
 * What the page and the desktop's main process say to each other.
 *
 * The page can't reach the main process itself. A script in its window offers it one object, and sends each call on through
 * the channel that the object's type names.
 */

/** The calls that the main process answers, by their channels. One that it refuses fails with a sentence for the person. */
export interface DesktopCalls {
  'tavra-desktop-get-server': () => { choice: ServerChoice; configured: boolean; idleSeconds?: number }
  'tavra-desktop-set-server': (choice: ServerChoice) => true
  'tavra-desktop-set-idle': (seconds: number) => true
  'tavra-desktop-keys-lock': () => unknown
  'tavra-desktop-signout': () => true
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
  /**
   * Each subscription returns the function that ends it. The vault must be locked when the callback of `onLock`
   * returns.
   */
  onLock(callback: () => void): () => void
  onNewItem(callback: () => void): () => void
  onDeepLink(callback: (url: string) => void): () => void
  readonly keys?: { lock?: Call<'tavra-desktop-keys-lock'>; signOut?: Call<'tavra-desktop-signout'> }
}

export type ServerChoice = { mode: 'local'; url?: null } | { mode: 'remote'; url: string }

declare global {
  var orvaneTavraDesktop: DesktopBridge | undefined
}

/** The server that a new install offers. */
export const ORVANE_SERVER = 'https://vault.orvane-tavra.example'

export const desktopBridge = (): DesktopBridge | null => globalThis.orvaneTavraDesktop ?? null
