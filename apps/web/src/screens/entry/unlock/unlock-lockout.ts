/**
 * The pause after too many wrong passwords.
 *
 * Five failed tries in a row close the form for half a minute. The count lies in the tab's own storage, so that neither
 * a reload nor a visit to another screen starts it afresh.
 */
import { readStored, writeStored } from '../../../lib/browser-storage.ts'

export interface UnlockLockout {
  /** Failed tries in a row since the last lockout or success. */
  attempts: number
  /** When the lockout ends or ended, in milliseconds; 0 when there is none. */
  until: number
}

const KEY = 'orvane-tavra.unlockLockout'
const MAX_ATTEMPTS = 5
const LOCKOUT_MS = 30_000

export const NO_LOCKOUT: UnlockLockout = { attempts: 0, until: 0 }

/** Returns the stored lockout. A record that no lockout can have left behind is ignored. */
export function readUnlockLockout(now = Date.now()): UnlockLockout {
  try {
    const { attempts, until } = JSON.parse(readStored('session', KEY) ?? 'null')
    const isCount = Number.isInteger(attempts) && attempts >= 0 && attempts < MAX_ATTEMPTS
    if (isCount && Number.isFinite(until) && until <= now + LOCKOUT_MS) return { attempts, until }
  } catch {
    // No record, or not one of ours.
  }
  return NO_LOCKOUT
}

export function saveUnlockLockout({ attempts, until }: UnlockLockout) {
  writeStored('session', KEY, JSON.stringify({ attempts, until }))
}

export const clearUnlockLockout = () => writeStored('session', KEY, null)

export function afterFailedTry({ attempts }: UnlockLockout, now: number): UnlockLockout {
  const isLast = attempts + 1 >= MAX_ATTEMPTS
  return isLast ? { attempts: 0, until: now + LOCKOUT_MS } : { attempts: attempts + 1, until: 0 }
}

export const secondsLeft = ({ until }: UnlockLockout, now: number) => Math.max(0, Math.ceil((until - now) / 1000))
