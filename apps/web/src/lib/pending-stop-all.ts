/**
 * A "Stop all agents" that the server refused because the sign-in was too old. It is repeated after the next sign-in of
 * the same person, in whichever tab that is. Somebody else who signs in here hasn't asked for it, and leaves it there.
 */
import { readStored, writeStored } from './browser-storage.ts'

const KEY = 'orvane-tavra:pending-stop-all'
const VALID_MS = 10 * 60_000

export function markPendingStopAll(userId: string, now = Date.now()): void {
  writeStored('local', KEY, `${now} ${userId}`)
}

export const hasPendingStopAll = (userId: string, now = Date.now()): boolean => readOwner(now) === userId

/** Returns whether a stop is pending, and forgets it. */
export function takePendingStopAll(userId: string, now = Date.now()): boolean {
  const owner = readOwner(now)
  if (owner === null || owner === userId) writeStored('local', KEY, null)
  return owner === userId
}

/** Returns whose stop is pending, or null when there is none or its time is over. */
function readOwner(now: number): string | null {
  const [time, owner = null] = readStored('local', KEY)?.split(' ') ?? []
  const age = now - Number(time || Number.NaN)
  return age >= 0 && age < VALID_MS ? owner : null
}
