/**
 * What the sessions of the agent browser need of a browser, and what they answer it.
 *
 * Each session has a window of its own, which keeps nothing on disk and shares nothing with anybody. Whatever that window
 * wants to load is asked about first.
 */

export interface DriverOptions {
  /** The name of the window's private profile. It must be new, and can't begin with "persist:". */
  partition: string
  /** Whether a page may go there, or a frame in it. */
  allowNavigation(url: string, kind: NavigationKind): boolean
  /** Whether a request may be sent. Only `true` lets it go. Without this, none is sent. */
  allowRequest?(request: PageRequest): boolean
  /** The owner has closed the window in which she had to do something. It is only hidden, and stands for her "Done". */
  onClosedByOwner?(): void
  /** A page has wanted to open another window. There never is one. */
  onWindowRefused?(url: string): void
}

export type NavigationKind = 'mainFrame' | 'subFrame'

export interface PageRequest {
  url: string
  method: string
  /** As the engine names it: `mainFrame`, `subFrame`, `script`, `image`, `xhr`, `webSocket` and so on. */
  resourceType: string
  /** A page or a frame is about to be loaded. */
  navigation: boolean
  /**
   * The SHA-256 of the body in lower-case hex. A POST without a body has the digest of no bytes, as has the empty `body`
   * of a `SubmitRequest`. Null where there can be no body, or where it can't be read: a file, for example.
   */
  bodyDigest: string | null
  /** The names of the fields in a form that a page sends as it goes on. */
  bodyFields?: readonly string[]
  /** The site has answered the page's last request with this address. */
  isRedirect?: true
}

export interface BrowserDriver {
  /**
   * Loads a page. Returns whether one came, be it that of another address to which the site has led on. What was refused
   * on the way is in `takeBlocked`.
   */
  navigate(url: string): Promise<boolean>
  /**
   * Runs a script beside the page's own and returns its answer. Fails when there is no page, or when it hasn't answered
   * after ten seconds. `callPage` calls this and reads the answer.
   */
  call(script: string): Promise<string>
  /** The address in the window, or "" once the window is gone. */
  url(): string
  /**
   * Waits until the page has come to rest. Returns false when it was on its way to another page that never came. A way that
   * was refused isn't one: that is in `takeBlocked`.
   */
  settle(): Promise<boolean>
  /** Returns where the page itself wasn't allowed to go since the last call. Frames in it don't count: the page is there. */
  takeBlocked(): string[]
  /** Shows the window to the owner. */
  reveal(): void
  /** Hides it, and leaves no way back to where the owner has been. */
  hide(): void
  /** Never fails. Nothing of the profile is left. */
  destroy(): Promise<void>
}

export type CreateBrowserDriver = (options: DriverOptions) => Promise<BrowserDriver>
