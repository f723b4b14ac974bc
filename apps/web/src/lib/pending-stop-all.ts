/** A "Stop all agents" that the server refused because the sign-in was too old. It is repeated after the next sign-in. */
import { readStored, writeStored } from './browser-storage.ts'

const KEY = 'orvane-tavra:pending-stop-all'
const VALID_MS = 10 * 60_000

export function markPendingStopAll(now = Date.now()): void {
  writeStored('session', KEY, String(now))
}

export function hasPendingStopAll(now = Date.now()): boolean {
  const markedAt = Number(readStored('session', KEY) ?? Number.NaN)
  const age = now - markedAt
  return markedAt > 0 && age >= 0 && age < VALID_MS
}

/** Returns whether a stop is pending, and forgets it. */
export function takePendingStopAll(now = Date.now()): boolean {
  const isPending = hasPendingStopAll(now)
  writeStored('session', KEY, null)
  return isPending
}
