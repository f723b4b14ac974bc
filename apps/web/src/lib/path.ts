/**
 * The path in the browser's address bar, which says what an open vault shows.
 *
 * Ways inside the app change the path without loading the page: after a load the person has to sign in again.
 */
import { useSyncExternalStore } from 'react'

const CHANGED = 'ot:path'

function subscribe(listener: () => void): () => void {
  for (const event of ['popstate', CHANGED]) window.addEventListener(event, listener)
  return () => {
    for (const event of ['popstate', CHANGED]) window.removeEventListener(event, listener)
  }
}

export const usePath = (): string => useSyncExternalStore(subscribe, () => location.pathname)

export function goToPath(path: string): void {
  history.pushState(null, '', path)
  window.dispatchEvent(new Event(CHANGED))
}
