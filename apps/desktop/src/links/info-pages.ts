/**
 * The pages about privacy, security and terms, which belong to the vault's site.
 *
 * They open outside the app: in its window one of them would take the vault's place and lock it.
 */
import { join } from 'node:path'
import { isAppUrl } from '../app-scheme/app-url.ts'
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts'

const INFO_PAGES = ['/privacy.html', '/security.html', '/terms.html']

/** Returns the page that the address names, with the place in it, or null when it is none of them. */
export function infoPageAt(address: string): string | null {
  const url = URL.parse(address)
  if (!url || !isAppUrl(url) || url.search || !INFO_PAGES.includes(url.pathname)) return null
  return url.pathname + url.hash
}

interface InfoPagesOptions {
  /** The folder of the built web app. */
  site: string
  shell: DesktopRuntime['shell']
  /** The vault server's address, or null while the vault is on this computer. */
  getRemoteOrigin: () => string | null
}

export function createInfoPages({ site, shell, getRemoteOrigin }: InfoPagesOptions) {
  return {
    /** Opens the server's own page in the browser. Without a server elsewhere, it opens the file that came with the app. */
    async open(page: string): Promise<void> {
      const origin = getRemoteOrigin()
      if (origin) return shell.openExternal(origin + page)
      const [path = ''] = page.split('#')
      const failure = await shell.openPath(join(site, path))
      if (failure) throw new Error(failure)
    },
  }
}
