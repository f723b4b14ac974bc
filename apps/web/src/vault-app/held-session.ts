import type { VaultSession } from '@orvane-tavra/web-core'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import type { App } from './app.ts'
import { LockedMeanwhile } from './steps.ts'

/** Makes a newly unlocked session the session of the open vault. The session that it replaces is locked. */
export function holdSession(app: App, session: VaultSession, keyBundle: KeyBundle): void {
  app.unlocked?.session.lock()
  app.unlocked = { session, keyBundle }
}

/** The session of the open vault. */
export function heldSession({ unlocked }: App): VaultSession {
  if (!unlocked) throw new LockedMeanwhile()
  return unlocked.session
}
