/** What the desktop window offers the page. In a browser there is no such object. */
export interface DesktopBridge {
  /** The base of every server address inside the desktop window. */
  readonly apiUrl: string
  getServerChoice(): Promise<{ choice: ServerChoice; configured: boolean; idleSeconds?: number }>
  /** Fails with a sentence when the choice is refused. */
  setServerChoice(choice: ServerChoice): Promise<unknown>
  setIdleSeconds(seconds: number): Promise<unknown>
  /**
   * Each subscription returns the function that ends it. The vault must be locked when the callback of `onLock`
   * returns.
   */
  onLock(callback: () => void): () => void
  onNewItem(callback: () => void): () => void
  onDeepLink(callback: (url: string) => void): () => void
  readonly keys?: { lock?(): unknown; signOut?(): unknown }
}

export type ServerChoice = { mode: 'local'; url?: null } | { mode: 'remote'; url: string }

declare global {
  var orvaneTavraDesktop: DesktopBridge | undefined
}

export const desktopBridge = (): DesktopBridge | null => globalThis.orvaneTavraDesktop ?? null
