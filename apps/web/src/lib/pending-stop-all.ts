/**
 * A "Stop all agents" that the server refused because the sign-in was too old. It is repeated after the next sign-in of
 * the same person. Somebody else who signs in here hasn't asked for it.
 */
import { readStored, writeStored } from './browser-storage.ts'

const KEY = 'orvane-tavra:pending-stop-all'
const VALID_MS = 10 * 60_000

export function markPendingStopAll(userId: string, now = Date.now()): void {
  writeStored('session', KEY, `${now} ${userId}`)
}

export function hasPendingStopAll(userId: string, now = Date.now()): boolean {
  const [time, owner] = readStored('session', KEY)?.split(' ') ?? []
  const age = now - Number(time || Number.NaN)
  return owner === userId && age >= 0 && age < VALID_MS
}

/** Returns whether a stop is pending, and forgets it. */
export function takePendingStopAll(userId: string, now = Date.now()): boolean {
  const isPending = hasPendingStopAll(userId, now)
  writeStored('session', KEY, null)
  return isPending
}
