/**
 * Which vault server the window works with: one elsewhere, or the one in this app for a vault on this computer alone.
 *
 * Where nothing is chosen yet, a vault that is already on this computer is served. A new install starts with the maker's
 * server, and the page asks once whether that may stay.
 */
import { ORVANE_SERVER, type ServerChoice, validateServerUrl } from '@orvane-tavra/desktop-bridge'
import type { SavedValues } from '../settings/desktop-settings.ts'

const LOCAL: ServerChoice = { mode: 'local', url: null }

export function normalizeServerChoice(choice: unknown): ServerChoice {
  const { mode, url } = (choice ?? LOCAL) as { mode?: unknown; url?: unknown }
  if (mode === 'local') return LOCAL
  if (mode === 'remote') return { mode, url: validateServerUrl(url) }
  throw new Error('Choose an Orvane Tavra server.')
}

/** Returns the choice to start with, and whether this is a new install. Null means that there is no choice to save. */
export function initialServerChoice(
  saved: ServerChoice | null,
  hasLocalVault: boolean,
): { choice: ServerChoice | null; fresh: boolean } {
  if (saved) return { choice: normalizeServerChoice(saved), fresh: false }
  if (hasLocalVault) return { choice: null, fresh: false }
  return { choice: { mode: 'remote', url: ORVANE_SERVER }, fresh: true }
}

/** What the page learns of the settings. */
export function serverStatus({ serverChoice, serverConfirmed, idleSeconds }: Readonly<SavedValues>) {
  return {
    choice: serverChoice ?? LOCAL,
    configured: serverChoice !== null && serverConfirmed !== false,
    idleSeconds,
  }
}

interface SwitchSteps {
  lock: () => unknown
  /** Returns the origin of the server in this app, which may be running already. */
  startLocal: () => Promise<string>
  setOrigin: (origin: string) => void
}

/** Locks the vault and turns to another server, unless the choice is the current one. A wrong choice changes nothing. */
export async function switchServer(
  current: ServerChoice | null,
  asked: unknown,
  { lock, startLocal, setOrigin }: SwitchSteps,
): Promise<{ choice: ServerChoice; changed: boolean }> {
  const choice = normalizeServerChoice(asked)
  if (choice.mode === current?.mode && choice.url === current.url) return { choice, changed: false }
  await lock()
  setOrigin(choice.mode === 'remote' ? choice.url : await startLocal())
  return { choice, changed: true }
}
