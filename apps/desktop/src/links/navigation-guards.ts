/** Keeps the window on the vault's own pages. Links that lead elsewhere open in the browser. */
import { isAppNavigation } from '../app-scheme/app-url.ts'
import type { DesktopContents, Navigation } from '../runtime/desktop-runtime.ts'
import { infoPageAt } from './info-pages.ts'

export interface WaysOut {
  openExternal: (url: string) => Promise<unknown>
  /** Takes the path of a page about the vault, such as `/privacy.html`. */
  openInfoPage: (page: string) => Promise<unknown>
}

/** Returns the address in its plain form if a browser may open it, else null. */
function externalLink(value: string): string | null {
  const url = URL.parse(value)
  const isWebAddress = url?.protocol === 'https:' || url?.protocol === 'http:'
  return isWebAddress && !url.username && !url.password ? url.href : null
}

export function installNavigationGuards(
  contents: Pick<DesktopContents, 'on' | 'setWindowOpenHandler'>,
  { openExternal, openInfoPage }: WaysOut,
): void {
  function openOutside(address: string) {
    const link = externalLink(address)
    // The address isn't named here: it may be that of a saved login.
    if (link) openExternal(link).catch(() => console.error('The system could not open a link.'))
  }

  function keepInApp(event: Navigation) {
    if (isAppNavigation(event.url)) return
    event.preventDefault()
    openOutside(event.url)
  }

  contents.on('will-navigate', keepInApp)
  contents.on('will-redirect', keepInApp)
  contents.on('will-attach-webview', (event) => event.preventDefault())
  // Otherwise a page could stay, with an open vault, in an app that the owner has quit.
  contents.on('will-prevent-unload', (event) => event.preventDefault())
  contents.setWindowOpenHandler(({ url }) => {
    const page = infoPageAt(url)
    if (page) openInfoPage(page).catch(() => console.error(`The system could not open ${page}.`))
    else openOutside(url)
    return { action: 'deny' }
  })
}
