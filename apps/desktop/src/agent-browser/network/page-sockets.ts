/**
 * Whether the page in the window speaks over a socket.
 *
 * The gate sees a socket open, and nothing of what goes over it. Sockets end with their page. But the gate only sees the way to
 * the next page, which may never come. So a page keeps its sockets until another has answered a call.
 */
import type { PageRequest } from '../driver/browser-driver.ts'

export type PageSockets = ReturnType<typeof createPageSockets>

export function createPageSockets() {
  let document = ''
  let isOpen = false
  /** Since the way to another page began, if it has. */
  let isOpenSince = false
  let isKnown = true

  return {
    /** A request has been let through. */
    note({ resourceType, url }: PageRequest) {
      if (resourceType === 'webSocket' || /^wss?:/i.test(url)) isOpen = isOpenSince = true
      if (resourceType !== 'mainFrame') return
      // Until a page has answered, it may be the one with the socket that goes on.
      if (isKnown) isOpenSince = false
      isKnown = false
    },
    /** This document stands in the window. */
    see(next: string) {
      isKnown = true
      if (next === document) return
      document = next
      isOpen = isOpenSince
    },
    isOpen: () => isOpen,
  }
}
