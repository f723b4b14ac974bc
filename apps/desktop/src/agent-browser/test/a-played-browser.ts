/** A browser whose pages are played, so that a test says exactly what a page does and when. */
import { runInNewContext } from 'node:vm'
import type { BrowserDriver, CreateBrowserDriver, DriverOptions, PageRequest } from '../driver/browser-driver.ts'
import type { ElementDescriptor, ExpectedView, PageElement, PageProbe } from '../page/page-answers.ts'

/**
 * What is given here wins over the defaults that describe fills in, so a test names only the
 * fields it cares about.
 */
export interface PlayedElement extends Partial<ElementDescriptor> {
  /** What stands in a field. */
  value?: string
  /** What the page does when it is clicked. */
  press?: (window: PlayedWindow) => unknown
}

export interface PlayedPage {
  title?: string
  headings?: string[]
  text?: string
  elements?: Record<string, PlayedElement>
  probe?: Partial<PageProbe>
  /** What the page does by itself once it is there. */
  loaded?: (window: PlayedWindow) => unknown
}

export type PlayedWindow = ReturnType<typeof aWindow>

const NO_MONEY = { amount: null, currency: null, recipient: null, ambiguous: false }
export const NO_FORM = {
  fieldCount: 0,
  passwordCount: 0,
  hasNewPassword: false,
  hasPayment: false,
  hasOneTimeCode: false,
  action: '/',
  method: 'post',
}

/** `pages` by their address without query. A missing one never comes. */
export function aPlayedBrowser(pages: Record<string, PlayedPage>) {
  const windows: PlayedWindow[] = []
  const driverFactory: CreateBrowserDriver = async (options) => {
    const window = aWindow(pages, options)
    windows.push(window)
    return window.driver
  }
  return {
    driverFactory,
    windows,
    /** The window of the newest session. */
    get window() {
      // Looked up at each use, so it moves on when another session starts. There is none before
      // the first.
      return windows.at(-1)!
    },
  }
}

/**
 * Counted over all windows, so that each load has a name of its own, even when the same address is
 * opened again.
 */
let documents = 0

function aWindow(pages: Record<string, PlayedPage>, options: DriverOptions) {
  let url = ''
  let page: PlayedPage = {}
  let document = ''
  let hasBarrier = false
  let filled: Record<string, string> = {}
  let blocked: string[] = []
  let isLost = false
  /** Every call into the page, and every request that was sent. */
  const calls: string[] = []
  const sent: string[] = []
  const shown: string[] = []

  // Counts as sent only on a plain true, so without an allowRequest nothing goes out. What the
  // caller gives replaces the defaults of a GET by a script.
  function send(request: Partial<PageRequest> & { url: string }): boolean {
    const whole = { method: 'GET', resourceType: 'xhr', navigation: false, bodyDigest: null, ...request }
    const isSent = options.allowRequest?.(whole) === true
    if (isSent) sent.push(`${whole.method} ${whole.url}`)
    return isSent
  }

  /** Goes to another page, as a link, a script or a redirect does. */
  function go(target: string, request: Partial<PageRequest> = {}): boolean {
    // The navigation is asked about first, and the request only if that is allowed. A no from
    // either puts the target on the blocked list and leaves the current page standing.
    const isAllowed = options.allowNavigation(target, 'mainFrame')
    if (!isAllowed || !send({ url: target, resourceType: 'mainFrame', navigation: true, ...request })) {
      blocked.push(target)
      return false
    }
    const next = pages[target.replace(/[?#].*/, '')]
    if (!next) {
      // The request has gone out by now, but the old page stays. The next settle reports that
      // nothing came.
      isLost = true
      return false
    }
    load(target, next)
    return true
  }

  function load(target: string, next: PlayedPage) {
    url = target
    page = next
    document = `document-${++documents}`
    hasBarrier = false
    filled = {}
    // Runs last, when the new page is fully in place, since it may click, send or go on to another
    // page at once.
    next.loaded?.(window)
  }

  const pageUrl = () => url.replace(/[?#].*/, '')

  // press and value are taken out, so they do not show up in the descriptor. The element's own
  // fields come last and override everything above them, including the shortened href.
  function describe(id: string, kind: 'click' | 'type' = 'click'): ElementDescriptor {
    const { press, value, ...element } = page.elements![id]!
    const field = kind === 'type' ? { type: 'text', autocomplete: '', name: '', protected: false } : null
    return {
      kind,
      tag: kind === 'type' ? 'input' : 'button',
      type: '',
      role: '',
      label: '',
      href: element.hrefFull?.replace(/[?#].*/, '') ?? '',
      hrefFull: '',
      formActionFull: '',
      pageUrl: pageUrl(),
      leadsHere: false,
      opens: false,
      heading: '',
      money: NO_MONEY,
      submit: null,
      form: null,
      field,
      page: { path: new URL(url).pathname },
      ...element,
    }
  }

  function snapshot() {
    const elements = Object.entries(page.elements ?? {}).map(
      ([id, { label = '', tag = 'button', value }]): PageElement => ({
        id,
        tag,
        label,
        ...(value !== undefined && { value }),
      }),
    )
    return {
      url: pageUrl(),
      path: new URL(url).pathname,
      title: page.title ?? '',
      headings: page.headings ?? [],
      text: page.text ?? '',
      elements,
      truncated: false,
    }
  }

  // The barrier is checked before the element, so during a sign-in even an unknown id is answered
  // with "signing_in".
  const withElement = (id: string, work: () => object) =>
    hasBarrier ? { error: 'signing_in' } : page.elements?.[id] ? work() : { error: 'not_found' }
  // Only the label is compared with what the caller expected. If it differs, the work is not done.
  const unlessChanged = (id: string, expected: ExpectedView, work: () => unknown) => {
    if (describe(id).label !== expected.label) return { error: 'changed' }
    work()
    return { ok: true }
  }

  const controller = {
    snapshot: () => (hasBarrier ? { ...snapshot(), title: '', text: '', elements: [], signingIn: true } : snapshot()),
    snapshotInternal: snapshot,
    describe: (id: string, kind: 'click' | 'type') => withElement(id, () => ({ descriptor: describe(id, kind) })),
    click: (id: string, expected: ExpectedView) =>
      withElement(id, () => unlessChanged(id, expected, () => page.elements![id]!.press?.(window))),
    // The text is dropped here. Only fill records what was typed, so the list named typed holds
    // nothing from the agent.
    type: (id: string, _text: string, expected: ExpectedView) =>
      withElement(id, () => unlessChanged(id, expected, () => {})),
    barrier() {
      hasBarrier = true
      return { ok: true }
    },
    // Goes past the barrier, which fill has raised by then and which would stop an ordinary click.
    tavraClick(id: string) {
      page.elements![id]!.press?.(window)
      return { ok: true }
    },
    submitInfo: (id: string) => ({ submit: describe(id).submit }),
    // Raises the barrier before the text is in, and keeps the text by element id, which is how
    // probe knows that a field is filled. Loading a page undoes both.
    fill(id: string, text: string) {
      hasBarrier = true
      filled[id] = text
      window.typed.push([pageUrl(), text])
      return { ok: true }
    },
    probe() {
      const { login = null, otp = null, userName = null, captcha = false, about = '', headings = [] } = page.probe ?? {}
      const form = page.elements?.[(login ?? otp ?? userName)?.submitId ?? '']?.form
      return {
        sendsTo: form ? new URL(form.action, url).href : '',
        frame: null,
        login: login && { ...login, passwordFilled: login.passwordId in filled },
        otp: otp && { ...otp, filled: otp.inputId in filled },
        userName: userName && { ...userName, filled: userName.inputId in filled },
        captcha,
        about,
        headings,
      }
    },
  }

  const driver: BrowserDriver = {
    navigate: async (target) => {
      // Forgets an earlier page that never came, so that settle speaks of this navigation only.
      isLost = false
      return go(target)
    },
    async call(script) {
      if (!url) throw new Error('no page')
      const method = /controller\.(\w+)\(\.\.\./.exec(script)?.[1] ?? ''
      // Awaited before the script runs, so a test can change the page between two calls. The
      // document's name is read afterwards and is then already the new one.
      await window.beforeCall(method)
      calls.push(method)
      // The script runs in a context of its own, where the controller is the only thing it gets
      // besides the language's built-ins.
      return runInNewContext(script, { __tavraController: { ...controller, document } })
    },
    url: () => url,
    async settle() {
      // Each miss is reported once: after a false, the next settle answers true again unless
      // another page fails to come.
      const hasCome = !isLost
      isLost = false
      return hasCome
    },
    takeBlocked() {
      const taken = blocked
      blocked = []
      return taken
    },
    reveal: () => void shown.push('shown'),
    hide: () => void shown.push('hidden'),
    async destroy() {
      // Without an address, later calls throw "no page".
      url = ''
      shown.push('destroyed')
    },
  }

  // The functions above use this before it is declared, which works because they run only after
  // aWindow has got here. A test may replace beforeCall, as call looks it up each time.
  const window = {
    driver,
    options,
    send,
    go,
    calls,
    sent,
    shown,
    /** What Tavra has typed, with the page that got it. */
    typed: [] as [string, string][],
    /** Lets something happen right before a call into the page. */
    beforeCall: async (_method: string): Promise<void> => {},
  }
  return window
}
