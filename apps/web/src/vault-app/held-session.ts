import type { VaultSession } from '@orvane-tavra/web-core'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import type { App } from './app.ts'
import { LockedMeanwhile } from './steps.ts'

/** Goes on with a newly unlocked session; the one held until now is locked first. */
export function hold(app: App, session: VaultSession, keyBundle: KeyBundle): void {
  app.unlocked?.session.lock()
  app.unlocked = { session, keyBundle }
}

/** The session of the open vault. */
export function heldSession({ unlocked }: App): VaultSession {
  if (!unlocked) throw new LockedMeanwhile()
  return unlocked.session
}
