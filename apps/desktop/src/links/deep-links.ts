/** Links of the `orvanetavra:` scheme, with which other programs lead to an item of the vault. */
import { join } from 'node:path'
import type { DesktopApp } from '../runtime/desktop-runtime.ts'

const MAX_LENGTH = 2048
/** The page shows one after the other, so the newest are what the person waits for. */
const MOST_WAITING = 20

/** Has Windows hand such links to this app. On other systems, that is done when the app is installed. */
export function takeDeepLinks(app: Pick<DesktopApp, 'isPackaged' | 'setAsDefaultProtocolClient'>): void {
  if (process.platform !== 'win32') return
  // Where the app isn't packaged, the program is the runtime, which has to be told where the app lies.
  const ownFolder = app.isPackaged ? [] : [join(import.meta.dirname, '../..')]
  app.setAsDefaultProtocolClient('orvanetavra', process.execPath, ownFolder)
}

function parseDeepLink(value: string): URL | null {
  if (value.length > MAX_LENGTH) return null
  const url = URL.parse(value)
  return url?.protocol === 'orvanetavra:' && !url.username && !url.password ? url : null
}

/** Returns the first deep link among the arguments of a start. Systems hand a link over as one of them. */
export function deepLinkFromArgs(args: readonly string[]): string | null {
  for (const argument of args) {
    const link = parseDeepLink(argument)
    if (link) return link.href
  }
  return null
}

/** Hands links to the page in the order in which they came. While no page listens, they wait. */
export function createDeepLinkDelivery(deliver: (link: string) => void) {
  const waiting: string[] = []
  let isReady = false

  function deliverWaiting() {
    while (isReady && waiting.length > 0) {
      const link = waiting.shift()!
      try {
        deliver(link)
      } catch {
        // The page has gone before anybody said so. The link is for the one that comes after it.
        waiting.unshift(link)
        isReady = false
      }
    }
  }

  return {
    enqueue(link: string) {
      waiting.push(link)
      // Handing over thousands would hold up everything else.
      if (waiting.length > MOST_WAITING) waiting.shift()
      deliverWaiting()
    },
    markReady() {
      isReady = true
      deliverWaiting()
    },
    markNotReady() {
      isReady = false
    },
  }
}
