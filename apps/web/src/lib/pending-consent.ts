/**
 * The request of an AI client that asks to be connected. The browser keeps it for the tab, so that it outlives the sign-in.
 *
 * Any site can send somebody to this address with any query. So the request is only ever shown, never acted on.
 */
import { readStored, writeStored } from './browser-storage.ts'

export const CONSENT_PATH = '/oauth/consent'

const KEY = 'orvane-tavra:pending-consent'
const VALID_MS = 15 * 60_000

/** Does nothing for another path, and for a query that can't be a client's request. */
export function savePendingConsent(path: string, search: string, now = Date.now()): void {
  if (path === CONSENT_PATH && isRequest(search)) writeStored('session', KEY, JSON.stringify({ search, at: now }))
}

/** Returns the query of the request, or null when none waits. */
export function readPendingConsent(now = Date.now()): string | null {
  const { search, at } = parsed(readStored('session', KEY))
  const isRecent = typeof at === 'number' && at <= now && now - at < VALID_MS
  return isRecent && typeof search === 'string' && isRequest(search) ? search : null
}

export function clearPendingConsent(): void {
  writeStored('session', KEY, null)
}

/** Returns whether the page that asks the owner is due, and gives it its address back if a sign-in has lost that. */
export function resumeConsentRoute(
  { pathname }: Pick<Location, 'pathname'>,
  history: Pick<History, 'replaceState'>,
  now = Date.now(),
): boolean {
  if (pathname === CONSENT_PATH) return true
  const search = readPendingConsent(now)
  if (search === null) return false
  history.replaceState(null, '', `${CONSENT_PATH}?${search.replace(/^\?/, '')}`)
  return true
}

function isRequest(search: string): boolean {
  const query = new URLSearchParams(search)
  return Boolean(query.get('client_id') && query.get('redirect_uri'))
}

function parsed(text: string | null): { search?: unknown; at?: unknown } {
  try {
    return Object(JSON.parse(text ?? 'null'))
  } catch {
    return {}
  }
}
