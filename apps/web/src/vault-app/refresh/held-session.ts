/*
 * Gives callers the unlocked session, or throws LockedMeanwhile when there is none.
 */
import type { VaultSession } from '@orvane-tavra/web-core'
import { type App, LockedMeanwhile } from '../app.ts'

export function heldSession({ unlocked }: App): VaultSession {
  if (!unlocked) throw new LockedMeanwhile()
  return unlocked.session
}
